#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

#ifdef DITHER
#include "dither.glsl"
#endif

layout(CBV(0)) uniform push_consts_pl {
  ivec2 pl_bilinear_output_offset;
  vec2 pl_bilinear_output_size_inv;
};
layout(SRV(0)) uniform texture2D pl_bilinear_source;
layout(SAMPLER(0)) uniform sampler pl_bilinear_sampler;

layout(location = 0) out vec4 out_color;

void main() {
  ivec2 pixel = ivec2(gl_FragCoord.xy) - pl_bilinear_output_offset;
  vec2 coordinate = (vec2(pixel) + 0.5) * pl_bilinear_output_size_inv;
  vec3 color = textureLod(sampler2D(pl_bilinear_source, pl_bilinear_sampler), coordinate, 0.0).rgb;
#ifdef DITHER
  color = clamp(color + DitherOffset(pixel), 0.0, 1.0);
#endif
  out_color = vec4(color, 1.0);
}
