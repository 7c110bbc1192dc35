#pragma once

#include <qel/types.h>

#include <array>
#include <iosfwd>
#include <string>

namespace qel {

// A vector register's value for printing: four lanes in storage order.
struct vec128_s {
  std::array<u32, 4> lanes;
};

// As numbers: "(1, 0.5, 0, 0)".
std::string to_string(const vec128_s& value);
// As bits: "[3F800000 3F000000 00000000 00000000]".
std::ostream& operator<<(std::ostream& out, const vec128_s& value);

}  // namespace qel
