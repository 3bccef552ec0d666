#pragma once

#include "package/der.h"
#include "package/p256.h"
#include "package/rsa.h"

namespace rung {

enum class KeyKind : uint8_t { Ec, Rsa };

/// What names the algorithm of a key in a PKCS#8 file: the contents of its AlgorithmIdentifier.
Bytes keyAlgorithm(KeyKind kind);
/// The AlgorithmIdentifier of a signature by such a key over SHA-256.
Bytes signatureAlgorithm(KeyKind kind);

/// SubjectPublicKeyInfo of a point as `encodeEcPublicKey` gives it.
Bytes encodeEcPublicKeyInfo(std::span<const uint8_t> point);
Bytes encodeRsaPublicKeyInfo(const RsaParts& parts);
Bytes encodeEcdsaSignature(const EcdsaSignature& signature);

/// What is signed in a certificate of X.509 (RFC 5280) that speaks for itself. The serial number
/// follows from the key, so that a key always has the same certificate.
Bytes encodeTbsCertificate(KeyKind kind, std::string_view commonName,
                           std::span<const uint8_t> publicKeyInfo);
Bytes encodeCertificate(KeyKind kind, const Bytes& tbs, std::span<const uint8_t> signature);

/// Whole elements of a certificate; all empty when it is damaged.
struct CertificateFields {
  Bytes issuer, serialNumber, publicKeyInfo;
};
CertificateFields parseCertificate(std::span<const uint8_t> certificate);

/// PKCS#7 SignedData (RFC 2315) beside the bytes that the signature covers.
Bytes encodeSignedData(KeyKind kind, const Bytes& certificate, std::span<const uint8_t> signature);

}  // namespace rung
