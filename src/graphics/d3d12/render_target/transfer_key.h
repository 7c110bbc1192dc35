#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include <bit>

// What identifies the pipeline of an ownership transfer, and the interface of its pixel shader.
namespace qel::graphics::d3d12 {

enum class TransferOutput : u32 {
  kColor,
  kDepth,
  // Where a pixel shader cannot write the stencil, eight draws set one bit each.
  kStencilBit,
};

enum class TransferMode : u32 {
  kColorToDepth,
  kColorToColor,
  kDepthToDepth,
  kDepthToColor,
  kColorToStencilBit,
  kDepthToStencilBit,
  // These restore the precise host depth wherever the guest's bits still agree with it.
  kColorAndHostDepthToDepth,
  kDepthAndHostDepthToDepth,
};

// What a transfer shader can read, in the order of the root parameters.
enum class TransferBinding : u32 {
  kStencilMask,       // b0
  kColor,             // t0
  kDepth,             // t1
  kStencil,           // t2
  kAddress,           // b1
  kHostDepth,         // t3
  kHostDepthAddress,  // b2
  kCount,
};

constexpr bool IsRootConstant(TransferBinding binding) {
  using enum TransferBinding;
  return binding == kStencilMask || binding == kAddress || binding == kHostDepthAddress;
}

constexpr u32 GetShaderRegister(TransferBinding binding) {
  constexpr u32 kRegisters[] = {0, 0, 1, 2, 1, 3, 2};
  return kRegisters[static_cast<u32>(binding)];
}

// The bindings of one root signature.
struct TransferBindings {
  u32 mask = 0;

  constexpr void Add(TransferBinding binding) { mask |= 1u << static_cast<u32>(binding); }
  constexpr bool Has(TransferBinding binding) const {
    return mask >> static_cast<u32>(binding) & 1;
  }
  constexpr u32 RootParameter(TransferBinding binding) const {
    return std::popcount(mask & ((1u << static_cast<u32>(binding)) - 1));
  }
};

struct TransferModeInfo {
  bool source_is_depth;
  TransferOutput output;
  bool has_host_depth = false;

  constexpr TransferBindings bindings(bool native_stencil_output) const {
    TransferBindings result;
    result.Add(TransferBinding::kAddress);
    if (output == TransferOutput::kStencilBit) result.Add(TransferBinding::kStencilMask);
    if (!source_is_depth) {
      result.Add(TransferBinding::kColor);
    } else {
      if (output != TransferOutput::kStencilBit) result.Add(TransferBinding::kDepth);
      if (output != TransferOutput::kDepth || native_stencil_output) {
        result.Add(TransferBinding::kStencil);
      }
    }
    if (has_host_depth) {
      result.Add(TransferBinding::kHostDepth);
      result.Add(TransferBinding::kHostDepthAddress);
    }
    return result;
  }
};

// By TransferMode.
inline constexpr TransferModeInfo kTransferModes[] = {
    {false, TransferOutput::kDepth},       {false, TransferOutput::kColor},
    {true, TransferOutput::kDepth},        {true, TransferOutput::kColor},
    {false, TransferOutput::kStencilBit},  {true, TransferOutput::kStencilBit},
    {false, TransferOutput::kDepth, true}, {true, TransferOutput::kDepth, true},
};

struct TransferPipelineKey {
  xenos::MsaaSamples dest_msaa_samples : 2 = {};
  u32 dest_resource_format : 4 = 0;
  xenos::MsaaSamples source_msaa_samples : 2 = {};
  xenos::MsaaSamples host_depth_source_msaa_samples : 2 = {};
  u32 source_resource_format : 4 = 0;
  // The host depth is the destination's own, read from a copy in the EDRAM buffer.
  u32 host_depth_source_is_copy : 1 = 0;
  TransferMode mode : 3 = {};
  u32 padding : 14 = 0;

  u32 bits() const { return std::bit_cast<u32>(*this); }
  const TransferModeInfo& mode_info() const { return kTransferModes[static_cast<u32>(mode)]; }
};
static_assert(sizeof(TransferPipelineKey) == sizeof(u32));

// The address constants. Pitches are in tiles, doubled at 64 bpp.
struct TransferAddress {
  u32 dest_pitch : 10;
  u32 source_pitch : 10;
  i32 dest_base_minus_source_base : 12;
};

}  // namespace qel::graphics::d3d12
