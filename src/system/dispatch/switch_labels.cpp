/*
 * Finds jump tables in a guest image by looking for rows of words that are addresses within one
 * function. The function's own code is read first for addresses that it builds in two halves,
 * since such an address may mark where a second table begins right behind the first. A row is
 * returned if it has at least two labels and holds the label asked for.
 */
#include "system/dispatch/switch_labels.h"

#include <algorithm>
#include <array>
#include <bit>
#include <set>

namespace qel::runtime {
namespace {

// An instruction with a 16-bit immediate operand.
struct ImmediateInstruction {
  enum Opcode : u32 { kAddi = 14, kAddis = 15, kOri = 24 };

  u32 immediate : 16;
  u32 ra : 5;
  u32 rt : 5;
  u32 opcode : 6;
};

// Every address that the code builds in two steps, from an upper and a lower half.
std::set<u32> FindBuiltAddresses(std::span<const be_u32> code) {
  std::set<u32> addresses;
  std::array<u32, 32> upper = {};
  // Goes through the code in address order and does not follow branches, so `upper` holds the last
  // upper half written above the current instruction.
  for (const u32 word : code) {
    const auto insn = std::bit_cast<ImmediateInstruction>(word);
    if (insn.opcode == ImmediateInstruction::kAddis) {
      upper[insn.rt] = insn.immediate << 16;
    } else if (insn.opcode == ImmediateInstruction::kAddi) {
      // This immediate is signed: an upper half of 0x82010000 with 0xFFF0 gives 0x8200FFF0.
      addresses.insert(upper[insn.ra] + static_cast<i16>(insn.immediate));
    } else if (insn.opcode == ImmediateInstruction::kOri) {
      // The source register of ori lies in the field that the other two use for their target.
      addresses.insert(upper[insn.rt] + insn.immediate);
    }
  }
  return addresses;
}

}  // namespace

std::vector<std::vector<u32>> FindSwitchLabels(std::span<const be_u32> image, u32 image_base,
                                               GuestRange function, u32 label) {
  // One table may directly follow another.
  const std::set<u32> table_starts = FindBuiltAddresses(
      image.subspan((function.begin - image_base) / 4, (function.end - function.begin) / 4));
  std::vector<std::vector<u32>> tables;
  std::vector<u32> labels;
  // The extra round past the end reads 0, which closes a table that reaches the end of the image.
  for (std::size_t i = 0; i <= image.size(); ++i) {
    const u32 word = i < image.size() ? image[i].get() : 0;
    const bool is_label = word % 4 == 0 && function.Contains(word);
    // A built address ends the row before it, and the word there, if a label, starts the next row.
    if (!is_label || table_starts.contains(image_base + u32(i) * 4)) {
      if (labels.size() > 1 && std::ranges::find(labels, label) != labels.end()) {
        tables.push_back(labels);
      }
      labels.clear();
    }
    if (is_label) labels.push_back(word);
  }
  return tables;
}

}  // namespace qel::runtime
