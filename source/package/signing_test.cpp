/*
 * Checks signing keys and the two Android package formats by fixed expected values and by having
 * openssl, apksigner, jarsigner, zipalign and aapt judge the results. Most of the tests that need
 * a key share the pair from `testKey`, so the slow making of keys happens once per run. What the
 * tools are to read goes into a `TemporaryFolder`, whose shell commands run inside it and report
 * through their exit status. These tests therefore need a POSIX shell and the tools on the path.
 */
#include <gtest/gtest.h>

#include <thread>

#include "model/options.h"
#include "package/android_package.h"
#include "package/hmac_drbg.h"
#include "package/signing_identity.h"
#include "platform/platform.h"
#include "support/text.h"

namespace rung {
namespace {

using platform::WriteMode;

// Takes two digits at a time, so "0480" gives the bytes 4 and 128. An odd digit at the end is
// dropped, and `std::stoi` throws where a pair does not begin with a hexadecimal digit.
Bytes fromHex(std::string_view digits) {
  Bytes bytes;
  for (size_t i = 0; i + 1 < digits.size(); i += 2) {
    bytes.push_back(uint8_t(std::stoi(std::string(digits.substr(i, 2)), nullptr, 16)));
  }
  return bytes;
}
Bytes copyOf(std::span<const uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }

// A private directory that lives as long as the object: the destructor deletes it with whatever
// the commands left there. A copy would delete the same path a second time, so keep one object per
// folder.
struct TemporaryFolder {
  std::string path = platform::createPrivateDirectory(platform::temporaryDirectory(), "sign-test-");
  ~TemporaryFolder() { platform::deleteTree(path); }

  void write(std::string_view name, std::span<const uint8_t> bytes) const {
    platform::writeWholeFile(joinTexts(path, "/", name), textOf(bytes), WriteMode::Plain);
  }
  /// Whether the commands succeed in this folder.
  bool run(const std::string& commands) const {
    // The path comes in as `$0` and not as part of the script, so that the shell does not
    // interpret characters in it. The `&&` keeps the first command from running in another
    // directory when `cd` fails.
    std::string script = joinTexts("cd \"$0\" && ", commands);
    return platform::runProcess({"/bin/sh", "-c", script, path}) == 0;
  }
};

// The keys come from fixed bytes, so each run tests the same ones. The function-local statics are
// made at the first call and the references stay valid until the program ends. The order in `keys`
// must match the numeric values of `KeyKind`, which serve as the index.
const SigningKey& testKey(KeyKind kind) {
  static const Bytes random(32, 7);
  static const SigningKey keys[] = {*newSigningKey(KeyKind::Ec, random, "test"),
                                    *newSigningKey(KeyKind::Rsa, random, "test")};
  return keys[size_t(kind)];
}

TEST(HmacDrbg, GivesTheKnownStream) {
  Bytes seed(32, 7);
  HmacDrbg random(seed, bytesOf("rung bundle key"));
  EXPECT_EQ(copyOf(random.generate()),
            fromHex("c9ff7f7551eac3550ca1a87dbf2874bb4ab0d2aa5c5dfb8831bb0ed197b79e20"));
  // The second block differs from the first, so this also covers the state that one call hands on
  // to the next.
  EXPECT_EQ(copyOf(random.generate()),
            fromHex("97a12a2ff0fb923cbece20ec803c8a7d18cd86e40f6dfc246f08e96a1a03e793"));
}

// Fixed values for r and s can be expected only because the signature depends on nothing but the
// key and the digest. A signer that drew a random number for each signature would fail here.
TEST(P256, SignsAsPublished) {
  std::optional<BigNat> key = p256PrivateScalar(
      fromHex("c9afa9d845ba75166b5c215767b1d6934e50c3db36e89b127b8a622b120f6721"));
  ASSERT_TRUE(key);
  const struct {
    std::string_view message, r, s;
  } cases[] = {{"sample", "efd48b2aacb6a8fd1140dd9cd45e81d69d2c877b56aaf991c34d0ea84eaf3716",
                "f7cb1c942d657c41d436c7a1b6e29f65f3e900dbb9aff4064dc4ab2f843acda8"},
               {"test", "f1abb023518351cd71d881567b1ea663ed3efcf6c5132b354f28d3b0b7d38367",
                "019f4113742a2b14bd25926b49c649155f267e60d3814b4c0cc84250e46f0083"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.message);
    EcdsaSignature signature = signEcdsaP256(*key, computeSha256(bytesOf(c.message)));
    EXPECT_EQ(signature.r, fromHex(c.r));
    EXPECT_EQ(signature.s, fromHex(c.s));
  }
  // A private scalar lies between 1 and the order less 1. The order itself and zero are the
  // nearest values outside, one at each end.
  std::string_view order = "ffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632551";
  EXPECT_FALSE(p256PrivateScalar(fromHex(order)));
  EXPECT_FALSE(p256PrivateScalar(Bytes(32)));
}

TEST(Der, WritesAndReadsLengthsAndNumbers) {
  // DER wants the shortest form of a number: leading zeros go, but 0x80 gets one in front, since
  // its top bit would make it negative, and zero keeps a single byte.
  EXPECT_EQ(encodeDerInteger(fromHex("000005")), fromHex("020105"));
  EXPECT_EQ(encodeDerInteger(fromHex("80")), fromHex("02020080"));
  EXPECT_EQ(encodeDerInteger(fromHex("0000")), fromHex("020100"));
  // The sizes stand on both sides of the changes in the length field: 127 still fits one byte, 128
  // becomes 81 80, 256 becomes 82 01 00, and 70,000 needs three bytes after the 83.
  for (size_t size : {0, 127, 128, 256, 70'000}) {
    Bytes element = encodeDerElement(DerTag::OctetString, Bytes(size, 1));
    DerReader reader{element};
    EXPECT_EQ(reader.read(DerTag::OctetString).size(), size);
    EXPECT_FALSE(reader.failed);
    // One byte less than the length promises must make the reader fail. For size 0 this removes
    // the length itself and leaves the bare tag.
    element.pop_back();
    reader = {element};
    reader.read();
    EXPECT_TRUE(reader.failed);
  }
  // In turn: the indefinite length, which DER forbids; a length of 1 spread over five bytes; a tag
  // with no length; and four promised length bytes of which two are there.
  for (std::string_view damaged : {"0480", "0485000000000100", "04", "30840000"}) {
    Bytes bytes = fromHex(damaged);
    DerReader reader{bytes};
    reader.read();
    EXPECT_TRUE(reader.failed) << damaged;
  }
}

TEST(SigningKey, IsAcceptedByOtherTools) {
  for (KeyKind kind : {KeyKind::Ec, KeyKind::Rsa}) {
    TemporaryFolder folder;
    folder.write("k", bytesOf(writeSigningKey(testKey(kind))));
    folder.write("m", bytesOf("a message"));
    folder.write("s", signMessage(testKey(kind), bytesOf("a message")));
    // The file k holds key and certificate together, and each openssl command picks its own block.
    // The certificate is its own authority, `cmp` shows that it carries the public half of this
    // key, and the last command checks a signature against that half.
    EXPECT_TRUE(
        folder.run("openssl pkey -in k -check -noout >log && openssl x509 -in k -out c &&"
                   " openssl verify -CAfile c c >log && openssl pkey -in k -pubout -out p &&"
                   " openssl x509 -in k -noout -pubkey | cmp - p &&"
                   " openssl dgst -sha256 -verify p -signature s m >log"));
    EXPECT_TRUE(loadSigningKey(writeSigningKey(testKey(kind))).key);
  }
}

TEST(SigningKey, ReadsKeysOfOtherTools) {
  TemporaryFolder folder;
  // The variable q stays unquoted so that the shell splits it into words. Each use of it
  // overwrites c, so the order matters: a file needs the certificate of its key, and must be put
  // together before the next key is made. The names ending in 1 hold the key in its older format,
  // and rsa1 has the certificate first.
  ASSERT_TRUE(folder.run(
      "q='openssl req -x509 -nodes -subj /CN=x -out c' && e='-pkeyopt ec_paramgen_curve:P-256' &&"
      "($q -newkey rsa:2048 -keyout k && cat k c >rsa && openssl rsa -traditional -in k >t &&"
      " cat c t >rsa1 && $q -newkey ec $e -keyout k && cat k c >ec && openssl ec -in k >t &&"
      " cat t c >ec1 && cat rsa c >other && $q -newkey ec -pkeyopt ec_paramgen_curve:P-384"
      " -keyout k && cat k c >curve && cat ec rsa | sed /CERT/,/CERT/d >bare &&"
      " openssl ec -in k >t && cat t c >curve1 && openssl pkcs12 -export -passout pass:x -in rsa "
      "-out p12 &&"
      " openssl pkey -aes256 -passout pass:x -in rsa >t && cat t c >locked &&"
      " openssl rsa -traditional -aes256 -passout pass:x -in rsa >t && cat t c >locked1) 2>log"));
  const struct {
    std::string_view file, error;
  } cases[] = {
      {"rsa", ""},
      {"rsa1", ""},
      {"ec", ""},
      {"ec1", ""},
      {"c", "there is no private key in it"},
      {"curve", "the private key is neither RSA nor EC on the curve P-256"},
      {"curve1", "the EC private key is damaged, or not on the curve P-256"},
      {"p12", "it is no PEM file; 'openssl pkcs12 -nodes' makes one of a .p12 or .pfx file"},
      {"locked", "the private key has a password; 'openssl pkey' writes it without one"},
      {"locked1", "the private key has a password; 'openssl pkey' writes it without one"},
      {"bare", "there is no certificate in it"}};
  for (const auto& c : cases) {
    std::string text = platform::readWholeFile(joinTexts(folder.path, "/", c.file)).value_or("");
    // The texts are compared word for word, so a changed message must be changed here too. An
    // empty one means that the key was loaded.
    EXPECT_EQ(loadSigningKey(text).error, c.error) << c.file;
  }
}

TEST(SigningKey, RefusesDamagedKeys) {
  std::string rsa = writeSigningKey(testKey(KeyKind::Rsa)),
              ec = writeSigningKey(testKey(KeyKind::Ec));
  // `writeSigningKey` puts the key first and the certificate last, so cutting at this line
  // separates them. The RSA key then meets the certificate of the EC key.
  std::string certificate = ec.substr(ec.find("-----BEGIN CERT"));
  EXPECT_EQ(loadSigningKey(rsa.substr(0, rsa.find("-----BEGIN CERT")) + certificate).error,
            "the certificate belongs to another key");
  // Every number of the key in turn is 0, empty or even; nothing of that may end the program.
  for (size_t part = 0; part < testKey(KeyKind::Rsa).rsaParts.size(); part++) {
    // The last number has 9000 bytes, far more than a number of a usual RSA key.
    for (const Bytes& number : {Bytes{0}, Bytes{}, Bytes(256, 2), Bytes(9000, 3)}) {
      // An RSA key in PKCS#1 begins with its version, 0, before the numbers.
      Bytes content = encodeDerInteger(uint8_t(0));
      for (size_t i = 0; i < testKey(KeyKind::Rsa).rsaParts.size(); i++) {
        const Bytes& value = i == part ? number : testKey(KeyKind::Rsa).rsaParts[i];
        // Wraps the bytes as they are. `encodeDerInteger` would bring them into proper form, and
        // the empty number would not reach the loader.
        Bytes element = encodeDerElement(DerTag::Integer, value);
        content.insert(content.end(), element.begin(), element.end());
      }
      std::string key =
          armourPem("RSA PRIVATE KEY", encodeDerElement(DerTag::Sequence, content)) + certificate;
      EXPECT_NE(loadSigningKey(key).error, "");
    }
  }
}

TEST(SigningIdentity, MakesOneKeyForAllAndKeepsIt) {
  TemporaryFolder folder;
  std::string home = platform::environmentVariable("HOME").value_or("");
  // The identity is kept below HOME, so this keeps the test away from the user's own key. It is
  // set before the threads start and put back after they are joined, because changing the
  // environment while other threads read it is undefined.
  setenv("HOME", folder.path.c_str(), 1);
  platform::ConsoleSink sink;
  Options options{.sink = &sink};
  // Many first builds at once: each makes a key, but only one may stay.
  std::vector<std::optional<SigningKey>> keys(20);
  std::vector<std::thread> builds;
  for (std::optional<SigningKey>& key : keys) {
    // Each thread writes to its own element, and the vector already has its full size. Growing it
    // before the joins would move the elements away from under the threads.
    builds.emplace_back([&] { key = loadOrCreateSigningIdentity(options, KeyKind::Ec); });
  }
  for (std::thread& build : builds) build.join();
  // One more call after the race must find the key that stayed.
  keys.push_back(loadOrCreateSigningIdentity(options, KeyKind::Ec));
  setenv("HOME", home.c_str(), 1);
  for (const std::optional<SigningKey>& key : keys) {
    ASSERT_TRUE(key);
    EXPECT_EQ(key->certificate, keys.front()->certificate);
  }
  // The pattern must match a single file, so a visible leftover of a losing build would add a line
  // and fail the comparison. The directory has to be 700 and the key 600.
  EXPECT_TRUE(folder.run("test \"$(stat -c %a .config/rung .config/rung/*)\" = \"700\n600\""));
}

AppDescription testApp() {
  // A line of a JAR manifest holds at most 72 bytes, so a name of 150 must be continued on further
  // lines.
  std::string longName(150, 'n');
  // The label has characters that XML must escape, and one outside the basic plane, which takes
  // four bytes in UTF-8 and two units in UTF-16.
  return {.applicationId = "com.example.test",
          .label = "A <b> & \"c\" \xf0\x9f\x98\x80",
          .libraryName = "test",
          .versionCode = 7,
          .versionName = "1.2",
          .debuggable = true,
          .targetSdk = 35,
          .usesNetwork = true,
          .libraries = {{std::string(arm64AbiName), Bytes(3'000'000, 5)},
                        {std::string(x64AbiName), Bytes(20'000, 6)}},
          .assets = {{"gr\xc3\xbcn.txt", Bytes(10, 'g')}, {longName, Bytes(100, 'n')}}};
}

TEST(AndroidPackage, IsAcceptedByOtherTools) {
  for (KeyKind kind : {KeyKind::Ec, KeyKind::Rsa}) {
    TemporaryFolder folder;
    Bytes package = writeAndroidPackage(testApp(), testKey(kind)).value();
    folder.write("p.apk", package);
    package[package.size() / 2] ^= 1;
    folder.write("damaged.apk", package);
    EXPECT_TRUE(folder.run("apksigner verify --min-sdk-version 24 p.apk"));
    // A single flipped bit in the middle of the file must be enough to make the verification fail.
    EXPECT_FALSE(folder.run("apksigner verify --min-sdk-version 24 damaged.apk >log 2>&1"));
    // For each library `zipalign` prints its offset first, and awk wants a multiple of 16384, the
    // larger page size of Android. The count of 2 keeps a listing without libraries from passing.
    EXPECT_TRUE(
        folder.run("unzip -tq p.apk >log && aapt dump badging p.apk >log &&"
                   " grep -q \"package: name='com.example.test' versionCode='7'\" log &&"
                   " grep -q \"uses-permission: name='android.permission.INTERNET'\" log &&"
                   " zipalign -c -v -p 4 p.apk |"
                   " awk '/\\.so/ {n++; if ($1 % 16384) bad = 1} END {exit bad || n != 2}'"));
  }
}

TEST(AppBundle, IsAcceptedByOtherTools) {
  for (KeyKind kind : {KeyKind::Ec, KeyKind::Rsa}) {
    TemporaryFolder folder;
    folder.write("b.aab", writeAppBundle(testApp(), testKey(kind)).value());
    // The words are searched for because the status of the pipe is that of grep.
    EXPECT_TRUE(folder.run("jarsigner -verify b.aab | grep -q 'jar verified'"));
    // The pattern finds the signature block under the ending of either key kind. The block does
    // not contain what it signs, so CERT.SF is given separately, and `-noverify` leaves out the
    // chain, which a self-signed certificate does not have.
    EXPECT_TRUE(
        folder.run("unzip -q b.aab && openssl cms -verify -binary -inform DER"
                   " -in META-INF/CERT.[ER]* -content META-INF/CERT.SF -noverify"
                   " -out /dev/null 2>log"));
    // A bundle keeps its manifest as a protocol buffer. A small package with an empty resource
    // table around it lets aapt2 convert it to the binary form that aapt reads.
    EXPECT_TRUE(
        folder.run("mkdir m && cp base/manifest/AndroidManifest.xml m && cd m &&"
                   " : >resources.pb && zip -q m.apk AndroidManifest.xml resources.pb &&"
                   " aapt2 convert --output-format binary -o o.apk m.apk 2>log &&"
                   " aapt dump badging o.apk | grep -q com.example.test"));
  }
}

}  // namespace
}  // namespace rung
