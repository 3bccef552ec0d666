/*
 * Computes public keys and ECDSA signatures by multiplying the curve's base point with a secret
 * number. Points stay in Jacobian coordinates during the multiplication, so that a single
 * inversion at the end replaces one for each step. Two moduli are in play: coordinates are
 * calculated modulo the field prime, keys, nonces and signature halves modulo the group order. A
 * value in Montgomery form belongs to one of the two contexts and must not be mixed with the
 * other.
 */
#include "package/p256.h"

#include "package/hmac_drbg.h"

namespace rung {
namespace {

/// (X / Z², Y / Z³) in Montgomery form. Z = 0 is the point at infinity.
struct JacobianPoint {
  BigNat x, y, z;
};

struct P256Curve {
  MontgomeryContext field;  // y² = x³ - 3x + b modulo this prime
  MontgomeryContext order;  // of the group that `base` generates
  JacobianPoint base;
};

// Built on the first call and shared from then on. The limbs of the constants stand least
// significant first.
const P256Curve& p256Curve() {
  static const P256Curve curve = [] {
    MontgomeryContext field(
        {0xffffffffffffffff, 0x00000000ffffffff, 0x0000000000000000, 0xffffffff00000001});
    MontgomeryContext order(
        {0xf3b9cac2fc632551, 0xbce6faada7179e84, 0xffffffffffffffff, 0xffffffff00000000});
    JacobianPoint base{toMontgomery(field, {0xf4a13945d898c296, 0x77037d812deb33a0,
                                            0xf8bce6e563a440f2, 0x6b17d1f2e12c4247}),
                       toMontgomery(field, {0xcbb6406837bf51f5, 0x2bce33576b315ece,
                                            0x8ee7eb4a7c0f9e16, 0x4fe342e2fe1a7f9b}),
                       field.one};
    return P256Curve{field, order, base};
  }();
  return curve;
}

// Uses that the curve's coefficient of x is -3: the slope 3x² - 3z⁴ factors into 3(x - z²)(x +
// z²), which takes one multiplication after z² is known.
JacobianPoint doublePoint(const MontgomeryContext& field, const JacobianPoint& point) {
  if (bigIsZero(point.z)) return point;
  auto multiply = [&](const BigNat& a, const BigNat& b) { return multiplyModulo(field, a, b); };
  auto subtract = [&](const BigNat& a, const BigNat& b) { return subtractModulo(field, a, b); };
  auto add = [&](const BigNat& a, const BigNat& b) { return addModulo(field, a, b); };
  auto eightTimes = [&](BigNat a) {
    for (int i = 0; i < 3; i++) a = add(a, a);
    return a;
  };
  BigNat delta = multiply(point.z, point.z);
  BigNat gamma = multiply(point.y, point.y);
  BigNat beta = multiply(point.x, gamma);
  BigNat slope = multiply(subtract(point.x, delta), add(point.x, delta));
  slope = add(add(slope, slope), slope);
  BigNat twiceBeta = add(beta, beta);
  BigNat sum = add(point.y, point.z);
  JacobianPoint result;
  result.x = subtract(multiply(slope, slope), eightTimes(beta));
  // (y + z)² - y² - z² is 2yz, got from squares that are at hand.
  result.z = subtract(subtract(multiply(sum, sum), gamma), delta);
  result.y = subtract(multiply(slope, subtract(add(twiceBeta, twiceBeta), result.x)),
                      eightTimes(multiply(gamma, gamma)));
  return result;
}

JacobianPoint addPoints(const MontgomeryContext& field, const JacobianPoint& a,
                        const JacobianPoint& b) {
  if (bigIsZero(a.z)) return b;
  if (bigIsZero(b.z)) return a;
  auto multiply = [&](const BigNat& p, const BigNat& q) { return multiplyModulo(field, p, q); };
  auto subtract = [&](const BigNat& p, const BigNat& q) { return subtractModulo(field, p, q); };
  auto twice = [&](const BigNat& p) { return addModulo(field, p, p); };
  BigNat aSquare = multiply(a.z, a.z), bSquare = multiply(b.z, b.z);
  // Both points are brought to a common denominator, so equal values here mean equal affine
  // coordinates, whatever the two z are.
  BigNat aX = multiply(a.x, bSquare), bX = multiply(b.x, aSquare);
  BigNat aY = multiply(multiply(a.y, b.z), bSquare), bY = multiply(multiply(b.y, a.z), aSquare);
  BigNat run = subtract(bX, aX), rise = subtract(bY, aY);
  // The general formula yields z = 0 when the x agree. That is right for opposite points, whose
  // sum is infinity, but wrong for equal ones, which have to be doubled.
  if (bigIsZero(run)) {
    if (bigIsZero(rise)) return doublePoint(field, a);
    return {field.one, field.one, BigNat(field.modulus.size())};
  }
  // Rise and run are both doubled, which leaves the slope as it is and lets z become 2 · a.z · b.z
  // · run, again from a square of a sum.
  rise = twice(rise);
  BigNat runSquare = multiply(twice(run), twice(run));
  BigNat runCube = multiply(run, runSquare), middle = multiply(aX, runSquare);
  BigNat sum = addModulo(field, a.z, b.z);
  JacobianPoint result;
  result.x = subtract(subtract(multiply(rise, rise), runCube), twice(middle));
  result.y = subtract(multiply(rise, subtract(middle, result.x)), twice(multiply(aY, runCube)));
  result.z = multiply(subtract(subtract(multiply(sum, sum), aSquare), bSquare), run);
  return result;
}

struct AffinePoint {
  BigNat x, y;
};

// Doubles and adds from the highest bit down: for the factor 5, binary 101, the product goes from
// the base to twice the base, then to four times plus one. The factor must not be a multiple of
// the order, since the result would be infinity, whose z has no inverse.
AffinePoint multiplyBase(const BigNat& factor) {
  const P256Curve& curve = p256Curve();
  const MontgomeryContext& field = curve.field;
  JacobianPoint product{field.one, field.one, BigNat(field.modulus.size())};
  for (size_t i = p256Size * 8; i-- > 0;) {
    product = doublePoint(field, product);
    if (bigBit(factor, i)) product = addPoints(field, product, curve.base);
  }
  BigNat scale = invertModulo(field, product.z);
  BigNat square = multiplyModulo(field, scale, scale);
  BigNat cube = multiplyModulo(field, square, scale);
  return {fromMontgomery(field, multiplyModulo(field, product.x, square)),
          fromMontgomery(field, multiplyModulo(field, product.y, cube))};
}

/// A number below twice the order of the group, modulo that order.
BigNat reduceOnce(const BigNat& number) {
  // One subtraction is enough for any 32 bytes and for any coordinate, because the order is above
  // 2^255.
  const BigNat& order = p256Curve().order.modulus;
  return bigCompare(number, order) < 0 ? number : bigSubtract(number, order, order.size());
}

}  // namespace

std::optional<BigNat> p256PrivateScalar(std::span<const uint8_t> bytes) {
  if (bytes.size() != p256Size) return std::nullopt;
  BigNat scalar = bigFromBytes(bytes);
  // Zero and numbers from the order on are refused, not reduced. Signing relies on this too: it
  // puts its nonce candidates through the same test.
  if (bigIsZero(scalar) || bigCompare(scalar, p256Curve().order.modulus) >= 0) return std::nullopt;
  return scalar;
}

Bytes encodeEcPublicKey(const BigNat& privateScalar) {
  AffinePoint point = multiplyBase(privateScalar);
  Bytes encoded{4};
  for (const BigNat& coordinate : {point.x, point.y}) {
    // The fixed width keeps leading zeros, so the encoding has 1 + 32 + 32 = 65 bytes.
    Bytes bytes = bigToBytes(coordinate, p256Size);
    encoded.insert(encoded.end(), bytes.begin(), bytes.end());
  }
  return encoded;
}

EcdsaSignature signEcdsaP256(const BigNat& privateScalar, const Sha256Digest& digest) {
  const MontgomeryContext& order = p256Curve().order;
  BigNat message = reduceOnce(bigFromBytes(digest));
  // The nonce depends on both key and message: one nonce used for two different messages would
  // give the key away.
  HmacDrbg candidates(bigToBytes(privateScalar, p256Size), bigToBytes(message, p256Size));
  while (true) {
    std::optional<BigNat> nonce = p256PrivateScalar(candidates.generate());
    if (!nonce) continue;
    // The x coordinate is below the field prime, which is larger than the order, so it may need
    // reducing.
    BigNat r = reduceOnce(multiplyBase(*nonce).x);
    BigNat product =
        multiplyModulo(order, toMontgomery(order, r), toMontgomery(order, privateScalar));
    // The signature's second half is s = (message + r · key) / nonce modulo the order.
    BigNat sum = addModulo(order, toMontgomery(order, message), product);
    BigNat inverse = invertModulo(order, toMontgomery(order, *nonce));
    BigNat s = fromMontgomery(order, multiplyModulo(order, sum, inverse));
    // A zero half makes no valid signature; the next round draws another candidate from the same
    // generator.
    if (!bigIsZero(r) && !bigIsZero(s)) {
      return {bigToBytes(r, p256Size), bigToBytes(s, p256Size)};
    }
  }
}

}  // namespace rung
