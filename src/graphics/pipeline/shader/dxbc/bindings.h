#pragma once

#include <qel/graphics/xenos.h>
#include <qel/types.h>

#include "graphics/pipeline/shader/ucode.h"

// Where translated shaders expect their resources: the contract between the translator and the
// root signatures of the command processor.
namespace qel::graphics {

// Constant buffer registers (b#), all in space 0.
enum class CbufferRegister : u32 {
  kSystemConstants,
  kFloatConstants,     // only the constants that the shader uses, in ascending order
  kBoolLoopConstants,  // 8 dwords of bool constants, then 32 loop constants
  kFetchConstants,
  kDescriptorIndices,  // bindless mode only
  kCount,
};

// Register spaces of SRVs. Each bindless space holds one unbounded range that starts at t0.
enum class SrvSpace : u32 {
  kMain,
  kBindlessTextures2D,
  kBindlessTextures3D,
  kBindlessTexturesCube,
};

// SRV registers (t#) of the main space. In bindful mode, texture binding i is at
// kBindfulTexturesStart + i and sampler binding i at s(i).
enum class SrvMainRegister : u32 {
  kSharedMemory,
  kBindfulTexturesStart,
};

// UAV registers (u#), in space 0.
enum class UavRegister : u32 {
  kSharedMemory,
  kEdram,
};

inline constexpr u32 kMaxTextureBindings = 255;
inline constexpr u32 kMaxSamplerBindings = 127;

// The size of the descriptor index buffer in 16-byte rows, for the total of texture and sampler
// bindings. Indices start at 1, so the buffer has one entry more than there are bindings.
constexpr u32 GetDescriptorIndexRowCount(u32 binding_count) { return (binding_count + 1 + 3) / 4; }

// One view of a guest texture that a shader samples.
struct ShaderTextureBinding {
  u32 bindless_descriptor_index;  // the entry of the descriptor index buffer; 0 in bindful mode
  u32 fetch_constant;
  ucode::FetchDimension dimension;  // never 1D, which is sampled as 2D
  bool is_signed;

  bool operator==(const ShaderTextureBinding&) const = default;
};

// One sampler state that a shader uses. The filters may defer to the fetch constant.
struct ShaderSamplerBinding {
  u32 bindless_descriptor_index;
  u32 fetch_constant;
  xenos::TextureFilter mag_filter;
  xenos::TextureFilter min_filter;
  xenos::TextureFilter mip_filter;
  xenos::AnisoFilter aniso_filter;

  bool operator==(const ShaderSamplerBinding&) const = default;
};

}  // namespace qel::graphics
