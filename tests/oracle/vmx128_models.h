#pragma once

#include <span>

#include "oracle/guest_state.h"

// The vector instructions that only this console has, told plainly in the guest's byte order, since
// no emulator can be asked about them.
namespace qel::oracle {

// The part of an unaligned vector that lies in the block of its first or of its last byte. The
// block is the 16 aligned bytes around the address, `offset` the address's place in it.
GuestVector LoadLeft(std::span<const u8, 16> block, int offset);
GuestVector LoadRight(std::span<const u8, 16> block, int offset);
void StoreLeft(const GuestVector& source, std::span<u8, 16> block, int offset);
void StoreRight(const GuestVector& source, std::span<u8, 16> block, int offset);

GuestVector PermuteWords(const GuestVector& source, int control);
GuestVector RotateAndInsertWords(const GuestVector& dest, const GuestVector& source, int mask,
                                 int rotation);

// The sum of the products of the first `count` words, in every word.
GuestVector DotProduct(const GuestVector& a, const GuestVector& b, int count);

// Known to emulators, but not exactly enough far from 1. Denormal results are zeros.
GuestVector PowersOfTwo(const GuestVector& exponents);

// Formats of vertex data, numbered as the instructions number them.
enum class PackedFormat {
  kColor = 0,     // Four bytes
  kShort2 = 1,    // Two halfwords
  kPacked32 = 2,  // Three fields of 10 bits and one of 2
  kHalf2 = 3,     // Two halves
  kShort4 = 4,
  kHalf4 = 5,
  kPacked64 = 6,  // Three fields of 20 bits and one of 4
};

// Packs the four words of `source` to the right of `dest`, `position` words away from its end.
// `mode` may clear the word before a color.
GuestVector Pack(const GuestVector& dest, const GuestVector& source, PackedFormat format, int mode,
                 int position);
GuestVector Unpack(const GuestVector& source, PackedFormat format);

}  // namespace qel::oracle
