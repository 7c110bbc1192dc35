#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"
#extension GL_EXT_nonuniform_qualifier : require

// Writes one sample of a texture as four bytes.
layout(CBV(0)) uniform Constants { vec3 position; int result; int element; };
layout(UAV(0)) writeonly uniform uimageBuffer results;

#ifdef HEAP
// As a translated shader reads the tables in parameters 1 and 3.
layout(set = 0, binding = 0) uniform texture2DArray textures[];
layout(set = 1, binding = 0) uniform sampler samplers[];
layout(push_constant) uniform Tables { uvec4 base; };
#define SOURCE sampler2DArray(textures[base[1] + element], samplers[base[3] + 1])
#else
layout(SRV(0)) uniform TEXTURE source;
layout(SAMPLER(0)) uniform sampler source_sampler;
#define SOURCE COMBINED(source, source_sampler)
#endif

void main() { imageStore(results, result, uvec4(packUnorm4x8(textureLod(SOURCE, position, 0)))); }
