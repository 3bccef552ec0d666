/*
 * Moves five bodies that attract each other and prints the sum of their kinetic energies after 12
 * million steps. A step first lets every pair change both velocities. Only then are the bodies
 * moved, so that all pulls of a step come from the same positions.
 */
#include <math.h>
#include <stdio.h>

struct body {
  double x, y, z, vx, vy, vz, mass;
};

static void attract(struct body *body, double dx, double dy, double dz, double pull) {
  body->vx += dx * pull;
  body->vy += dy * pull;
  body->vz += dz * pull;
}

static void advance(struct body *bodies, int count, double step) {
  for (int i = 0; i < count; i++) {
    for (int j = i + 1; j < count; j++) {
      double dx = bodies[i].x - bodies[j].x;
      double dy = bodies[i].y - bodies[j].y;
      double dz = bodies[i].z - bodies[j].z;
      double square = dx * dx + dy * dy + dz * dz + 0.01;
      double pull = step / (square * sqrt(square));
      /* The difference points from j to i, so i is pulled against it and j along it, each by the
         mass of the other. */
      attract(&bodies[i], dx, dy, dz, -bodies[j].mass * pull);
      attract(&bodies[j], dx, dy, dz, bodies[i].mass * pull);
    }
  }
  for (int i = 0; i < count; i++) {
    bodies[i].x += bodies[i].vx * step;
    bodies[i].y += bodies[i].vy * step;
    bodies[i].z += bodies[i].vz * step;
  }
}

int main(void) {
  enum { count = 5 };
  struct body bodies[count] = {{.mass = 40}};
  for (int i = 1; i < count; i++) {
    double place = i;
    bodies[i] = (struct body){place, place * 0.5, 0.1, 0.3, 6.0 / place, 0.01 * place, 0.001 * place};
  }
  for (int i = 0; i < 12000000; i++) advance(bodies, count, 0.001);
  double total = 0;
  for (int i = 0; i < count; i++) {
    struct body b = bodies[i];
    total += 0.5 * b.mass * (b.vx * b.vx + b.vy * b.vy + b.vz * b.vz);
  }
  printf("%.17g\n", total);
}
