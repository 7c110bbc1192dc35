#include "codegen/analysis/decoded_image.h"

#include <qel/memory/byte_order.h>

#include <algorithm>

namespace qel::codegen {
namespace {

bool IsCode(const DecodedInstruction& insn) {
  return insn.word != 0 && insn.word != 0xFFFFFFFF && insn.id != InstructionId::kNone;
}

}  // namespace

DecodedImage::DecodedImage(const BinaryView& view) : view_(view) {
  for (const Section& section : view.sections) {
    if (!section.executable) continue;
    DecodedSection& decoded = sections_.emplace_back(section.address);
    decoded.instructions.reserve(section.size() / 4);
    for (u32 offset = 0; section.size() - offset >= 4; offset += 4) {
      const u32 word = memory::load_and_swap<u32>(section.data.data() + offset);
      decoded.instructions.push_back(DecodeInstruction(section.address + offset, word));
    }
    addCodeRegions(decoded, section.address + section.size());
  }
  std::ranges::sort(regions_, {}, &CodeRegion::start);
}

// Two words in a row that are no code end a region; a single one may be data that an instruction
// refers to.
void DecodedImage::addCodeRegions(const DecodedSection& section, u32 section_end) {
  bool inside = false;
  int invalid = 0;
  u32 start = 0;
  for (const DecodedInstruction& insn : section.instructions) {
    if (IsCode(insn)) {
      if (!inside) start = insn.address;
      inside = true;
      invalid = 0;
    } else if (++invalid == 2 && inside) {
      regions_.push_back({start, insn.address - 4});
      inside = false;
    }
  }
  if (inside) regions_.push_back({start, section_end});
}

const DecodedInstruction* DecodedImage::findInstruction(u32 address) const {
  for (const DecodedSection& section : sections_) {
    const u32 index = (address - section.base) / 4;
    if (address >= section.base && index < section.instructions.size())
      return &section.instructions[index];
  }
  return nullptr;
}

u64 DecodedImage::instructionCount() const {
  u64 count = 0;
  for (const DecodedSection& section : sections_) count += section.instructions.size();
  return count;
}

}  // namespace qel::codegen
