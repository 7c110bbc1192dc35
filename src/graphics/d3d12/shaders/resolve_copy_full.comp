#version 460
#extension GL_GOOGLE_include_directive : require

// Converts color samples to a texture format of BPP bits a texel, averaging and scaling them on the
// way.

#include "resolve_copy.glsl"

const uint kSizeLog2 = BPP == 8 ? 0u : BPP == 16 ? 1u : BPP == 32 ? 2u : BPP == 64 ? 3u : 4u;
const uint kThreadPixels = BPP == 8 ? 8u : BPP == 128 ? 2u : 4u;

// The values of xenos::TextureFormat.
const uint k1555 = 3u;
const uint k565 = 4u;
const uint k655 = 5u;
const uint k8888 = 6u;
const uint k2101010 = 7u;
const uint k88 = 10u;
const uint k8888A = 14u;
const uint k4444 = 15u;
const uint k101111 = 16u;
const uint k111110 = 17u;
const uint k16 = 24u;
const uint k1616 = 25u;
const uint k16161616 = 26u;
const uint k1616Float = 31u;
const uint k16161616Float = 32u;
const uint k8888As16161616 = 50u;
const uint k2101010As16161616 = 54u;
const uint k101111As16161616 = 55u;
const uint k111110As16161616 = 56u;

uvec4 Unpack2101010(uint word) {
  return (uvec4(word) >> uvec4(0u, 10u, 20u, 30u)) & 0x3FFu;
}

vec3 Decode7e3(uvec3 fields) {
  vec3 normal = uintBitsToFloat((fields << 16) + 0x3E000000u);
  return mix(normal, vec3(fields) / 512.0, lessThan(fields, uvec3(0x80u)));
}

vec2 UnpackFixed16(uint word) {
  vec2 value = vec2(bitfieldExtract(int(word), 0, 16), int(word) >> 16);
  return max(value * (32.0 / 32767.0), -1.0);
}

vec4 LoadSample(ResolveArea area, uint word) {
  uint first = texelFetch(pl_resolve_edram, int(word)).x;
  uint second = area.is_64bpp != 0u ? texelFetch(pl_resolve_edram, int(word) + 1).x : 0u;
  switch (area.format) {
    case kTarget8888:
    case kTarget8888Gamma:
      return unpackUnorm4x8(first);
    case kTarget2101010:
    case kTarget2101010As10101010:
      return vec4(Unpack2101010(first)) / vec4(1023.0, 1023.0, 1023.0, 3.0);
    case kTarget2101010Float:
    case kTarget2101010FloatAs16161616:
      return vec4(Decode7e3(Unpack2101010(first).rgb), float(first >> 30) / 3.0);
    case kTarget1616:
    case kTarget16161616:
      return vec4(UnpackFixed16(first), UnpackFixed16(second));
    case kTarget1616Float:
    case kTarget16161616Float:
      return vec4(unpackHalf2x16(first), unpackHalf2x16(second));
    default:
      return vec4(uintBitsToFloat(uvec2(first, second)), 0.0, 0.0);
  }
}

vec4 LoadPixel(ResolveArea area, uvec2 pixel) {
  // All samples of a pixel are in one tile.
  uint word = AreaWord(area, (max(pixel, area.undrawn) << SampleShift(area.msaa)) + FirstSample());
  uint next_row = kEdramTileSize.x * area.scale.x;
  uint next_column = 1u << area.is_64bpp;

  uint select = SampleSelect();
  uint count_log2 = select >= kSamples0123 ? 2u : select >= kSamples01 ? 1u : 0u;
  vec4 color = LoadSample(area, word);
  for (uint i = 1u; i < 1u << count_log2; ++i) {
    color += LoadSample(area, word + (i & 1u) * next_row + (i >> 1) * next_column);
  }

  // Multiplying by 1 could still flush the denormals of a 32-bit float.
  int exponent = DestExponentBias() - int(count_log2);
  if (exponent != 0) color *= intBitsToFloat((127 + exponent) << 23);
  return SwapsRedAndBlue() ? color.bgra : color;
}

// Packs unsigned normalized components of the given widths, the first lowest. NaN becomes 0.
uint PackUnorm(vec4 color, uvec4 bits) {
  color = mix(vec4(0.0), min(color, 1.0), greaterThan(color, vec4(0.0)));
  uvec4 fields = uvec4(color * vec4((uvec4(1u) << bits) - 1u) + 0.5);
  return fields.r | (fields.g | (fields.b | fields.a << bits.b) << bits.g) << bits.r;
}

// Returns the words of one texel.
uvec4 PackTexel(vec4 color) {
#if BPP == 8
  return uvec4(PackUnorm(color, uvec4(8u, 0u, 0u, 0u)));
#elif BPP == 16
  switch (DestFormat()) {
    case k1555:
      return uvec4(PackUnorm(color, uvec4(5u, 5u, 5u, 1u)));
    case k565:
      return uvec4(PackUnorm(color, uvec4(5u, 6u, 5u, 0u)));
    case k655:
      return uvec4(PackUnorm(color, uvec4(5u, 5u, 6u, 0u)));
    case k88:
      return uvec4(PackUnorm(color, uvec4(8u, 8u, 0u, 0u)));
    case k4444:
      return uvec4(PackUnorm(color, uvec4(4u)));
    case k16:
      return uvec4(PackUnorm(color, uvec4(16u, 0u, 0u, 0u)));
    default:
      return uvec4(packHalf2x16(vec2(color.r, 0.0)));
  }
#elif BPP == 32
  switch (DestFormat()) {
    case k8888:
    case k8888A:
    case k8888As16161616:
      return uvec4(PackUnorm(color, uvec4(8u)));
    case k2101010:
    case k2101010As16161616:
      return uvec4(PackUnorm(color, uvec4(10u, 10u, 10u, 2u)));
    case k101111:
    case k101111As16161616:
      return uvec4(PackUnorm(color, uvec4(11u, 11u, 10u, 0u)));
    case k111110:
    case k111110As16161616:
      return uvec4(PackUnorm(color, uvec4(10u, 11u, 11u, 0u)));
    case k1616:
      return uvec4(PackUnorm(color, uvec4(16u, 16u, 0u, 0u)));
    case k1616Float:
      return uvec4(packHalf2x16(color.rg));
    default:
      return floatBitsToUint(color);
  }
#elif BPP == 64
  const uvec4 kPair = uvec4(16u, 16u, 0u, 0u);
  switch (DestFormat()) {
    case k16161616:
      return uvec4(PackUnorm(color, kPair), PackUnorm(color.barg, kPair), 0u, 0u);
    case k16161616Float:
      return uvec4(packHalf2x16(color.rg), packHalf2x16(color.ba), 0u, 0u);
    default:
      return floatBitsToUint(color);
  }
#else
  return floatBitsToUint(color);
#endif
}

uvec4 SwapBytes(uvec4 words) {
  uint endian = DestEndian();
  switch (BPP) {
    case 8:
      return words;
    case 16:
      return endian == kEndian8In16 ? EndianSwap32(words, endian) : words;
    case 32:
      return EndianSwap32(words, endian);
    case 64:
      return EndianSwap64(words, endian);
    default:
      return EndianSwap128(words, endian);
  }
}

void main() {
  ResolveArea area = GetResolveArea(pl_resolve_edram_info, pl_resolve_coordinate_info);
  uvec2 first = gl_GlobalInvocationID.xy * uvec2(kThreadPixels, 1u);
  if (first.x >= area.width) return;

  // One store holds 8 bytes of 8-bit and 16-bit texels, and 16 bytes of wider ones.
  const uint kStoreBytesLog2 = BPP <= 16 ? 3u : 4u;
  const uint kStorePixels = 1u << (kStoreBytesLog2 - kSizeLog2);
  for (uint x = 0u; x < kThreadPixels; x += kStorePixels) {
    uvec4 words = uvec4(0u);
    for (uint i = 0u; i < kStorePixels; ++i) {
      uvec4 texel = PackTexel(LoadPixel(area, first + uvec2(x + i, 0u)));
#if BPP <= 32
      words[i * BPP / 32u] |= texel.x << (i * BPP % 32u);
#elif BPP == 64
      words = uvec4(words.zw, texel.xy);
#else
      words = texel;
#endif
    }
    StoreTexels(area, first + uvec2(x, 0u), kSizeLog2, kStoreBytesLog2, SwapBytes(words));
  }
}
