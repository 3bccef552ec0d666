/*
 * Creates signing keys with a self-signed certificate, writes them as PEM and loads them back.
 * Loading goes from PEM blocks through DER to raw numbers, which are gathered in a KeyFile; only
 * then is a SigningKey put together and its parts checked against each other. The readers return
 * an error text, empty for success, and the first error ends the loading. Writing yields the
 * wrapped key form and the certificate, which the loader accepts.
 */
#include "package/signing_key.h"

#include <algorithm>

namespace rung {
namespace {

constexpr std::string_view certificateLabel = "CERTIFICATE";
constexpr std::string_view keyLabel = "PRIVATE KEY";  // PKCS#8
constexpr std::string_view ecKeyLabel = "EC PRIVATE KEY", rsaKeyLabel = "RSA PRIVATE KEY";
// Signed and verified once on loading, to see whether the numbers of an RSA key fit together.
constexpr std::string_view trialMessage = "rung signing key";

constexpr std::string_view badEcKey = "the EC private key is damaged, or not on the curve P-256";
constexpr std::string_view badRsaKey = "the RSA private key is damaged";

// After the version come eight integers in the order of RsaPart, so the loop can fill the array
// directly. The reads are not tested one by one: both readers' `failed` decides at the end, before
// any part is used.
std::optional<RsaParts> parseRsaPrivateKey(std::span<const uint8_t> bytes) {
  DerReader outer{bytes};
  DerReader fields{outer.read(DerTag::Sequence)};
  fields.read(DerTag::Integer);  // the version
  RsaParts parts;
  for (Bytes& part : parts) {
    std::span<const uint8_t> content = fields.read(DerTag::Integer);
    part.assign(content.begin(), content.end());
  }
  if (outer.failed || fields.failed || !isUsableRsaKey(parts)) return std::nullopt;
  return parts;
}

std::optional<Bytes> parseEcPrivateKey(std::span<const uint8_t> bytes) {
  DerReader outer{bytes};
  DerReader fields{outer.read(DerTag::Sequence)};
  fields.read(DerTag::Integer);  // the version
  std::span<const uint8_t> scalar = fields.read(DerTag::OctetString);
  // A longer scalar must be refused here, as the copy below would start before the buffer.
  if (outer.failed || fields.failed || scalar.size() > p256Size) return std::nullopt;
  Bytes padded(p256Size);
  // Some writers drop leading zeros: a scalar of 31 bytes goes to index 1 and leaves a zero in
  // front. Whether the value is in range is tested in loadSigningKey.
  std::ranges::copy(scalar, padded.end() - ptrdiff_t(scalar.size()));
  return padded;
}

/// What the blocks of a key file hold.
struct KeyFile {
  // The first certificate stays, while a later key replaces an earlier one of its kind.
  std::optional<Bytes> certificate, ecKey;
  std::optional<RsaParts> rsaKey;
};

/// The error, or an empty text.
std::string_view readKeyBlock(KeyFile& file, KeyKind kind, std::span<const uint8_t> bytes) {
  if (kind == KeyKind::Ec) {
    file.ecKey = parseEcPrivateKey(bytes);
    return file.ecKey ? "" : badEcKey;
  }
  file.rsaKey = parseRsaPrivateKey(bytes);
  return file.rsaKey ? "" : badRsaKey;
}

// The wrapper holds a version, the algorithm and, as an octet string, the same structure that the
// blocks with a key type in their label hold bare. The whole algorithm is compared byte by byte,
// so an EC key on another curve matches neither kind and gets the error at the end.
std::string_view readWrappedKey(KeyFile& file, std::span<const uint8_t> bytes) {
  DerReader outer{bytes};
  DerReader fields{outer.read(DerTag::Sequence)};
  fields.read(DerTag::Integer);  // the version
  std::span<const uint8_t> algorithm = fields.read(DerTag::Sequence);
  std::span<const uint8_t> key = fields.read(DerTag::OctetString);
  if (!outer.failed && !fields.failed) {
    for (KeyKind kind : {KeyKind::Ec, KeyKind::Rsa}) {
      if (std::ranges::equal(algorithm, keyAlgorithm(kind))) return readKeyBlock(file, kind, key);
    }
  }
  return "the private key is neither RSA nor EC on the curve P-256";
}

std::string_view readBlock(KeyFile& file, const PemBlock& block) {
  if (block.label == certificateLabel) {
    // Files with a chain usually put the signer's own certificate first.
    if (!file.certificate) file.certificate = block.bytes;
    return "";
  }
  if (block.label == keyLabel) return readWrappedKey(file, block.bytes);
  if (block.label == ecKeyLabel) return readKeyBlock(file, KeyKind::Ec, block.bytes);
  if (block.label == rsaKeyLabel) return readKeyBlock(file, KeyKind::Rsa, block.bytes);
  // Other blocks are skipped, such as the EC PARAMETERS that openssl can write before a key.
  return "";
}

// Mirrors the two parsers above: version 1, scalar and public point for EC, version 0 and the
// eight parts for RSA. The curve is not repeated inside the EC structure, since the wrapper's
// algorithm names it.
Bytes encodePrivateKey(const SigningKey& key) {
  if (key.kind == KeyKind::Ec) {
    Bytes point = encodeEcPublicKey(bigFromBytes(key.ecPrivateKey));
    return encodeDerSequence({encodeDerInteger(1),
                              encodeDerElement(DerTag::OctetString, key.ecPrivateKey),
                              encodeDerList(DerTag::Context1, {encodeDerBitString(point)})});
  }
  Bytes content = encodeDerInteger(uint8_t(0));
  for (const Bytes& part : key.rsaParts) {
    Bytes number = encodeDerInteger(part);
    content.insert(content.end(), number.begin(), number.end());
  }
  return encodeDerElement(DerTag::Sequence, content);
}

}  // namespace

// For EC the random bytes are the private key itself, so they must be 32 bytes in range, or there
// is no result. For RSA they are only a seed.
std::optional<SigningKey> newSigningKey(KeyKind kind, std::span<const uint8_t> random,
                                        std::string_view commonName) {
  SigningKey key{.kind = kind};
  if (kind == KeyKind::Ec) {
    std::optional<BigNat> scalar = p256PrivateScalar(random);
    if (!scalar) return std::nullopt;
    key.ecPrivateKey.assign(random.begin(), random.end());
    key.publicKeyInfo = encodeEcPublicKeyInfo(encodeEcPublicKey(*scalar));
  } else {
    key.rsaParts = generateRsaKey(random, 2048);
    key.publicKeyInfo = encodeRsaPublicKeyInfo(key.rsaParts);
  }
  Bytes tbs = encodeTbsCertificate(kind, commonName, key.publicKeyInfo);
  // The key signs its own certificate, so the kind and the private numbers have to be set before
  // this call.
  key.certificate = encodeCertificate(kind, tbs, signMessage(key, tbs));
  return key;
}

// The RSA function hashes the message itself, whereas the EC one expects the digest.
Bytes signMessage(const SigningKey& key, std::span<const uint8_t> message) {
  if (key.kind == KeyKind::Rsa) return signRsaPkcs1(key.rsaParts, message);
  return encodeEcdsaSignature(
      signEcdsaP256(bigFromBytes(key.ecPrivateKey), computeSha256(message)));
}

std::string writeSigningKey(const SigningKey& key) {
  Bytes wrapped = encodeDerSequence({encodeDerInteger(uint8_t(0)),
                                     encodeDerElement(DerTag::Sequence, keyAlgorithm(key.kind)),
                                     encodeDerElement(DerTag::OctetString, encodePrivateKey(key))});
  return armourPem(keyLabel, wrapped) + armourPem(certificateLabel, key.certificate);
}

LoadedSigningKey loadSigningKey(std::string_view text) {
  auto fail = [](std::string_view error) { return LoadedSigningKey{{}, std::string(error)}; };
  if (text.find("-----BEGIN ") == std::string_view::npos) {
    return fail("it is no PEM file; 'openssl pkcs12 -nodes' makes one of a .p12 or .pfx file");
  }
  // Catches both the label of an encrypted wrapped key and the header line of the older encrypted
  // form, before parsing could fail with a less helpful message.
  if (text.find("ENCRYPTED") != std::string_view::npos) {
    return fail("the private key has a password; 'openssl pkey' writes it without one");
  }
  KeyFile file;
  for (const PemBlock& block : parsePem(text)) {
    std::string_view error = readBlock(file, block);
    if (!error.empty()) return fail(error);
  }
  if (!file.ecKey && !file.rsaKey) return fail("there is no private key in it");
  if (!file.certificate) return fail("there is no certificate in it");

  SigningKey key{.certificate = *file.certificate};
  // If a file has keys of both kinds, the RSA key is taken.
  if (file.rsaKey) {
    key.kind = KeyKind::Rsa;
    key.rsaParts = *file.rsaKey;
    key.publicKeyInfo = encodeRsaPublicKeyInfo(key.rsaParts);
    std::span<const uint8_t> message = bytesOf(trialMessage);
    // Signing uses the private exponent and verifying the public one, so a mismatch with the
    // modulus shows. EC needs no such trial, because its public key is computed from the scalar.
    if (!verifyRsaPkcs1(key.rsaParts, message, signMessage(key, message))) {
      return fail("the parts of the RSA private key do not belong together");
    }
  } else {
    std::optional<BigNat> scalar = p256PrivateScalar(*file.ecKey);
    if (!scalar) return fail("the EC private key is out of range");
    key.ecPrivateKey = *file.ecKey;
    key.publicKeyInfo = encodeEcPublicKeyInfo(encodeEcPublicKey(*scalar));
  }
  // Ties the certificate to the key by comparing the encoded public keys; otherwise signatures
  // would not verify against the certificate delivered with them.
  if (parseCertificate(key.certificate).publicKeyInfo != key.publicKeyInfo) {
    return fail("the certificate belongs to another key");
  }
  return {std::move(key), {}};
}

}  // namespace rung
