/*
 * Lets five bodies attract each other for 200,000 steps and prints their summed kinetic energy.
 * Within a step, advance calls attract for both bodies of a pair, and move only when all pairs are
 * done. Moving earlier would give later pairs a mix of old and new positions.
 */
#include <cmath>
#include <cstdio>
#include <vector>

struct Body {
  double x, y, z, vx, vy, vz, mass;

  void attract(double dx, double dy, double dz, double pull) {
    vx += dx * pull;
    vy += dy * pull;
    vz += dz * pull;
  }
  void move(double step) {
    x += vx * step;
    y += vy * step;
    z += vz * step;
  }
  double energy() const { return 0.5 * mass * (vx * vx + vy * vy + vz * vz); }
};

static void advance(std::vector<Body>& bodies, double step) {
  for (size_t i = 0; i < bodies.size(); i++) {
    for (size_t j = i + 1; j < bodies.size(); j++) {
      double dx = bodies[i].x - bodies[j].x;
      double dy = bodies[i].y - bodies[j].y;
      double dz = bodies[i].z - bodies[j].z;
      // The 0.01 keeps the square above zero, so two bodies in one place cause no division by
      // zero.
      double square = dx * dx + dy * dy + dz * dz + 0.01;
      double pull = step / (square * std::sqrt(square));
      bodies[i].attract(dx, dy, dz, -bodies[j].mass * pull);
      bodies[j].attract(dx, dy, dz, bodies[i].mass * pull);
    }
  }
  for (size_t i = 0; i < bodies.size(); i++) bodies[i].move(step);
}

int main() {
  std::vector<Body> bodies = {{0, 0, 0, 0, 0, 0, 40}};
  for (int i = 1; i < 5; i++) {
    double place = i;
    bodies.push_back({place, place * 0.5, 0.1, 0.3, 6.0 / place, 0.01 * place, 0.001 * place});
  }
  for (int i = 0; i < 200000; i++) advance(bodies, 0.001);
  double total = 0;
  for (const Body& body : bodies) total += body.energy();
  std::printf("%.17g\n", total);
}
