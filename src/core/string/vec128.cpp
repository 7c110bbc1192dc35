/*
 * Formats a vector's four lanes for people to read, to_string as floats and the stream operator as
 * raw hexadecimal words.
 */
#include <fmt/format.h>
#include <qel/vec128.h>

#include <bit>
#include <ostream>

namespace qel {

std::string to_string(const vec128_s& value) {
  // Reinterprets the bits without converting the number: 0x3F800000 prints as 1.
  const auto lane = [&](int i) { return std::bit_cast<f32>(value.lanes[i]); };
  return fmt::format("({}, {}, {}, {})", lane(0), lane(1), lane(2), lane(3));
}

std::ostream& operator<<(std::ostream& out, const vec128_s& value) {
  const auto& lanes = value.lanes;
  return out << fmt::format("[{:08X} {:08X} {:08X} {:08X}]", lanes[0], lanes[1], lanes[2],
                            lanes[3]);
}

}  // namespace qel
