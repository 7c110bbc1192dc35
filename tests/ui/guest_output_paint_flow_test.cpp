/*
 * Computes where a guest picture lands on a surface and which bars around it are cleared, then
 * checks which effect draws it. Describe turns a layout into one string, so a row of the table
 * compares the picture, the bars and their order at once. Letterbox and safe area come from flags,
 * the permission to cut off edges from the config.
 */
#include <fmt/format.h>
#include <qel/ui/guest_output_paint_flow.h>

#include <catch2/catch_test_macros.hpp>

#include "ui/fakes.h"

namespace {

using namespace qel;
using namespace qel::ui;

constexpr GuestOutputProperties kWide = {1280, 720, 16, 9};
constexpr GuestOutputProperties kNarrow = {640, 480, 4, 3};

// The picture's rectangle, then the cleared ones.
std::string Describe(const GuestOutputPaintFlow& flow) {
  // Without an effect there is no picture to place, as for the guest output of size zero.
  std::string text = flow.effect ? fmt::format("{},{} {}x{}", flow.output_x, flow.output_y,
                                               flow.output_size.width, flow.output_size.height)
                                 : "none";
  for (u32 i = 0; i < flow.letterbox_clear_rectangle_count; ++i) {
    const auto& bar = flow.letterbox_clear_rectangles[i];
    text += fmt::format(" | {},{} {}x{}", bar.x, bar.y, bar.width, bar.height);
  }
  return text;
}

TEST_CASE("the picture is fitted to the surface") {
  const char* pillarbox = "240,0 1440x1080 | 0,0 240x1080 | 1680,0 240x1080";
  // With a safe area of 90, a 16:9 picture on 1024x768 may grow to 1024 / 0.9 = 1138 wide. Its
  // height is then 640, which leaves bars of (768 - 640) / 2 = 64 and puts the left edge at (1024
  // - 1138) / 2 = -57.
  const struct {
    GuestOutputProperties guest;
    PixelSize surface;
    const char* safe_area;  // null: no cut-off allowed
    const char* letterbox;
    const char* expected;
  } cases[] = {
      {kWide, {1024, 768}, nullptr, "true", "0,96 1024x576 | 0,0 1024x96 | 0,672 1024x96"},
      {kWide, {1024, 768}, nullptr, "false", "0,0 1024x768"},
      {kWide, {1920, 1080}, "90", "true", "0,0 1920x1080"},
      {kWide, {1024, 768}, "90", "true", "-57,64 1138x640 | 0,0 1024x64 | 0,704 1024x64"},
      {kNarrow, {1920, 1080}, "90", "true", "160,-60 1600x1200 | 0,0 160x1080 | 1760,0 160x1080"},
      {kNarrow, {1920, 1080}, "90", "false", "0,-60 1920x1200"},
      {kNarrow, {1920, 1080}, "0", "true", pillarbox},
      {kNarrow, {1920, 1080}, "100", "true", pillarbox},
      // The overflow fits within the safe area, so the picture need not shrink.
      {kWide, {1920, 1000}, "90", "true", "0,-40 1920x1080"},
      // An odd remainder goes to the second bar.
      {kWide, {1000, 566}, nullptr, "true", "0,1 1000x563 | 0,0 1000x1 | 0,564 1000x2"},
      {{}, {1024, 768}, nullptr, "true", "none | 0,0 1024x768"},
  };
  for (const auto& row : cases) {
    // Rows without cut-off still set the flags to 90, which shows that the config's permission
    // decides and not the flags.
    const char* safe_area = row.safe_area ? row.safe_area : "90";
    const test::ScopedFlag flags[] = {{"present_safe_area_x", safe_area},
                                      {"present_safe_area_y", safe_area},
                                      {"present_letterbox", row.letterbox}};
    GuestOutputPaintConfig config;
    config.SetAllowOverscanCutoff(row.safe_area != nullptr);
    CHECK(Describe(GetGuestOutputPaintFlow(row.guest, row.surface, row.surface, config)) ==
          row.expected);
  }
}

TEST_CASE("a render target smaller than the surface gets the same layout, scaled") {
  // On the surface the picture is 9000 * 16 / 9 = 16000 wide. The target has half the surface's
  // width, so this becomes 8000, with (16384 - 8000) / 2 = 4192 on either side.
  CHECK(Describe(GetGuestOutputPaintFlow(kWide, {32768, 9000}, {16384, 9000}, {})) ==
        "4192,0 8000x9000 | 0,0 4192x9000 | 12192,0 4192x9000");
}

TEST_CASE("only an exact copy of 8-bit data escapes dithering") {
  using enum GuestOutputPaintEffect;
  const auto effect = [](bool dither, bool is_8bpc, PixelSize size) {
    GuestOutputPaintConfig config;
    config.SetDither(dither);
    return GetGuestOutputPaintFlow({1280, 720, 16, 9, is_8bpc}, size, size, config).effect;
  };
  CHECK(effect(true, true, {1280, 720}) == kBilinear);
  CHECK(effect(true, true, {1920, 1080}) == kBilinearDither);
  CHECK(effect(true, false, {1280, 720}) == kBilinearDither);
  CHECK(effect(false, false, {1920, 1080}) == kBilinear);
}

}  // namespace
