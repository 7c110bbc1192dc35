#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"

// Fast approximate anti-aliasing. A pixel on an edge is blended with its neighbor across the edge,
// the more the closer it is to a step of the edge's staircase. EXTREME finds fainter edges and
// follows them further and in smaller strides.

layout(local_size_x = 16, local_size_y = 8) in;

layout(CBV(0)) uniform PlApplyGammaRampConstants {
  uvec2 pl_fxaa_size;
  vec2 pl_fxaa_size_inv;
};
layout(SRV(0)) uniform texture2D pl_fxaa_source;  // with the luma in alpha
layout(SAMPLER(0)) uniform sampler pl_sampler_linear_clamp;
layout(UAV(0)) writeonly uniform image2D pl_fxaa_dest;

#ifdef EXTREME
const float kRelativeContrast = 1.0 / 16.0;
const float kMinimumContrast = 1.0 / 32.0;
const float kStrides[] = {1.0, 1.0, 1.0, 1.0, 1.0, 1.0, 2.0, 2.0, 2.0, 4.0, 4.0, 8.0};
#else
const float kRelativeContrast = 1.0 / 8.0;
const float kMinimumContrast = 1.0 / 16.0;
const float kStrides[] = {1.0, 1.0, 2.0, 4.0, 8.0};
#endif
// The strongest blend for a detail of a single pixel.
const float kDetailBlend = 0.5;

// Positions are in pixels.
vec4 Sample(vec2 position) {
  return textureLod(sampler2D(pl_fxaa_source, pl_sampler_linear_clamp), position * pl_fxaa_size_inv, 0.0);
}
float Luma(vec2 position) { return Sample(position).a; }

// Walks along the border between two rows of pixels until their average luma changes. Returns the
// distance and that change.
vec2 FindEdgeEnd(vec2 start, vec2 direction, float edge_luma, float threshold) {
  vec2 end = vec2(0.0);
  for (int i = 0; i < kStrides.length() && abs(end.y) < threshold; ++i) {
    end.x += kStrides[i];
    end.y = Luma(start + direction * end.x) - edge_luma;
  }
  return end;
}

// Returns how far from its center the pixel must be sampled.
vec2 FindOffset(vec2 center) {
  const vec2 kX = vec2(1.0, 0.0), kY = vec2(0.0, 1.0);
  float luma = Luma(center);
  vec4 sides = vec4(Luma(center - kX), Luma(center + kX), Luma(center - kY), Luma(center + kY));
  float brightest = max(luma, max(max(sides.x, sides.y), max(sides.z, sides.w)));
  float contrast = brightest - min(luma, min(min(sides.x, sides.y), min(sides.z, sides.w)));
  if (contrast < max(kMinimumContrast, brightest * kRelativeContrast)) return vec2(0.0);

  // Top left, top right, bottom left, bottom right.
  vec4 corners = vec4(Luma(center - kX - kY), Luma(center + kX - kY), Luma(center - kX + kY),
                      Luma(center + kX + kY));
  // The second derivatives of the three columns and of the three rows give the edge's direction.
  vec3 columns = vec3(corners.x + corners.z, sides.z + sides.w, corners.y + corners.w) -
                 2.0 * vec3(sides.x, luma, sides.y);
  vec3 rows = vec3(corners.x + corners.y, sides.x + sides.y, corners.z + corners.w) -
              2.0 * vec3(sides.z, luma, sides.w);
  const vec3 kWeights = vec3(1.0, 2.0, 1.0);
  bool horizontal = dot(abs(columns), kWeights) >= dot(abs(rows), kWeights);

  vec2 steps = (horizontal ? sides.zw : sides.xy) - luma;
  bool edge_is_before = abs(steps.x) >= abs(steps.y);
  float luma_step = edge_is_before ? steps.x : steps.y;
  vec2 along = horizontal ? kX : kY;
  vec2 across = edge_is_before ? -along.yx : along.yx;

  vec2 border = center + 0.5 * across;
  float edge_luma = luma + 0.5 * luma_step;
  vec2 backward = FindEdgeEnd(border, -along, edge_luma, 0.25 * abs(luma_step));
  vec2 forward = FindEdgeEnd(border, along, edge_luma, 0.25 * abs(luma_step));
  vec2 nearer = backward.x < forward.x ? backward : forward;
  // The true edge passes through this row only if, at that end, the other side's luma takes over.
  float edge_blend = nearer.y * luma_step > 0.0 ? 0.5 - nearer.x / (backward.x + forward.x) : 0.0;

  float surroundings = (2.0 * dot(sides, vec4(1.0)) + dot(corners, vec4(1.0))) / 12.0;
  float isolation = smoothstep(0.0, 1.0, abs(surroundings - luma) / contrast);
  return across * max(edge_blend, isolation * isolation * kDetailBlend);
}

void main() {
  if (any(greaterThanEqual(gl_GlobalInvocationID.xy, pl_fxaa_size))) return;
  ivec2 pixel = ivec2(gl_GlobalInvocationID.xy);
  vec2 center = vec2(pixel) + 0.5;
  vec2 offset = FindOffset(center);
  vec4 color = offset == vec2(0.0) ? texelFetch(pl_fxaa_source, pixel, 0) : Sample(center + offset);
  imageStore(pl_fxaa_dest, pixel, vec4(color.rgb, 1.0));
}
