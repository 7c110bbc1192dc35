#version 460
#extension GL_GOOGLE_include_directive : require

// Copies one sample of each pixel without converting it. A thread moves two runs of 16 bytes.
// BPP is 32 or 64; MSAA_4X is 1 where a pixel has two sample columns.

#include "resolve_copy.glsl"

const uint kSizeLog2 = BPP == 64 ? 3u : 2u;
const uint kRunPixels = 16u >> kSizeLog2;

uvec4 LoadRun(ResolveArea area, uvec2 pixel) {
  uvec2 first_sample = FirstSample();
  uint word = AreaWord(area, (pixel << SampleShift(area.msaa)) + uvec2(0u, first_sample.y));
#if !MSAA_4X
  return texelFetch(pl_resolve_edram, int(word / 4u));
#elif BPP == 32
  uvec4 left = texelFetch(pl_resolve_edram, int(word / 4u));
  uvec4 right = texelFetch(pl_resolve_edram, int(word / 4u) + 1);
  return first_sample.x == 0u ? uvec4(left.xz, right.xz) : uvec4(left.yw, right.yw);
#else
  int element = int(word / 2u + first_sample.x);
  return uvec4(texelFetch(pl_resolve_edram, element).xy,
               texelFetch(pl_resolve_edram, element + 2).xy);
#endif
}

// Repeats the first drawn pixel of a row to its left. At most three columns are undrawn.
void FillUndrawnColumns(uint count, inout uvec4 first, inout uvec4 second) {
#if BPP == 32
  first = mix(first, uvec4(first[count]), lessThan(uvec4(0u, 1u, 2u, 3u), uvec4(count)));
#else
  if (count >= 3u) second.xy = second.zw;
  if (count >= 2u) first.zw = second.xy;
  if (count >= 1u) first.xy = first.zw;
#endif
}

uvec4 SwapFields(uvec4 words, uint low_mask, uint distance) {
  uvec4 difference = (words ^ (words >> distance)) & low_mask;
  return words ^ difference ^ (difference << distance);
}

uvec4 SwapRedAndBlue(uvec4 words, uint format) {
  switch (format) {
    case kTarget8888:
    case kTarget8888Gamma:
      return SwapFields(words, 0xFFu, 16u);
    case kTarget2101010:
    case kTarget2101010Float:
    case kTarget2101010As10101010:
    case kTarget2101010FloatAs16161616:
      return SwapFields(words, 0x3FFu, 20u);
    case kTarget16161616Float:
      return (words & 0xFFFF0000u) | (words.yxwz & 0xFFFFu);
    default:
      return words;
  }
}

void Store(ResolveArea area, uvec2 pixel, uvec4 words) {
  if (SwapsRedAndBlue()) words = SwapRedAndBlue(words, area.format);
  words = BPP == 64 ? EndianSwap64(words, DestEndian()) : EndianSwap32(words, DestEndian());
  StoreTexels(area, pixel, kSizeLog2, 4u, words);
}

void main() {
  ResolveArea area = GetResolveArea(pl_resolve_edram_info, pl_resolve_coordinate_info);
  uvec2 pixel = gl_GlobalInvocationID.xy * uvec2(2u * kRunPixels, 1u);
  if (pixel.x >= area.width) return;

  const uvec2 kNextRun = uvec2(kRunPixels, 0u);
  uvec2 source = uvec2(pixel.x, max(pixel.y, area.undrawn.y));
  uvec4 first = LoadRun(area, source);
  uvec4 second = LoadRun(area, source + kNextRun);
  if (pixel.x < area.undrawn.x) FillUndrawnColumns(area.undrawn.x, first, second);
  Store(area, pixel, first);
  Store(area, pixel + kNextRun, second);
}
