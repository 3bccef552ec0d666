// C++ without its run-time library: what several members may define stands in groups.
struct Shape {
  virtual int area() const = 0;
};

inline int shapes = 40;

template <int Side>
struct Square : Shape {
  int area() const override { return Side * Side + shapes; }
};

#ifdef FIRST
extern "C" int area_of(int which);
extern "C" int total_area() {
  Square<3> square;
  const Shape& shape = square;
  shapes++;
  return shape.area() * 100 + area_of(3);
}
#else
extern "C" int area_of(int which) {
  Square<3> square;
  const Shape& shape = square;
  return shape.area() + which;
}
#endif
