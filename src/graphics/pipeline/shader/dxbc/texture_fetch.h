#pragma once

#include "graphics/pipeline/shader/dxbc/translation_context.h"

// The steps of a texture instruction that reads a texture or its fetch constant. The size, the
// signedness and whether a 3D texture is really a stack of 2D layers are only known at run time.
namespace qel::graphics::dxbc {

// A bit field of the texture fetch constant (xenos::pl_gpu_texture_fetch_t).
struct FetchField {
  u32 dword;
  u32 offset;
  u32 width;
};

struct TextureFetch {
  TranslationContext& c;
  const ParsedTextureFetchInstruction& instruction;
  const ParsedTextureFetchInstruction::Attributes& attributes;
  u32 fetch_constant;
  ucode::FetchDimension dimension;
  // `result_temp`, masked to the components that are produced and read.
  Temp result;
  // xyz: the size in texels. w, for the 3D dimension: true for a 3D texture, false for a stack.
  Temp size;
  // xyz: what the host samples at. z is the layer for everything but 3D textures and cubes.
  Temp coordinates;

  bool is_3d_or_stacked() const { return dimension == ucode::FetchDimension::k3D; }
  TempComponent is_3d() const { return size.w(); }
  // Otherwise the LOD is explicit.
  bool uses_computed_lod() const {
    return attributes.use_computed_lod &&
           (c.is_pixel_shader() || attributes.use_register_gradients);
  }

  void LoadUnsigned(const Dest& dest, FetchField field) const {
    c.a.OpUBFE(dest, Src::LU(field.width), Src::LU(field.offset),
               c.resources.TextureFetchDword(fetch_constant, field.dword));
  }
  void LoadSigned(const Dest& dest, FetchField field) const {
    c.a.OpIBFE(dest, Src::LU(field.width), Src::LU(field.offset),
               c.resources.TextureFetchDword(fetch_constant, field.dword));
  }
};

// texture_coordinates.cpp
void EmitTextureWeights(const TextureFetch& f);
// Fills `size` and `coordinates`.
void EmitTextureCoordinates(const TextureFetch& f);

// texture_sampling.cpp
void EmitTextureSample(const TextureFetch& f);
void EmitComputedLod(const TextureFetch& f);

}  // namespace qel::graphics::dxbc
