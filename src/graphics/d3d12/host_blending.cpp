#include "graphics/d3d12/host_blending.h"

#include <algorithm>
#include <cmath>

#include "graphics/pipeline/render_target/flags.h"

namespace qel::graphics::d3d12 {
namespace {

using xenos::BlendOp;
using enum xenos::BlendFactor;

// Divisors are exponents of two. Stored colors are divided by 32.
constexpr float kStored = 5;

// What the shader divides its output by. A color that is multiplied by itself shares the division.
struct Divisors {
  float color = kStored;
  float alpha = kStored;
};
constexpr float kDivisors[] = {kStored, 0, kStored / 2};

// The blending of a target's colors or of its alpha.
struct Equation {
  xenos::BlendFactor source;
  BlendOp op;
  xenos::BlendFactor dest;
  bool is_alpha;
  bool is_written;
  bool has_stored_alpha;

  bool uses_factors() const { return is_written && op != BlendOp::kMin && op != BlendOp::kMax; }
  bool UsesConstantAlpha() const;
  bool IsRight(const Divisors& output, bool may_use_constant) const;

 private:
  float GetOwnDivisor(const Divisors& output) const {
    return is_alpha ? output.alpha : output.color;
  }
  float GetFactorDivisor(xenos::BlendFactor factor, const Divisors& output) const;
};

bool Equation::UsesConstantAlpha() const {
  const auto reads_it = [&](xenos::BlendFactor factor) {
    return factor == kConstantAlpha || factor == kOneMinusConstantAlpha ||
           (is_alpha && (factor == kConstantColor || factor == kOneMinusConstantColor));
  };
  return uses_factors() && (reads_it(source) || reads_it(dest));
}

// NaN if the factor is wrong in another way. One minus a stored value counts as 1, which it is
// close to, because nothing that the shader outputs makes it right.
float Equation::GetFactorDivisor(xenos::BlendFactor factor, const Divisors& output) const {
  switch (factor) {
    case kSrcColor:
      return GetOwnDivisor(output);
    case kSrcAlpha:
      return output.alpha;
    case kOneMinusSrcColor:
      return GetOwnDivisor(output) == 0 ? 0 : NAN;
    case kOneMinusSrcAlpha:
      return output.alpha == 0 ? 0 : NAN;
    case kSrcAlphaSaturate:
      return is_alpha || output.alpha == 0 ? 0 : NAN;
    case kDstColor:
      return kStored;
    case kDstAlpha:
      return has_stored_alpha ? kStored : 0;  // without one, it reads as 1
    default:
      return 0;
  }
}

// Whether the result has the stored divisor, as far as the shader's output decides that.
bool Equation::IsRight(const Divisors& output, bool may_use_constant) const {
  if (!is_written) return true;
  const float own = GetOwnDivisor(output);
  if (!uses_factors()) return own == kStored;
  const bool source_is_right = source == kZero ||
                               (source == kOneMinusSrcColor && own == kStored) ||  // close to 1
                               own + GetFactorDivisor(source, output) == kStored ||
                               (source == kOne && own == 0 && may_use_constant);
  const bool dest_is_right = dest == kZero || dest == kDstColor || dest == kDstAlpha ||
                             GetFactorDivisor(dest, output) == 0;
  return source_is_right && dest_is_right;
}

struct Equations {
  Equations(reg::RB_BLENDCONTROL control, u32 write_mask, bool has_alpha)
      : color{control.color_src,          control.color_op, control.color_dest, false,
              (write_mask & 0b0111) != 0, has_alpha},
        alpha{control.alpha_src,
              control.alpha_op,
              control.alpha_dest,
              true,
              has_alpha && (write_mask & 0b1000) != 0,
              has_alpha} {}

  // Where not both can be right, the colors are, and where they cannot, all is stored as it is.
  Divisors ChooseDivisors(bool may_use_constant) const {
    for (const bool alpha_matters : {true, false}) {
      for (const float color_divisor : kDivisors) {
        for (const float alpha_divisor : kDivisors) {
          const Divisors output = {color_divisor, alpha_divisor};
          if (color.IsRight(output, may_use_constant) &&
              (!alpha_matters || alpha.IsRight(output, may_use_constant))) {
            return output;
          }
        }
      }
    }
    return {};
  }

  Equation color;
  Equation alpha;
};

bool IsDividedOnHost(xenos::ColorRenderTargetFormat format) {
  return (format == xenos::ColorRenderTargetFormat::k_16_16 ||
          format == xenos::ColorRenderTargetFormat::k_16_16_16_16) &&
         FLAGS_snorm16_render_target_full_range_storage_();
}

}  // namespace

HostBlending GetHostBlending(const RegisterFile& regs, const RenderTargetOptions& options,
                             u32 normalized_color_mask) {
  HostBlending out{.constant = regs.Get<std::array<float, 4>>(reg::kRB_BLEND_RED)};
  const auto get_equations = [&](u32 target) {
    const u32 components =
        xenos::GetColorRenderTargetFormatComponentCount(regs.GetColorInfo(target).color_format);
    return Equations(regs.GetBlendControl(target), normalized_color_mask >> (4 * target) & 0xF,
                     components == 4);
  };
  bool has_divided_target = false;
  for (u32 i = 0; i < xenos::kMaxColorRenderTargets; ++i) {
    const reg::RB_COLOR_INFO info = regs.GetColorInfo(i);
    out.controls[i] = regs.GetBlendControl(i);
    out.color_scale[i] = out.alpha_scale[i] = std::ldexp(1.0f, info.color_exp_bias);
    has_divided_target |= IsDividedOnHost(info.color_format);
  }
  // The blending of most draws needs no further look.
  if (options.path != RenderTargetPath::kRtv || !has_divided_target) return out;

  bool constant_alpha_is_free = true;
  for (u32 i = 0; i < xenos::kMaxColorRenderTargets; ++i) {
    const Equations equations = get_equations(i);
    if (equations.color.UsesConstantAlpha() || equations.alpha.UsesConstantAlpha())
      constant_alpha_is_free = false;
  }
  for (u32 i = 0; i < xenos::kMaxColorRenderTargets; ++i) {
    if (!IsDividedOnHost(regs.GetColorInfo(i).color_format)) continue;
    const Equations equations = get_equations(i);
    const Divisors output = equations.ChooseDivisors(constant_alpha_is_free);
    out.color_scale[i] *= std::exp2(-output.color);
    out.alpha_scale[i] *= std::exp2(-output.alpha);
    if (!constant_alpha_is_free) continue;

    // The constant does the division that the shader has left out.
    reg::RB_BLENDCONTROL& control = out.controls[i];
    if (output.color == 0 && equations.color.uses_factors() && control.color_src == kOne) {
      control.color_src = kConstantAlpha;
      out.constant[3] = std::exp2(-kStored);
    }
    // This also replaces the alpha itself as its factor, which is close, and right for 0 and 1.
    if (output.alpha == 0 && equations.alpha.uses_factors() && control.alpha_src != kZero &&
        control.alpha_src != kDstColor && control.alpha_src != kDstAlpha) {
      control.alpha_src = kConstantAlpha;
      out.constant[3] = std::exp2(-kStored);
    }
  }
  return out;
}

}  // namespace qel::graphics::d3d12
