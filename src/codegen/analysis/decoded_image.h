#pragma once

#include <qel/types.h>

#include <cstddef>
#include <vector>

#include "codegen/analysis/binary_view.h"
#include "codegen/instructions/decoded_instruction.h"

namespace qel::codegen {

// A run of words that decode as code.
struct CodeRegion {
  u32 start = 0;
  u32 end = 0;  // Exclusive.
};

// Every instruction of a module's executable sections, decoded once. The view must stay where it is
// while the image lives. Nothing changes after the image is made, so pointers to its instructions
// last as long as it does.
class DecodedImage {
 public:
  explicit DecodedImage(const BinaryView& view);

  const BinaryView& view() const { return view_; }
  // The instruction whose word contains the address, or null.
  const DecodedInstruction* findInstruction(u32 address) const;
  // `count` bytes at the address, or null unless one section holds them all.
  const u8* readBytes(u32 address, std::size_t count) const {
    return view_.readBytes(address, count);
  }

  u64 instructionCount() const;
  const std::vector<CodeRegion>& regions() const { return regions_; }

 private:
  struct DecodedSection {
    u32 base = 0;
    std::vector<DecodedInstruction> instructions;  // One per word.
  };

  void addCodeRegions(const DecodedSection& section, u32 section_end);

  const BinaryView& view_;
  std::vector<DecodedSection> sections_;  // In the view's order.
  std::vector<CodeRegion> regions_;       // In order of address.
};

}  // namespace qel::codegen
