// Where a texture's blocks are in guest memory and in resolution-scaled resolve memory, and the
// guest's byte orders. `size_log2` is always the log2 of a block's size in bytes.

#ifndef TILING_GLSL_
#define TILING_GLSL_

// The same as texture_util::GetTiledOffset2D and 3D. Positions, pitch and height count blocks.

uint TiledOffset2D(uvec2 p, uint pitch, uint size_log2) {
  uint macro = ((p.x >> 5) + (p.y >> 5) * ((pitch + 31u) >> 5)) << (size_log2 + 7u);
  uint micro = ((p.x & 7u) + ((p.y & 6u) << 2)) << size_log2;
  uint offset = macro + ((micro & ~15u) << 1) + (micro & 15u) + ((p.y & 8u) << (3u + size_log2)) +
                ((p.y & 1u) << 4);
  return ((offset & ~511u) << 3) + ((offset & 448u) << 2) + (offset & 63u) + ((p.y & 16u) << 7) +
         (((((p.y & 8u) >> 2) + (p.x >> 3)) & 3u) << 6);
}

uint TiledOffset3D(uvec3 p, uint pitch, uint height, uint size_log2) {
  uint macro =
      ((p.z >> 2) * (((height + 31u) >> 5) * 2u) + (p.y >> 4)) * ((pitch + 31u) >> 5) + (p.x >> 5);
  uint micro = (((p.y & 6u) << 2) + (p.x & 7u)) << size_log2;
  uint offset = (macro << (size_log2 + 8u)) + ((micro & ~15u) << 1) + (micro & 15u) +
                ((p.z & 3u) << (size_log2 + 6u)) + ((p.y & 1u) << 4);
  uint bank = ((p.y >> 3) + (p.z >> 2)) & 1u;
  return ((offset & ~511u) << 3) + ((offset & 448u) << 2) + (offset & 63u) + (bank << 11) +
         ((((bank << 1) + (p.x >> 3)) & 3u) << 6);
}

// Tiling keeps short runs of a row contiguous: 8 bytes for 8-bit blocks, otherwise 16 bytes.
uint RunBytesLog2(uint size_log2) { return min(size_log2 + 3u, 4u); }

// In scaled memory each guest run becomes scale.x * scale.y runs of host pixels: scale.y rows of
// scale.x runs each. So an aligned run of host pixels is contiguous, exactly as in guest memory, and
// a shader can load or store it as one vector.
//
// Returns the scaled byte offset of host pixel `sub_pixel` (below `scale`) of the guest pixel at
// byte `guest_offset`. Both offsets are relative to the same run-aligned address. For the host
// pixel `p`, that is ScaledOffset(TiledOffset2D(p / scale, ...), p % scale, ...).
uint ScaledOffset(uint guest_offset, uvec2 sub_pixel, uvec2 scale, uint size_log2) {
  uint run_bytes = 1u << RunBytesLog2(size_log2);
  uint in_run = guest_offset & (run_bytes - 1u);
  return (guest_offset - in_run) * scale.x * scale.y + sub_pixel.y * scale.x * run_bytes +
         in_run * scale.x + (sub_pixel.x << size_log2);
}

// The values of xenos::Endian128.
const uint kEndianNone = 0u;
const uint kEndian8In16 = 1u;
const uint kEndian8In32 = 2u;
const uint kEndian16In32 = 3u;
const uint kEndian8In64 = 4u;
const uint kEndian8In128 = 5u;

// Modes above kEndian16In32 change nothing.
uvec4 EndianSwap32(uvec4 words, uint endian) {
  if (endian == kEndian8In16 || endian == kEndian8In32) {
    words = ((words & 0x00FF00FFu) << 8) | ((words >> 8) & 0x00FF00FFu);
  }
  if (endian == kEndian8In32 || endian == kEndian16In32) words = (words << 16) | (words >> 16);
  return words;
}

uvec4 EndianSwap64(uvec4 words, uint endian) {
  return endian == kEndian8In64 ? EndianSwap32(words.yxwz, kEndian8In32)
                                : EndianSwap32(words, endian);
}

uvec4 EndianSwap128(uvec4 words, uint endian) {
  return endian == kEndian8In128 ? EndianSwap32(words.wzyx, kEndian8In32)
                                 : EndianSwap64(words, endian);
}

#endif  // TILING_GLSL_
