/*
 * Makes RSA keys from a seed and signs and verifies with them. Key generation draws all its
 * randomness from one generator, so the number and order of draws are part of the result: changing
 * them gives another key for the same seed. Signing and verifying build the same padded block and
 * share one modular power, with the private or the public exponent. Keys from outside have to pass
 * isUsableRsaKey first, as the arithmetic relies on an odd modulus with room for the padding.
 */
#include "package/rsa.h"

#include <algorithm>

#include "package/hmac_drbg.h"

namespace rung {
namespace {

constexpr uint32_t publicExponent = 65537;
// Enters the generator beside the seed, so another text would give other keys.
constexpr std::string_view personalisation = "rung bundle key";
constexpr int primalityTrials = 5;
constexpr int candidatesPerStart = 2048;

/// The DER header of a SHA-256 digest in a signature.
constexpr uint8_t digestHeader[] = {0x30, 0x31, 0x30, 0x0d, 0x06, 0x09, 0x60, 0x86, 0x48, 0x01,
                                    0x65, 0x03, 0x04, 0x02, 0x01, 0x05, 0x00, 0x04, 0x20};
// 62 bytes: the 3 fixed bytes, at least 8 bytes of 0xff, 19 of header and 32 of digest.
constexpr size_t smallestModulus = 3 + 8 + sizeof(digestHeader) + sizeof(Sha256Digest);  // bytes
constexpr size_t largestModulus = 2048;

// A sieve over the odd numbers; 2 is left out because the candidates are odd.
const std::vector<uint32_t>& smallPrimes() {
  static const std::vector<uint32_t> primes = [] {
    constexpr uint32_t limit = 2048;
    std::vector<uint32_t> found;
    std::vector<bool> isComposite(limit);
    for (uint32_t i = 3; i < limit; i += 2) {
      if (isComposite[i]) continue;
      found.push_back(i);
      for (uint32_t multiple = i * i; multiple < limit; multiple += i) isComposite[multiple] = true;
    }
    return found;
  }();
  return primes;
}

// Takes whole blocks of 32 bytes and drops what is left of the last one, so the next call starts
// with a new block.
Bytes drawBytes(HmacDrbg& random, size_t count) {
  Bytes bytes;
  while (bytes.size() < count) {
    Sha256Digest block = random.generate();
    bytes.insert(bytes.end(), block.begin(), block.end());
  }
  bytes.resize(count);
  return bytes;
}

/// Whether the odd number passes Miller and Rabin's test for some random bases.
bool isProbablePrime(HmacDrbg& random, const BigNat& number) {
  MontgomeryContext context(number);
  size_t count = number.size();
  // Splits number - 1 into an odd part times 2^halvings: for 13, 12 = 3 · 2².
  BigNat odd = bigSubtract(number, {1}, count);
  size_t halvings = 0;
  while (!bigBit(odd, halvings)) halvings++;
  for (size_t i = 0; i < halvings; i++) {
    for (size_t limb = 0; limb < count; limb++) {
      odd[limb] = odd[limb] >> 1 | (limb + 1 < count ? odd[limb + 1] << 63 : 0);
    }
  }
  for (int trial = 0; trial < primalityTrials; trial++) {
    // At least two bits fewer than the number, so that the base, after adding 2, lies between 2
    // and number - 2.
    Bytes drawn = drawBytes(random, (bigBitLength(number) - 2) / 8);
    BigNat base = bigAdd(bigFromBytes(drawn, count), {2}, count);
    BigNat power = powerModulo(context, toMontgomery(context, base), odd);
    bool passes = power == context.one || power == context.minusOne;
    // Squares until -1 turns up. For 13 and base 2: 2³ = 8, and 8² = 64 is 12 modulo 13, which
    // passes. Once the power is 1 it stays 1, so the number is composite.
    for (size_t i = 1; i < halvings && !passes && power != context.one; i++) {
      power = multiplyModulo(context, power, power);
      passes = power == context.minusOne;
    }
    if (!passes) return false;
  }
  return true;
}

BigNat generatePrime(HmacDrbg& random, size_t bits) {
  const std::vector<uint32_t>& primes = smallPrimes();
  while (true) {
    Bytes drawn = drawBytes(random, bits / 8);
    // Both factors are at least 3/4 of 2^bits, so the product is at least 9/16 of 2^(2 · bits).
    drawn.front() |= 0xc0;  // so that a product of two has all its bits
    drawn.back() |= 1;
    BigNat candidate = bigFromBytes(drawn);
    // The remainders move along with the candidate, which spares dividing the large number by each
    // small prime again.
    std::vector<uint32_t> rests;
    rests.reserve(primes.size());
    for (uint32_t prime : primes) rests.push_back(bigModuloSmall(candidate, prime));
    // Adding 2 may overflow the width; the bit length then no longer fits and a new start is
    // drawn.
    for (int tried = 0; tried < candidatesPerStart && bigBitLength(candidate) == bits; tried++) {
      bool hasSmallFactor = false;
      // Runs to the end even after a factor is found, since each remainder has to advance for the
      // next candidate.
      for (size_t i = 0; i < primes.size(); i++) {
        hasSmallFactor |= rests[i] == 0;
        rests[i] = (rests[i] + 2) % primes[i];
      }
      // The public exponent must have an inverse modulo the prime less 1.
      if (!hasSmallFactor && bigModuloSmall(candidate, publicExponent) != 1 &&
          isProbablePrime(random, candidate)) {
        return candidate;
      }
      candidate = bigAdd(candidate, {2}, candidate.size());
    }
  }
}

/// 1 / `publicExponent` modulo `totient`: the factor k makes 1 + k·totient a multiple of it.
BigNat privateExponentOf(const BigNat& totient) {
  // The exponent e is prime, so rest^(e - 2) is the inverse of rest. With 5 for e and a totient of
  // 12: rest 2, inverse 2³ mod 5 = 3, factor 5 - 3 = 2, and (1 + 2 · 12) / 5 = 5, where 5 · 5 = 25
  // is 1 modulo 12.
  uint64_t rest = bigModuloSmall(totient, publicExponent), inverse = 1;
  for (uint32_t i = 0; i < publicExponent - 2; i++) inverse = inverse * rest % publicExponent;
  BigNat multiple = bigMultiply(totient, {publicExponent - inverse});
  multiple = bigAdd(multiple, {1}, multiple.size());
  uint64_t carried = 0;
  // Long division from the top in halves of 32 bits, so that the carried remainder and the next
  // half fit into 64 bits.
  for (size_t i = multiple.size(); i-- > 0;) {
    uint64_t high = carried << 32 | multiple[i] >> 32;
    uint64_t low = high % publicExponent << 32 | uint32_t(multiple[i]);
    multiple[i] = high / publicExponent << 32 | low / publicExponent;
    carried = low % publicExponent;
  }
  check(carried == 0, "the division is exact");
  return multiple;
}

Bytes encodeForSignature(std::span<const uint8_t> message, size_t length) {
  Bytes encoded(length, 0xff);
  Sha256Digest digest = computeSha256(message);
  // For 256 bytes the header starts at 205, the zero before it stands at 204, and 0xff fills 2 to
  // 203. The leading zero keeps the block below the modulus.
  size_t header = length - digest.size() - sizeof(digestHeader);
  encoded[0] = encoded[header - 1] = 0;
  encoded[1] = 1;
  std::ranges::copy(digestHeader, encoded.begin() + ptrdiff_t(header));
  std::ranges::copy(digest, encoded.end() - ptrdiff_t(digest.size()));
  return encoded;
}

/// The number to the power of a part, modulo the modulus.
Bytes powerOfPart(const RsaParts& parts, std::span<const uint8_t> number, RsaPart exponent) {
  BigNat modulus = bigFromBytes(partOf(parts, RsaPart::Modulus));
  size_t length = (bigBitLength(modulus) + 7) / 8;
  // A modulus from DER may carry a zero byte in front; 257 bytes would take 33 limbs where 32 hold
  // the number.
  modulus.resize((length + 7) / 8);
  MontgomeryContext context(modulus);
  BigNat base = toMontgomery(context, bigFromBytes(number));
  BigNat power = powerModulo(context, base, bigFromBytes(partOf(parts, exponent)));
  return bigToBytes(fromMontgomery(context, power), length);
}

size_t modulusSize(const RsaParts& parts) {
  return (bigBitLength(bigFromBytes(partOf(parts, RsaPart::Modulus))) + 7) / 8;
}

}  // namespace

RsaParts generateRsaKey(std::span<const uint8_t> seed, size_t bits) {
  HmacDrbg random(seed, bytesOf(personalisation));
  BigNat p = generatePrime(random, bits / 2), q = p;
  while (q == p) q = generatePrime(random, bits / 2);
  // With q below p, q can be inverted modulo p without reducing it first.
  if (bigCompare(p, q) < 0) std::swap(p, q);
  BigNat lessP = bigSubtract(p, {1}, p.size()), lessQ = bigSubtract(q, {1}, q.size());
  BigNat exponent = privateExponentOf(bigMultiply(lessP, lessQ));
  MontgomeryContext context(p);
  BigNat coefficient = fromMontgomery(context, invertModulo(context, toMontgomery(context, q)));
  // The order must be that of RsaPart.
  return {bigToBytes(bigMultiply(p, q)),
          bigToBytes({publicExponent}),
          bigToBytes(exponent),
          bigToBytes(p),
          bigToBytes(q),
          bigToBytes(bigModulo(exponent, lessP)),
          bigToBytes(bigModulo(exponent, lessQ)),
          bigToBytes(coefficient)};
}

// An even modulus would not work in Montgomery form. The size limit leaves one byte for the zero
// that DER puts before a set top bit, and empty parts are refused before back() is called.
bool isUsableRsaKey(const RsaParts& parts) {
  for (const Bytes& part : parts) {
    if (part.empty() || part.size() > largestModulus + 1) return false;
  }
  return (partOf(parts, RsaPart::Modulus).back() & 1) != 0 && modulusSize(parts) >= smallestModulus;
}

Bytes signRsaPkcs1(const RsaParts& parts, std::span<const uint8_t> message) {
  return powerOfPart(parts, encodeForSignature(message, modulusSize(parts)),
                     RsaPart::PrivateExponent);
}

// Builds the expected block and compares it whole instead of parsing the recovered one, so any
// deviation in padding, header or digest fails. Numbers from the modulus on are refused, as they
// would be other spellings of a smaller one.
bool verifyRsaPkcs1(const RsaParts& parts, std::span<const uint8_t> message,
                    std::span<const uint8_t> signature) {
  size_t length = modulusSize(parts);
  if (signature.size() != length ||
      bigCompare(bigFromBytes(signature), bigFromBytes(partOf(parts, RsaPart::Modulus))) >= 0) {
    return false;
  }
  return powerOfPart(parts, signature, RsaPart::PublicExponent) ==
         encodeForSignature(message, length);
}

}  // namespace rung
