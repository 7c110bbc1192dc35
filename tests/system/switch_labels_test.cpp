#include "system/dispatch/switch_labels.h"

#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <vector>

namespace {

using namespace qel;
using Labels = std::vector<u32>;

constexpr u32 kImage = 0x82000000;
constexpr runtime::GuestRange kFunction = {0x82010100, 0x82010200};

// A label of the function.
constexpr u32 L(u32 number) { return kFunction.begin + 0x40 + number * 4; }

TEST_CASE("a missed label is found with the others of its jump table") {
  std::vector<be_u32> image(0x20000 / sizeof(u32));
  const auto put = [&](u32 address, const Labels& words) {
    std::ranges::copy(words, image.begin() + (address - kImage) / sizeof(u32));
  };
  // Tables between a pointer into the function, another table and one of the next function. The
  // code builds their addresses 0x82008FF8 and 0x82009004.
  put(kFunction.begin, {0x3D608201, 0x3D808200, 0x396B8FF8, 0x618C9004});
  put(0x82008FF4, {L(9), L(0), L(1), L(0), L(2), L(3), kFunction.end, kFunction.end + 4});
  // One at the end of the image.
  put(0x8201FFF8, {L(4), L(5)});
  // A pointer alone is no table.
  put(0x82006000, {1, L(8), 2});

  const struct {
    u32 label;
    std::vector<Labels> tables;
  } cases[] = {
      {L(0), {{L(0), L(1), L(0)}}},
      {L(3), {{L(2), L(3)}}},
      {L(5), {{L(4), L(5)}}},
      {L(8), {}},
  };
  for (const auto& [label, tables] : cases) {
    CAPTURE(label);
    CHECK(runtime::FindSwitchLabels(image, kImage, kFunction, label) == tables);
  }
}

}  // namespace
