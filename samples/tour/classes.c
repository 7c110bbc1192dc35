/*
 * Prints the name and area of three shapes by calling through their tables. CLASS builds the type
 * descriptor, locator and table of a class, and each shape points at the functions inside such a
 * table.
 */
#include "tour.h"

// Classes in the layout of the console's compiler: an object's virtual function table is preceded
// by the address of its type information, which leads to the class's name. These functions are
// reachable only through the tables.

typedef struct {
  void* functions;
  u32 spare;
  // The longer name here takes 22 bytes with its terminator, so it fits.
  char name[24];
} TypeDescriptor;

typedef struct {
  u32 signature;
  u32 offset;
  u32 constructor_offset;
  const TypeDescriptor* type;
  const void* hierarchy;
} ObjectLocator;

typedef struct {
  const struct ShapeFunctions* functions;
  int width;
  int height;
} Shape;

struct ShapeFunctions {
  const char* (*name)(const Shape*);
  int (*area)(const Shape*);
};

static const char* rectangle_name(const Shape* shape) {
  // The name depends on the sides, so a 5 by 5 shape is a square though it shares the rectangle's
  // table.
  return shape->width == shape->height ? "square" : "rectangle";
}
static int rectangle_area(const Shape* shape) { return shape->width * shape->height; }

static const char* triangle_name(const Shape* shape) {
  (void)shape;
  return "triangle";
}
static int triangle_area(const Shape* shape) { return shape->width * shape->height / 2; }

// The functions have to be given in the order of ShapeFunctions, name first and then area.
#define CLASS(name, decorated_name, ...)                                  \
  static TypeDescriptor name##_type = {0, 0, decorated_name};             \
  static const ObjectLocator name##_locator = {0, 0, 0, &name##_type, 0}; \
  static const struct {                                                   \
    const ObjectLocator* locator;                                         \
    struct ShapeFunctions functions;                                      \
  } name##_table = {&name##_locator, {__VA_ARGS__}}

// In these decorated names V marks a class and U a struct, and shapes is the namespace around
// Triangle.
CLASS(rectangle, ".?AVRectangle@@", rectangle_name, rectangle_area);
CLASS(triangle, ".?AUTriangle@shapes@@", triangle_name, triangle_area);

void show_classes(void) {
  static const Shape shapes[] = {{&rectangle_table.functions, 6, 7},
                                 {&triangle_table.functions, 6, 7},
                                 {&rectangle_table.functions, 5, 5}};
  // The volatile pointer is loaded anew at each use, which keeps the compiler from replacing the
  // calls through the tables with direct ones. The areas are 42, 21 and 25.
  for (const Shape* volatile shape = shapes; shape < shapes + 3; shape++) {
    SAY("classes: a %s of %d", shape->functions->name(shape), shape->functions->area(shape));
  }
}
