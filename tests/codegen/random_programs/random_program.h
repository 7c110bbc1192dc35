#pragma once

#include <qel/types.h>

#include <map>
#include <vector>

namespace qel::codegen {

// A guest program of a few functions, which call each other, branch to pieces of themselves that
// the compiler has moved elsewhere, handle exceptions, and keep to the calling convention. Every
// register that one of them reads has a value that the convention lets it rely on.
struct RandomProgram {
  // What the program works on, at the address in r13. It stays in these bytes and on its stack.
  static constexpr u32 kData = 0x20000;
  static constexpr u32 kDoubles = 0x100;      // Offsets in the data, which begin with words.
  static constexpr u32 kMovedFloats = 0x1C0;  // Among them are signalling NaNs.
  static constexpr u32 kVectors = 0x200;
  static constexpr u32 kDataSize = 0x300;
  static constexpr u32 kPointers = kDataSize;  // To the functions, which nobody changes.

  std::vector<u32> text;
  std::vector<u32> tables;            // Of its switches and exceptions.
  std::map<u32, u32> directory;       // The flags of the exception directory's functions.
  std::vector<u32> functions;         // Where they start. Not all of them are in the directory.
  std::vector<u32> exports;           // Those that are called through pointers.
  std::vector<u32> places_in_middle;  // Instructions of the functions that others jump to.
  std::vector<u32> places_behind_calls;
  u32 entry_point = 0;  // Takes numbers in r3 to r5.
};

RandomProgram MakeRandomProgram(u64 seed);

}  // namespace qel::codegen
