// Direct3D registers of space 0 for built-in shaders. The numbers match PushedBinding() in dxbc/spirv_translator.h.
//
//   layout(CBV(0)) uniform Constants { ... };           root constants or a root CBV, std140
//   layout(SRV(0)) uniform texture2DArray source;       a buffer is a utextureBuffer (raw: one uint per texel)
//   layout(UAV(0)) writeonly uniform uimageBuffer dest; needs a format such as r32ui only if it is read
//   layout(SAMPLER(0)) uniform sampler linear_clamp;
//
// Each register must be a root parameter, a static sampler, or a range of one descriptor.

#extension GL_EXT_samplerless_texture_functions : require

#define CBV(n) set = 2, binding = STAGE * 64 + (n)
#define SRV(n) set = 2, binding = STAGE * 64 + 16 + (n)
#define UAV(n) set = 2, binding = STAGE * 64 + 32 + (n)
#define SAMPLER(n) set = 2, binding = STAGE * 64 + 48 + (n)

// GLSL cannot state these in a hull shader, so each one declares them for the layer to read.
#define PARTITIONING_INTEGER 1u
#define PARTITIONING_FRACTIONAL_EVEN 4u
#define HULL_SHADER(partitioning, input_control_points)            \
  layout(constant_id = 0) const uint kPartitioning = partitioning; \
  layout(constant_id = 1) const uint kInputControlPoints = input_control_points;
