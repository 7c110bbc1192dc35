/*
 * Draws with the immediate drawer into a target of 4 by 1 pixels and compares what is read back.
 * The fixture binds the target and begins the drawer on construction, Fill and Texture add draws
 * and their textures, and Finish ends the drawer and reads the pixels, so it comes after the last
 * draw. The tests cover blending and clipping, the lifetime of textures relative to draws and
 * drawer, and the switch to another descriptor heap.
 */
#include <qel/ui/d3d12/d3d12_presenter.h>

#include <catch2/catch_test_macros.hpp>

#include "gpu_device.h"

namespace {

using namespace qel;
using namespace qel::ui;

// Draws into a row of four pixels, which starts out transparent black.
struct Fixture {
  Fixture() {
    const D3D12_CPU_DESCRIPTOR_HANDLE view =
        gpu.CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1).cpu(0);
    gpu.device()->CreateRenderTargetView(target, nullptr, view);
    gpu.list()->OMSetRenderTargets(1, &view, true, nullptr);
    drawer->Begin(context, 0, 0);
  }

  // The texture coordinate runs from 0 to `u` across the pixels.
  void Fill(float left, float right, u32 color, ImmediateDraw draw, float u = 1) {
    // A rectangle one pixel high, made of the triangles 0 1 2 and 2 1 3, which share the edge
    // between vertices 1 and 2.
    const ImmediateVertex vertices[] = {{left, 0, 0, 0, color},
                                        {right, 0, u, 0, color},
                                        {left, 1, 0, 1, color},
                                        {right, 1, u, 1, color}};
    const u16 indices[] = {0, 1, 2, 2, 1, 3};
    // Callers give only what differs from a plain draw; the count is filled in on this function's
    // own copy.
    draw.count = std::size(indices);
    drawer->BeginDrawBatch({vertices, std::size(vertices), indices, std::size(indices)});
    drawer->Draw(draw);
    drawer->EndDrawBatch();
  }
  std::unique_ptr<ImmediateTexture> Texture(const std::vector<u32>& row, bool repeat = false) {
    return drawer->CreateTexture(static_cast<u32>(row.size()), 1, ImmediateTextureFilter::kNearest,
                                 repeat, reinterpret_cast<const u8*>(row.data()));
  }
  // As 0xAARRGGBB; vertices and textures are 0xAABBGGRR.
  std::vector<u32> Finish() {
    drawer->End();
    return gpu.ReadTexture(target);
  }

  // The order of the members matters: target, context and drawer are created from gpu, which is
  // therefore declared first and destroyed last.
  test::GpuDevice gpu;
  ID3D12Resource* const target = gpu.CreateResource(d3d12::util::Texture2DDesc(
      d3d12::D3D12Presenter::kSwapChainFormat, 4, 1, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET));
  d3d12::D3D12UIDrawContext context{nullptr, {4, 1}, gpu.list(), 1, 0};
  std::unique_ptr<ImmediateDrawer> drawer = gpu.provider().CreateImmediateDrawer();
};

TEST_CASE_METHOD(Fixture, "untextured draws are blended and clipped") {
  Fill(0, 3, 0xFF0000FF, {});
  // Blue with alpha 0x33, which is one fifth. Over opaque red, pixel 2 keeps four fifths of the
  // red (CC) and gains 33 of blue; over transparent black, pixel 3 gets 33 of blue and an alpha of
  // 33. The scissor spares pixels 0 and 1, and its right edge of 9 lies outside the target on
  // purpose.
  Fill(0, 4, 0x33FF0000,
       {.scissor = true, .scissor_left = 2, .scissor_right = 9, .scissor_bottom = 1});
  // The empty first vertex is skipped by base_vertex, which would go unnoticed if ignored without
  // it. The line from x = 0 to 1 covers pixel 0 alone.
  const ImmediateVertex line[] = {{}, {0, 0.5f, 0, 0, 0xFF00FF00}, {1, 0.5f, 0, 0, 0xFF00FF00}};
  drawer->BeginDrawBatch({line, std::size(line)});
  drawer->Draw({.primitive_type = ImmediatePrimitiveType::kLines, .count = 2, .base_vertex = 1});
  drawer->EndDrawBatch();
  CHECK(Finish() == std::vector<u32>{0xFF00FF00, 0xFFFF0000, 0xFFCC0033, 0x33000033});
}

TEST_CASE_METHOD(Fixture, "a texture may be created and destroyed within the pass that draws it") {
  // The texture is a temporary that dies at the end of this statement, while the draw is executed
  // only in Finish. With u up to 2, the pixel centres lie at 0.25, 0.75, 1.25 and 1.75, so the two
  // texels repeat.
  Fill(0, 4, 0xFFFFFFFF, {.texture = Texture({0xFF000011, 0xFF000022}, true).get()}, 2);
  Fill(3, 4, 0xFFFFFFFF, {.texture = Texture({0xFF003300}).get()});
  CHECK(Finish() == std::vector<u32>{0xFF110000, 0xFF220000, 0xFF110000, 0xFF003300});

  // A texture may also outlive its drawer: this one is destroyed at the end of the scope, after
  // the reset.
  const auto survivor = Texture({0});
  drawer.reset();
}

TEST_CASE_METHOD(Fixture, "drawing goes on in a second descriptor heap") {
  const auto red = Texture({0xFF0000FF});
  const auto green = Texture({0xFF00FF00});
  Fill(0, 1, 0xFFFFFFFF, {.texture = red.get()});
  // The textures alternate so that no draw has the texture of the one before it. The last i is
  // 2099, which is odd, so pixel 1 ends up green, and pixel 0 shows that the draw from before the
  // loop is still intact.
  for (int i = 0; i < 2100; ++i) Fill(1, 2, 0xFFFFFFFF, {.texture = (i % 2 ? green : red).get()});
  CHECK(Finish() == std::vector<u32>{0xFFFF0000, 0xFF00FF00, 0, 0});
}

TEST_CASE_METHOD(Fixture, "a texture that was deleted before its draw is left out") {
  auto red = Texture({0xFF0000FF});
  // The object is gone, so the drawer has to tell from the address alone that this texture no
  // longer exists. The second Fill shows that later draws are not affected.
  ImmediateTexture* const deleted = red.get();
  red.reset();
  Fill(0, 2, 0xFFFFFFFF, {.texture = deleted});
  Fill(2, 4, 0xFFFFFFFF, {});
  CHECK(Finish() == std::vector<u32>{0, 0, 0xFFFFFFFF, 0xFFFFFFFF});
}

}  // namespace
