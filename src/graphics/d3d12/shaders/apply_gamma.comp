#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

// Applies the display's gamma ramp to the front buffer. PWL selects the piecewise-linear ramp
// instead of the 256-entry table. LUMA stores the perceptual luma in alpha, for FXAA.

layout(local_size_x = 16, local_size_y = 8) in;

layout(CBV(0)) uniform Constants { uvec2 pl_apply_gamma_size; };
layout(SRV(1)) uniform texture2D pl_apply_gamma_source;
layout(UAV(0)) writeonly uniform image2D pl_apply_gamma_dest;

#ifdef PWL
// 128 segments of eight levels, each with a base and a delta for red, green and blue. Both are
// 10-bit values in the top of 16 bits.
layout(SRV(0)) uniform utextureBuffer pl_apply_gamma_ramp;

vec3 ApplyRamp(vec3 color) {
  uvec3 level = uvec3(color * 1023.0 + 0.5);
  vec3 result;
  for (uint i = 0u; i < 3u; ++i) {
    vec2 segment = vec2(texelFetch(pl_apply_gamma_ramp, int((level[i] >> 3) * 3u + i)).xy);
    result[i] = segment.x + segment.y * float(level[i] & 7u) / 8.0;
  }
  return min(result / (1023.0 * 64.0), 1.0);
}
#else
// An entry has blue in its low bits, which the view calls red.
layout(SRV(0)) uniform textureBuffer pl_apply_gamma_ramp;

vec3 ApplyRamp(vec3 color) {
  ivec3 level = ivec3(color * 255.0 + 0.5);
  return vec3(texelFetch(pl_apply_gamma_ramp, level.r).b, texelFetch(pl_apply_gamma_ramp, level.g).g,
              texelFetch(pl_apply_gamma_ramp, level.b).r);
}
#endif

void main() {
  if (any(greaterThanEqual(gl_GlobalInvocationID.xy, pl_apply_gamma_size))) return;
  ivec2 pixel = ivec2(gl_GlobalInvocationID.xy);
  vec3 color = ApplyRamp(clamp(texelFetch(pl_apply_gamma_source, pixel, 0).rgb, 0.0, 1.0));
#ifdef LUMA
  float alpha = dot(color, vec3(0.299, 0.587, 0.114));
#else
  float alpha = 1.0;
#endif
  imageStore(pl_apply_gamma_dest, pixel, vec4(color, alpha));
}
