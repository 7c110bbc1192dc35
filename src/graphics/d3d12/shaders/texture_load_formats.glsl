// The conversions of texture_load.comp. Each format defines:
//   kBlockSizeLog2     log2 of a guest block's size in bytes
//   kRowsPerBlock      host rows for one row of guest blocks: 4 when it is decompressed
//   kHostWords         words that a thread writes to each of those rows
//   HostWord(i, row)   word i of them
// Guest components start with red in the lowest bits, although a format's name lists them from the
// highest.

// The thread's guest blocks, after the byte swap.
uint guest_words[8];

#define FORMAT(block_size_log2, rows_per_block, host_words) \
  const uint kBlockSizeLog2 = block_size_log2;              \
  const uint kRowsPerBlock = rows_per_block;                \
  const uint kHostWords = host_words;

#define COPY(block_size_log2, host_words)  \
  FORMAT(block_size_log2, 1u, host_words) \
  uint HostWord(uint i, uint row) { return guest_words[i]; }

uint Bits(uint word, uint offset, uint count) { return bitfieldExtract(word, int(offset), int(count)); }
uint PackBytes(uvec4 bytes) { return bytes.x | bytes.y << 8 | bytes.z << 16 | bytes.w << 24; }

// Moves a field in both 16-bit texels of a word.
uint MoveField(uint texels, uint from, uint count, uint to) {
  return (texels >> from & ((1u << count) - 1u) * 0x10001u) << to;
}

// Widens a normalised field to 16 bits, rounding to nearest.
uint Widen(uint texel, uint offset, uint count, bool is_signed) {
  if (!is_signed) {
    uint largest = (1u << count) - 1u;
    return (Bits(texel, offset, count) * 0xFFFFu + largest / 2u) / largest;
  }
  int largest = (1 << (count - 1u)) - 1;
  int value = max(bitfieldExtract(int(texel), int(offset), int(count)), -largest);
  return uint(sign(value) * ((abs(value) * 0x7FFF + largest / 2) / largest)) & 0xFFFFu;
}

#define WIDEN(red_bits, blue_bits, is_signed)                                                    \
  FORMAT(2u, 1u, 16u)                                                                            \
  uint HostWord(uint i, uint row) {                                                              \
    uint texel = guest_words[i / 2u];                                                            \
    return i % 2u == 0u                                                                          \
               ? Widen(texel, 0u, red_bits, is_signed) | Widen(texel, red_bits, 11u, is_signed) << 16 \
               : Widen(texel, red_bits + 11u, blue_bits, is_signed) | (is_signed ? 0x7FFF0000u : 0xFFFF0000u); \
  }

// Two texels share Cr (red) and Cb (blue). The arguments are byte positions.
#define YCBCR(y0, cb, cr)                                                                      \
  FORMAT(2u, 1u, 16u)                                                                          \
  uint HostWord(uint i, uint row) {                                                            \
    uint pair = guest_words[i / 2u];                                                           \
    return PackBytes(uvec4(Bits(pair, cr * 8u, 8u), Bits(pair, y0 * 8u + i % 2u * 16u, 8u),    \
                           Bits(pair, cb * 8u, 8u), 0xFFu));                                   \
  }

// The decoders of 4 x 4 blocks take the index of the block's first word, and a texel from 0 to 15.

uvec3 Expand565(uint color) {
  uvec3 rgb = uvec3(Bits(color, 11u, 5u), Bits(color, 5u, 6u), Bits(color, 0u, 5u));
  return rgb << uvec3(3u, 2u, 3u) | rgb >> uvec3(2u, 4u, 2u);
}

uvec4 DecodeColor(uint first_word, uint texel, bool may_be_transparent) {
  uint ends = guest_words[first_word];
  uvec3 a = Expand565(ends), b = Expand565(ends >> 16);
  uint code = Bits(guest_words[first_word + 1u], texel * 2u, 2u);
  if (code < 2u) return uvec4(code == 0u ? a : b, 0xFFu);
  if (may_be_transparent && (ends & 0xFFFFu) <= ends >> 16) {
    return code == 2u ? uvec4((a + b) / 2u, 0xFFu) : uvec4(0u);
  }
  return uvec4((a * (4u - code) + b * (code - 1u)) / 3u, 0xFFu);
}

uint ExplicitAlphaBits(uint first_word, uint texel) {
  return Bits(guest_words[first_word + texel / 8u], texel % 8u * 4u, 4u);
}

uint DecodeInterpolatedAlpha(uint first_word, uint texel) {
  uint low = guest_words[first_word], high = guest_words[first_word + 1u];
  uint a = Bits(low, 0u, 8u), b = Bits(low, 8u, 8u);
  uint code = Bits(texel < 8u ? low >> 16 | high << 16 : high >> 8, texel % 8u * 3u, 3u);
  if (code < 2u) return code == 0u ? a : b;
  if (a > b) return (a * (8u - code) + b * (code - 1u)) / 7u;
  if (code >= 6u) return code == 6u ? 0u : 0xFFu;
  return (a * (6u - code) + b * (code - 1u)) / 5u;
}

// Word i of a row of 8-bit or 16-bit texels, from Texel(block, texel).
#define ROW_OF_BYTES                                                                            \
  uint HostWord(uint i, uint row) {                                                             \
    uint texel = row * 4u;                                                                      \
    return PackBytes(uvec4(Texel(i, texel), Texel(i, texel + 1u), Texel(i, texel + 2u),         \
                           Texel(i, texel + 3u)));                                              \
  }
#define ROW_OF_HALF_WORDS                                            \
  uint HostWord(uint i, uint row) {                                  \
    uint texel = row * 4u + i % 2u * 2u;                             \
    return Texel(i / 2u, texel) | Texel(i / 2u, texel + 1u) << 16;   \
  }

#if defined(LOAD_COPY8)
COPY(0u, 4u)
#elif defined(LOAD_COPY16)
COPY(1u, 8u)
#elif defined(LOAD_COPY32)
COPY(2u, 8u)
#elif defined(LOAD_COPY64)
COPY(3u, 8u)
#elif defined(LOAD_COPY128)
COPY(4u, 8u)

// The host's 16-bit formats have blue in the lowest bits.
#elif defined(LOAD_1555)
FORMAT(1u, 1u, 8u)
uint HostWord(uint i, uint row) {
  uint texels = guest_words[i];
  return texels & 0x83E083E0u | MoveField(texels, 0u, 5u, 10u) | MoveField(texels, 10u, 5u, 0u);
}
#elif defined(LOAD_565)
FORMAT(1u, 1u, 8u)
uint HostWord(uint i, uint row) {
  uint texels = guest_words[i];
  return texels & 0x07E007E0u | MoveField(texels, 0u, 5u, 11u) | MoveField(texels, 11u, 5u, 0u);
}
#elif defined(LOAD_655)
// The 6-bit blue goes into the host's green; the view's swizzle exchanges them back.
FORMAT(1u, 1u, 8u)
uint HostWord(uint i, uint row) {
  uint texels = guest_words[i];
  return MoveField(texels, 0u, 5u, 11u) | MoveField(texels, 5u, 5u, 0u) | MoveField(texels, 10u, 6u, 5u);
}
#elif defined(LOAD_4444)
FORMAT(1u, 1u, 8u)
uint HostWord(uint i, uint row) {
  uint texels = guest_words[i];
  return texels & 0xF0F0F0F0u | MoveField(texels, 0u, 4u, 8u) | MoveField(texels, 8u, 4u, 0u);
}

#elif defined(LOAD_CR_Y1_CB_Y0)
YCBCR(0u, 1u, 3u)
#elif defined(LOAD_Y1_CR_Y0_CB)
YCBCR(1u, 0u, 2u)

#elif defined(LOAD_111110)
WIDEN(10u, 11u, false)
#elif defined(LOAD_111110_SIGNED)
WIDEN(10u, 11u, true)
#elif defined(LOAD_101111)
WIDEN(11u, 10u, false)
#elif defined(LOAD_101111_SIGNED)
WIDEN(11u, 10u, true)

#elif defined(LOAD_DXT1)
FORMAT(3u, 4u, 16u)
uint HostWord(uint i, uint row) { return PackBytes(DecodeColor(i / 4u * 2u, row * 4u + i % 4u, true)); }
#elif defined(LOAD_DXT3)
FORMAT(4u, 4u, 8u)
uint HostWord(uint i, uint row) {
  uint first_word = i / 4u * 4u, texel = row * 4u + i % 4u;
  return PackBytes(uvec4(DecodeColor(first_word + 2u, texel, false).rgb,
                         ExplicitAlphaBits(first_word, texel) * 0x11u));
}
#elif defined(LOAD_DXT5)
FORMAT(4u, 4u, 8u)
uint HostWord(uint i, uint row) {
  uint first_word = i / 4u * 4u, texel = row * 4u + i % 4u;
  return PackBytes(uvec4(DecodeColor(first_word + 2u, texel, false).rgb,
                         DecodeInterpolatedAlpha(first_word, texel)));
}
#elif defined(LOAD_DXN)
FORMAT(4u, 4u, 4u)
uint Texel(uint block, uint texel) {
  return DecodeInterpolatedAlpha(block * 4u, texel) | DecodeInterpolatedAlpha(block * 4u + 2u, texel) << 8;
}
ROW_OF_HALF_WORDS
#elif defined(LOAD_DXT3A)
FORMAT(3u, 4u, 4u)
uint Texel(uint block, uint texel) { return ExplicitAlphaBits(block * 2u, texel) * 0x11u; }
ROW_OF_BYTES
#elif defined(LOAD_DXT3A_AS_1111)
FORMAT(3u, 4u, 8u)
uint Texel(uint block, uint texel) {
  uvec4 rgba = (uvec4(ExplicitAlphaBits(block * 2u, texel)) >> uvec4(0u, 1u, 2u, 3u) & 1u) * 0xFu;
  return rgba.b | rgba.g << 4 | rgba.r << 8 | rgba.a << 12;
}
ROW_OF_HALF_WORDS
#elif defined(LOAD_DXT5A)
FORMAT(3u, 4u, 4u)
uint Texel(uint block, uint texel) { return DecodeInterpolatedAlpha(block * 2u, texel); }
ROW_OF_BYTES
#elif defined(LOAD_CTX1)
// The same arithmetic as texture_conversion::ConvertTexelCTX1ToR8G8.
FORMAT(3u, 4u, 8u)
uint Texel(uint block, uint texel) {
  const float kWeights[4] = {0.0, 1.0, 1.0 / 3.0, 2.0 / 3.0};
  uint ends = guest_words[block * 2u];
  uint code = Bits(guest_words[block * 2u + 1u], texel * 2u, 2u);
  vec2 a = vec2(Bits(ends, 8u, 8u), Bits(ends, 0u, 8u));
  vec2 b = vec2(Bits(ends, 24u, 8u), Bits(ends, 16u, 8u));
  precise vec2 color = b * kWeights[code] + a * kWeights[code ^ 1u];
  return uint(color.r) | uint(color.g) << 8;
}
ROW_OF_HALF_WORDS

// Depth is in the upper 24 bits, above the stencil.
#elif defined(LOAD_DEPTH_UNORM)
FORMAT(2u, 1u, 8u)
uint HostWord(uint i, uint row) {
  // Division is inexact on GPUs. This is within half a step of depth / (2^24 - 1), and exact at 0 and 1.
  uint depth = guest_words[i] >> 8;
  return floatBitsToUint(float(depth + (depth >> 23)) * (1.0 / 16777216.0));
}
#elif defined(LOAD_DEPTH_FLOAT)
FORMAT(2u, 1u, 8u)
uint HostWord(uint i, uint row) {
  uint depth = guest_words[i] >> 8;
  bool is_denormal = depth >> 20 == 0u;
  return is_denormal ? floatBitsToUint(ldexp(float(depth), -34)) : (depth << 3) + (112u << 23);
}
#endif
