#pragma once

#include <qel/types.h>

#include <cstddef>
#include <span>
#include <vector>

#include "codegen/decoded_instruction.h"

namespace qel::codegen {

class BinaryView;

struct DecodedSection {
  u32 base = 0;
  std::span<const u8> bytes;  // As they lie in the image; the view owns them.
  std::vector<DecodedInstruction>
      instructions;  // One per word; none when the section is not executable.
};

// A run of words that decode as code.
struct CodeRegion {
  u32 start = 0;
  u32 end = 0;  // Exclusive.
};

// Every instruction of a module, decoded once. The view it is made of must outlive it, though it
// may be moved. Nothing changes after the image is made, so pointers to its instructions last as
// long as it does.
class DecodedImage {
 public:
  explicit DecodedImage(const BinaryView& view);

  // The instruction whose word contains the address, or null.
  const DecodedInstruction* findInstruction(u32 address) const;
  // `count` bytes at the address, or null unless one section holds them all.
  const u8* readBytes(u32 address, std::size_t count) const;

  u64 instructionCount() const;
  const std::vector<CodeRegion>& regions() const { return regions_; }

 private:
  const DecodedSection* findSection(u32 address) const;

  std::vector<DecodedSection> sections_;  // By address.
  std::vector<CodeRegion> regions_;
};

}  // namespace qel::codegen
