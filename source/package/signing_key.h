#pragma once

#include "package/certificates.h"

namespace rung {

/// A private key with the certificate that speaks for it.
struct SigningKey {
  KeyKind kind = KeyKind::Ec;
  Bytes ecPrivateKey;  // Ec: `p256Size` bytes
  RsaParts rsaParts;   // Rsa
  Bytes certificate;
  Bytes publicKeyInfo;
};

/// A new key from 32 random bytes. None when they are no private key of the curve: draw others.
std::optional<SigningKey> newSigningKey(KeyKind kind, std::span<const uint8_t> random,
                                        std::string_view commonName);

/// Ec: an ECDSA signature in DER. Rsa: as many bytes as the modulus.
Bytes signMessage(const SigningKey& key, std::span<const uint8_t> message);

/// The key as a text of two PEM blocks, the key in PKCS#8 and its certificate.
std::string writeSigningKey(const SigningKey& key);

struct LoadedSigningKey {
  std::optional<SigningKey> key;
  std::string error;  // why there is none
};
/// Reads what `writeSigningKey` gives, and keys in their own formats (SEC 1, PKCS#1). The key is
/// tried before it is handed out.
LoadedSigningKey loadSigningKey(std::string_view text);

}  // namespace rung
