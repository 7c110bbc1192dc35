#pragma once

#include <qel/graphics/xenos.h>

#include <array>

#include "graphics/d3d12/render_target/options.h"
#include "graphics/register_file.h"

// How a draw's colors are blended with host render targets. Most formats blend as the registers
// say. But 16-bit fixed-point colors have a range of 32, and the host's targets for them a range of
// 1. Those hold the colors divided by 32, while what multiplies a color must not be divided.
namespace qel::graphics::d3d12 {

struct HostBlending {
  std::array<reg::RB_BLENDCONTROL, xenos::kMaxColorRenderTargets> controls;
  std::array<float, 4> constant;
  // What the pixel shader multiplies its output to each target by.
  std::array<float, xenos::kMaxColorRenderTargets> color_scale;
  std::array<float, xenos::kMaxColorRenderTargets> alpha_scale;
};

// With pixel shader interlock, only the exponent bias of each target is applied.
HostBlending GetHostBlending(const RegisterFile& regs, const RenderTargetOptions& options,
                             u32 normalized_color_mask);

}  // namespace qel::graphics::d3d12
