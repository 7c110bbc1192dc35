/*
 * Provides a render target cache whose host side merely counts calls, so that tests can run the
 * real cache logic without a GPU. Draw encodes a short description into guest registers and passes
 * it to Update, which decides on targets, ownership and transfers. The results are then read
 * through the accessors and counters.
 */
#pragma once

#include <qel/system/xmemory.h>

#include <catch2/catch_test_macros.hpp>
#include <optional>
#include <vector>

#include "graphics/pipeline/render_target/cache.h"
#include "graphics/pipeline/shader/shader.h"

namespace qel::graphics::test {

// A base class and not a set of members, because bases are constructed in order: the registers and
// the memory must exist before RenderTargetCache receives them.
struct Guest {
  RegisterFile regs;
  memory::Memory memory;
  Shader vertex_shader{xenos::ShaderType::kVertex, 0, nullptr, 0, false};
};

// A back end without a GPU, with a short way to describe a draw.
class FakeCache : private Guest, public RenderTargetCache {
 public:
  struct Surface {
    u32 base = 0;
    u32 format = 0;
  };
  struct DrawState {
    std::optional<Surface> depth;
    std::array<std::optional<Surface>, 4> colors;
    u32 pitch = 160;  // two tiles
    u32 height = 160;
    u32 msaa = 0;
  };

  explicit FakeCache(RenderTargetPath path = RenderTargetPath::kRtv, u32 scale = 1)
      : RenderTargetCache(regs, memory, scale, scale), path_(path) {}

  // Every register used here is written on each call, so nothing remains from the previous draw.
  // Returns false if the cache drops the draw.
  bool Draw(const DrawState& state) {
    regs[reg::kRB_SURFACE_INFO] = state.pitch | state.msaa << 16;
    regs[reg::kPA_CL_CLIP_CNTL] = 1 << 16;  // unclipped, so the scissor determines the height
    regs[reg::kPA_SC_SCREEN_SCISSOR_BR] = state.height << 16;
    regs[reg::kPA_SC_WINDOW_SCISSOR_BR] = state.height << 16;
    const auto encode = [](const Surface& surface) { return surface.base | surface.format << 16; };
    reg::RB_DEPTHCONTROL depth_control{};
    // An absent depth surface is encoded as base 0, so this bit is what tells it from a real
    // surface at tile 0. For colors the write mask does the same.
    depth_control.z_enable = state.depth.has_value();
    regs[reg::kRB_DEPTH_INFO] = encode(state.depth.value_or(Surface{}));
    u32 color_mask = 0;
    for (u32 i = 0; i < 4; ++i) {
      regs[reg::RB_COLOR_INFO::kIndices[i]] = encode(state.colors[i].value_or(Surface{}));
      // Each color has four mask bits: color 1 alone gives 0xF0.
      if (state.colors[i]) color_mask |= 0xF << 4 * i;
    }
    return Update(true, depth_control, color_mask, vertex_shader);
  }

  // The number of tiles that `target` owns.
  u32 CountTiles(const RenderTarget* target) const {
    std::vector<OwnedRect> rects;
    // The whole EDRAM is taken as a single row, so each rectangle has one row and its length is
    // the end minus the start.
    CollectOwnedRects({.row_length = 2048, .rows = 1, .pitch = 2048}, rects);
    u32 count = 0;
    for (const OwnedRect& rect : rects) {
      if (rect.render_target == target) count += rect.last_row_end - rect.first_row_start;
    }
    return count;
  }

  // Slot 0 is depth; color i is in slot i + 1. The result is null if nothing is bound there.
  RenderTarget* bound(u32 slot) const { return bound_render_targets()[slot]; }
  u32 bound_mask() const { return GetLastUpdateBoundRenderTargets(nullptr); }
  using RenderTargetCache::PrepareHostRenderTargetsResolveClear;

  RenderTargetPath GetPath() const override { return path_; }

  bool fails_creation = false;
  // Counts attempts, including those that fail.
  u32 creations = 0;
  u32 barriers = 0;

 private:
  bool IsGammaRenderTargetDistinct() const override { return false; }
  u32 GetMaxRenderTargetWidth() const override { return 16384; }
  u32 GetMaxRenderTargetHeight() const override { return 16384; }
  std::unique_ptr<RenderTarget> CreateRenderTarget(EdramSurfaceKey key) override {
    ++creations;
    return fails_creation ? nullptr : std::make_unique<RenderTarget>(key);
  }
  // Only for this format does the cache have to track where the precise host depth is.
  bool IsHostDepthEncodingDifferent(xenos::DepthRenderTargetFormat format) const override {
    return format == xenos::DepthRenderTargetFormat::kD24FS8;
  }
  void RequestInterlockBarrier() override { ++barriers; }

  const RenderTargetPath path_;
};

}  // namespace qel::graphics::test
