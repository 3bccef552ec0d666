/*
 * Writes keys, signatures, certificates and PKCS#7 signed data as DER, built from nested elements.
 * A certificate takes two steps: encodeTbsCertificate gives the bytes to be signed, and
 * encodeCertificate joins them with the finished signature. For signed data, parseCertificate
 * reads the issuer and serial number back out of a certificate, so that the signer can be named by
 * them.
 */
#include "package/certificates.h"

namespace rung {
namespace {

// The two differ in form: the first has a two-digit year and is written as UtcTime, which in
// certificates ends with 2049, so the later date needs GeneralizedTime and four digits.
constexpr std::string_view validFrom = "250101000000Z", validUntil = "20541231235959Z";
constexpr size_t serialSize = 8;

// Takes the identifier's content already encoded; only tag and length are added.
Bytes identifier(std::initializer_list<uint8_t> content) {
  return encodeDerElement(DerTag::ObjectIdentifier, Bytes(content));
}
Bytes ecPublicKeyId() { return identifier({0x2a, 0x86, 0x48, 0xce, 0x3d, 0x02, 0x01}); }
Bytes prime256v1Id() { return identifier({0x2a, 0x86, 0x48, 0xce, 0x3d, 0x03, 0x01, 0x07}); }
Bytes ecdsaWithSha256Id() { return identifier({0x2a, 0x86, 0x48, 0xce, 0x3d, 0x04, 0x03, 0x02}); }
Bytes pkcs1Id(uint8_t last) {
  return identifier({0x2a, 0x86, 0x48, 0x86, 0xf7, 0x0d, 0x01, 0x01, last});
}
Bytes pkcs7Id(uint8_t last) {
  return identifier({0x2a, 0x86, 0x48, 0x86, 0xf7, 0x0d, 0x01, 0x07, last});
}
Bytes sha256Id() { return identifier({0x60, 0x86, 0x48, 0x01, 0x65, 0x03, 0x04, 0x02, 0x01}); }
Bytes commonNameId() { return identifier({0x55, 0x04, 0x03}); }

constexpr uint8_t rsaEncryption = 1, sha256WithRsa = 11;   // of PKCS#1
constexpr uint8_t dataContent = 1, signedDataContent = 2;  // of PKCS#7

Bytes rsaEncryptionAlgorithm() {
  return encodeDerSequence({pkcs1Id(rsaEncryption), encodeDerNull()});
}

Bytes encodeCommonName(std::string_view text) {
  Bytes attribute = encodeDerSequence({commonNameId(), encodeDerText(DerTag::Utf8String, text)});
  return encodeDerSequence({encodeDerList(DerTag::Set, {attribute})});
}

}  // namespace

// Returns two elements end to end with no sequence around them, unlike signatureAlgorithm.
Bytes keyAlgorithm(KeyKind kind) {
  Bytes first = kind == KeyKind::Ec ? ecPublicKeyId() : pkcs1Id(rsaEncryption);
  Bytes second = kind == KeyKind::Ec ? prime256v1Id() : encodeDerNull();
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

Bytes signatureAlgorithm(KeyKind kind) {
  // The ECDSA identifier stands without parameters, while RSA carries an explicit null.
  if (kind == KeyKind::Ec) return encodeDerSequence({ecdsaWithSha256Id()});
  return encodeDerSequence({pkcs1Id(sha256WithRsa), encodeDerNull()});
}

Bytes encodeEcPublicKeyInfo(std::span<const uint8_t> point) {
  return encodeDerSequence(
      {encodeDerSequence({ecPublicKeyId(), prime256v1Id()}), encodeDerBitString(point)});
}

Bytes encodeRsaPublicKeyInfo(const RsaParts& parts) {
  // The RSA key is itself a DER sequence inside the bit string, whereas an EC point goes in as
  // bare bytes.
  Bytes key = encodeDerSequence({encodeDerInteger(partOf(parts, RsaPart::Modulus)),
                                 encodeDerInteger(partOf(parts, RsaPart::PublicExponent))});
  return encodeDerSequence({rsaEncryptionAlgorithm(), encodeDerBitString(key)});
}

Bytes encodeEcdsaSignature(const EcdsaSignature& signature) {
  return encodeDerSequence({encodeDerInteger(signature.r), encodeDerInteger(signature.s)});
}

Bytes encodeTbsCertificate(KeyKind kind, std::string_view commonName,
                           std::span<const uint8_t> publicKeyInfo) {
  Sha256Digest digest = computeSha256(publicKeyInfo);
  // DER integers are signed, so the top bit is cleared to keep the serial number positive: a first
  // byte of 0xf3 becomes 0x73. Being taken from the key's digest, the serial number is the same
  // whenever the key is.
  digest[0] &= 0x7f;
  Bytes name = encodeCommonName(commonName);
  // X.509 fixes this order, and parseCertificate relies on it by reading elements by position.
  // Issuer and subject are the same name, as the certificate vouches for itself.
  return encodeDerSequence({
      encodeDerList(DerTag::Context0, {encodeDerInteger(2)}),  // version 3
      encodeDerInteger(std::span(digest).first(serialSize)),
      signatureAlgorithm(kind),
      name,  // who speaks
      encodeDerSequence({encodeDerText(DerTag::UtcTime, validFrom),
                         encodeDerText(DerTag::GeneralizedTime, validUntil)}),
      name,  // about whom
      Bytes(publicKeyInfo.begin(), publicKeyInfo.end()),
  });
}

Bytes encodeCertificate(KeyKind kind, const Bytes& tbs, std::span<const uint8_t> signature) {
  // The `tbs` bytes must be exactly those that were signed. The algorithm is repeated here and has
  // to equal the one inside them, so both calls need the same kind.
  return encodeDerSequence({tbs, signatureAlgorithm(kind), encodeDerBitString(signature)});
}

CertificateFields parseCertificate(std::span<const uint8_t> certificate) {
  DerReader outer{certificate};
  DerReader whole{outer.read(DerTag::Sequence)};
  DerReader tbs{whole.read(DerTag::Sequence)};
  DerReader::Element element = tbs.read();
  if (element.tag == DerTag::Context0) element = tbs.read();  // the version, missing in version 1
  // Copies the element with its tag and length, so that it can be put into another structure
  // unchanged.
  auto copy = [](const DerReader::Element& from) {
    return Bytes(from.whole.begin(), from.whole.end());
  };
  CertificateFields fields;
  fields.serialNumber = copy(element);
  // Elements that are not needed must still be read, to move on to the next one.
  tbs.read();  // the algorithm
  fields.issuer = copy(tbs.read());
  tbs.read();  // the validity
  tbs.read();  // the subject
  fields.publicKeyInfo = copy(tbs.read());
  // Failures are checked once for all three readers, and any of them discards the fields already
  // filled.
  return outer.failed || whole.failed || tbs.failed ? CertificateFields{} : fields;
}

Bytes encodeSignedData(KeyKind kind, const Bytes& certificate, std::span<const uint8_t> signature) {
  CertificateFields fields = parseCertificate(certificate);
  Bytes sha256 = encodeDerSequence({sha256Id(), encodeDerNull()});
  // The signer is identified by issuer and serial number, not by a copy of the key. For RSA the
  // plain key algorithm is named, with the digest algorithm standing apart; for EC it is the
  // combined signature algorithm.
  Bytes signer = encodeDerSequence({
      encodeDerInteger(1),
      encodeDerSequence({fields.issuer, fields.serialNumber}),
      sha256,
      kind == KeyKind::Rsa ? rsaEncryptionAlgorithm() : signatureAlgorithm(kind),
      encodeDerElement(DerTag::OctetString, signature),
  });
  // The content type stands without any content, so the signature is detached: whoever checks it
  // must have the signed bytes from elsewhere, in a bundle from META-INF/CERT.SF.
  Bytes signedData = encodeDerSequence({
      encodeDerInteger(1),
      encodeDerList(DerTag::Set, {sha256}),
      encodeDerSequence({pkcs7Id(dataContent)}),
      encodeDerElement(DerTag::Context0, certificate),
      encodeDerList(DerTag::Set, {signer}),
  });
  return encodeDerSequence(
      {pkcs7Id(signedDataContent), encodeDerList(DerTag::Context0, {signedData})});
}

}  // namespace rung
