#include "codegen/analysis/function_node.h"

#include <fmt/format.h>
#include <qel/logging.h>

#include <algorithm>

#include "codegen/config/config.h"
#include "codegen/instructions/decoded_instruction.h"
#include "codegen/log.h"

namespace qel::codegen {

std::string_view FunctionAuthorityName(FunctionAuthority authority) {
  switch (authority) {
    case FunctionAuthority::gap_fill:
      return "gap_fill";
    case FunctionAuthority::discovered:
      return "discovered";
    case FunctionAuthority::vtable:
      return "vtable";
    case FunctionAuthority::helper:
      return "helper";
    case FunctionAuthority::pdata:
      return "pdata";
    case FunctionAuthority::config:
      return "config";
    case FunctionAuthority::import:
      return "import";
  }
  return "unknown";
}

FunctionNode::FunctionNode(u32 address, u32 size, FunctionAuthority authority)
    : address(address),
      size(size),
      declared_size(authority == FunctionAuthority::pdata || authority == FunctionAuthority::config
                        ? size
                        : 0),
      name(fmt::format("sub_{:08X}", address)),
      authority(authority) {}

void FunctionNode::discover(std::vector<Block> new_blocks,
                            std::vector<const DecodedInstruction*> new_instructions,
                            std::set<u32> new_labels) {
  blocks = std::move(new_blocks);
  instructions = std::move(new_instructions);
  labels.merge(new_labels);
  for (const Block& block : blocks) {
    if (block.end() > address + size) size = block.end() - address;
  }
  state = FunctionState::kDiscovered;
  QEL_LOG_DEBUG(log::codegen,
                "FunctionNode 0x{:08X} ({}): DISCOVERED with {} blocks, {} instructions, {} labels",
                address, name, blocks.size(), instructions.size(), labels.size());
}

void FunctionNode::discoverAsImport() {
  state = FunctionState::kDiscovered;
  QEL_LOG_DEBUG(log::codegen, "FunctionNode 0x{:08X} ({}): DISCOVERED as import", address, name);
}

bool FunctionNode::isReadyToSeal() const {
  if (state != FunctionState::kDiscovered) return false;
  return authority == FunctionAuthority::import || (!blocks.empty() && pending_branches.empty());
}

void FunctionNode::seal() {
  std::ranges::sort(blocks, {}, &Block::start);
  std::vector<Block> merged;
  for (const Block& block : blocks) {
    if (merged.empty() || block.start > merged.back().end()) {
      merged.push_back(block);
      continue;
    }
    Block& last = merged.back();
    QEL_LOG_TRACE(
        log::codegen,
        "FunctionNode 0x{:08X}: merged overlapping blocks 0x{:08X}-0x{:08X} and 0x{:08X}-0x{:08X}",
        address, last.start, last.end(), block.start, block.end());
    last.size = std::max(last.end(), block.end()) - last.start;
  }
  if (merged.size() < blocks.size()) {
    QEL_LOG_DEBUG(log::codegen, "FunctionNode 0x{:08X}: reduced {} blocks to {} after merging",
                  address, blocks.size(), merged.size());
    blocks = std::move(merged);
  }
  state = FunctionState::kSealed;
  QEL_LOG_TRACE(
      log::codegen,
      "FunctionNode 0x{:08X} ({}): SEALED with {} blocks, {} labels, {} calls, {} tail calls",
      address, name, blocks.size(), labels.size(), calls.size(), tail_calls.size());
}

bool FunctionNode::contains(u32 guest_address) const {
  if (guest_address - address >= size) return false;
  return blocks.empty() || guest_address - address < declared_size || hasBlockAt(guest_address);
}

bool FunctionNode::hasBlockAt(u32 guest_address) const {
  return std::ranges::any_of(blocks, [=](const Block& b) { return b.contains(guest_address); });
}

bool FunctionNode::runsOn(const DecodedInstruction& last, const RecompilerConfig& config) const {
  const u32 next = last.address + 4;
  const bool is_cut = next > address + declared_size &&
                      (config.functions.contains(next) || config.indirect_calls.contains(next));
  return last.runsOn() || (last.InBranchIdSet() && is_cut);
}

const ResolvedBranch* FunctionNode::findResolvedBranch(u32 source) const {
  for (const auto* branches : {&calls, &tail_calls}) {
    const auto it = std::ranges::find(*branches, source, &ResolvedBranch::source);
    if (it != branches->end()) return &*it;
  }
  return nullptr;
}

const JumpTable* FunctionNode::findJumpTable(u32 bctr_address) const {
  const auto it = std::ranges::find(jump_tables, bctr_address, &JumpTable::bctr_address);
  return it == jump_tables.end() ? nullptr : &*it;
}

void FunctionNode::addJumpTable(JumpTable table) {
  labels.insert(table.targets.begin(), table.targets.end());
  jump_tables.push_back(std::move(table));
}

bool FunctionNode::tryResolveAgainst(const FunctionNode& other) {
  if (state == FunctionState::kSealed) return false;
  const auto resolved = std::erase_if(pending_branches, [&](const UnresolvedBranch& branch) {
    if (branch.target != other.address) return false;
    QEL_LOG_TRACE(log::codegen,
                  "FunctionNode 0x{:08X}: resolved jump 0x{:08X} -> 0x{:08X} as external to {}",
                  address, branch.source, branch.target, other.name);
    tail_calls.push_back({branch.source, branch.target});
    return true;
  });
  return resolved != 0;
}

}  // namespace qel::codegen
