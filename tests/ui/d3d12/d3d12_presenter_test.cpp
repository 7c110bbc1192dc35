/*
 * Publishes small frames of known colours and checks that a capture returns the newest one whose
 * refresher succeeded. Publish writes texels with 10 bits to a colour, and CheckCapture works out
 * the same pattern with 8 bits, so the conversion and the row layout are checked together.
 */
#include <qel/ui/d3d12/d3d12_presenter.h>

#include <catch2/catch_test_macros.hpp>

#include "gpu_device.h"

namespace {

using namespace qel;
using ui::d3d12::D3D12Presenter;

struct Fixture {
  // Red counts the pixels, green is the given value.
  bool Publish(u32 width, u32 height, u32 green, bool succeeds = true) {
    return presenter->RefreshGuestOutput(width, height, 16, 9, [&](auto& context) {
      std::vector<u32> texels(width * height);
      // Rounds i from 8 to 10 bits such that the way back gives i again: 20 becomes (20460 + 127)
      // / 255 = 80, and 80 * 255 / 1023 is 19.9, which rounds to 20.
      for (u32 i = 0; i < texels.size(); ++i) texels[i] = (i * 1023 + 127) / 255 | green << 10;
      gpu.WriteTexture(
          static_cast<D3D12Presenter::D3D12GuestOutputRefreshContext&>(context).resource(), texels);
      // The texels are written and submitted even when the refresh is to fail, so a capture that
      // took the failed frame would show its green.
      gpu.Submit();
      return succeeds;
    });
  }
  void CheckCapture(u32 width, u32 height, u8 green) {
    ui::RawImage image;
    REQUIRE(presenter->CaptureGuestOutput(image));
    std::vector<u8> expected;
    // The alpha bits of the texels are 0, but a capture has to be opaque. As i is a u8, the frame
    // can have at most 255 pixels, or the loop would not end.
    for (u8 i = 0; i < width * height; ++i) expected.insert(expected.end(), {i, green, 0, 255});
    CHECK((std::tuple(image.width, image.height, image.stride) ==
           std::tuple(width, height, width * 4)));
    CHECK(image.data == expected);
  }

  test::GpuDevice gpu;
  const std::unique_ptr<ui::Presenter> presenter = gpu.provider().CreatePresenter(nullptr);
};

TEST_CASE_METHOD(Fixture, "a capture is the newest published frame, without row padding") {
  ui::RawImage image;
  CHECK_FALSE(presenter->CaptureGuestOutput(image));
  // Enough frames for every slot's texture to be replaced by one of another size.
  for (u32 width = 3; width < 9; ++width) REQUIRE(Publish(width, 5, 0));
  REQUIRE(Publish(7, 3, 512));
  // Green 512 of 1023 is 127.6 of 255, hence 128. A row has 28 bytes, while Direct3D 12 aligns the
  // rows of a copy to 256, so leftover padding would show.
  CheckCapture(7, 3, 128);
  CHECK_FALSE(Publish(7, 3, 1023, false));
  CheckCapture(7, 3, 128);
  // A size of zero withdraws the guest output. The refresher is not called then, so it can be
  // null.
  presenter->RefreshGuestOutput(0, 0, 0, 0, nullptr);
  CHECK_FALSE(presenter->CaptureGuestOutput(image));
}

}  // namespace
