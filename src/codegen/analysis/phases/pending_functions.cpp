#include "codegen/analysis/phases/pending_functions.h"

#include <qel/logging.h>

#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/phases/discover_blocks.h"
#include "codegen/log.h"

namespace qel::codegen {
namespace {

// Discovers single functions and collects those that they call.
class FunctionDiscovery {
 public:
  explicit FunctionDiscovery(CodegenContext& context) : context_(context), graph_(context.graph) {}

  // The called functions that the graph did not hold before. They are in it now.
  std::vector<u32> TakeNewFunctions() { return std::exchange(new_functions_, {}); }

  void Discover(u32 address, const std::unordered_set<u32>& known_entries) {
    QEL_LOG_TRACE(log::codegen, "Analyze: discovering function 0x{:08X} ({})", address,
                  graph_.getFunction(address)->name);
    const CodeRegion* region = FindRegion(address);
    if (!region) {
      QEL_LOG_WARN(log::codegen, "Analyze: function 0x{:08X} not in any code region", address);
      return;
    }
    const u32 size = DeclaredSize(address);
    DiscoveredBlocks found = discoverBlocks(
        *context_.instruction_table, address, FindWholeStart(address), *region, known_entries, size,
        context_.config.switch_tables, context_.image.known_data);
    if (found.blocks.empty()) {
      QEL_LOG_WARN(log::codegen, "Analyze: no blocks found for function 0x{:08X}", address);
      return;
    }
    FunctionNode* node = graph_.getFunction(address);
    node->discover(std::move(found.blocks), std::move(found.instructions), std::move(found.labels));
    for (JumpTable& table : found.jump_tables) node->addJumpTable(std::move(table));
    // New functions do not move the node.
    for (u32 target : found.call_targets) AddCalledFunction(*node, target);
    for (const UnresolvedBranch& jump : found.unresolved_jumps) {
      graph_.addUnresolvedJumpToFunction(address, jump.source, jump.target, jump.is_call,
                                         jump.is_conditional);
    }
    SweepGaps(*node, size);
  }

 private:
  const CodeRegion* FindRegion(u32 address) const {
    const std::vector<CodeRegion>& regions = context_.regions.code_regions;
    const auto next = std::ranges::upper_bound(regions, address, {}, &CodeRegion::start);
    if (next == regions.begin()) return nullptr;
    const CodeRegion& region = *std::prev(next);
    return address < region.end ? &region : nullptr;
  }

  // The entry of the function that a switch at the address belongs to. Only a piece is searched for
  // it, because there can be very many functions before the address.
  u32 FindWholeStart(u32 address) const {
    const bool is_piece = graph_.getFunction(address)->share_registers;
    const FunctionNode* around = is_piece ? graph_.findAround(address) : nullptr;
    return around ? around->address : address;
  }

  // The size from the configuration or the exception directory; 0 without either.
  u32 DeclaredSize(u32 address) const {
    const FunctionNode* node = graph_.getFunction(address);
    if (node->authority == FunctionAuthority::config) {
      QEL_LOG_TRACE(log::codegen, "Analyze: 0x{:08X} is CONFIG, using declared size={}", address,
                    node->size);
      return node->size;
    }
    const auto listed = context_.regions.pdata_sizes.find(address);
    if (listed == context_.regions.pdata_sizes.end()) return 0;
    QEL_LOG_TRACE(log::codegen, "Analyze: 0x{:08X} using PDATA size={}", address, listed->second);
    return listed->second;
  }

  // What is called from a gap is no surer than the gap: that may be data.
  void AddCalledFunction(const FunctionNode& caller, u32 target) {
    if (graph_.hasFunction(target) || !context_.binary_view->isExecutable(target)) return;
    graph_.addFunction(target, 4, std::min(caller.authority, FunctionAuthority::discovered));
    new_functions_.push_back(target);
  }

  // A declared function can contain code that no branch reaches, such as the body of an exception
  // handler. It is executed all the same, so its branches are collected too.
  void SweepGaps(const FunctionNode& node, u32 size) {
    std::vector<CodeRegion> known;
    for (const Block& block : node.blocks) known.push_back({block.start, block.end()});
    for (const JumpTable& table : node.jump_tables) {
      if (node.contains(table.table_address)) {
        known.push_back({table.table_address, table.table_end()});
      }
    }
    std::ranges::sort(known, {}, &CodeRegion::start);
    u32 start = node.address;
    for (const CodeRegion& range : known) {
      SweepGap(node, size, start, std::min(range.start, node.address + size));
      start = std::max(start, range.end);
    }
    SweepGap(node, size, start, node.address + size);
  }

  void SweepGap(const FunctionNode& node, u32 size, u32 start, u32 end) {
    for (u32 address = start; address < end; address += 4) {
      const DecodedInstruction* insn = context_.instruction_table->findInstruction(address);
      if (!insn) return;
      if (const u32 data = KnownDataSize(*insn)) {
        if (data > end - address) return;
        address += (data - 1) & ~3u;
        continue;
      }
      if (!insn->branch_target) continue;
      const u32 target = *insn->branch_target;
      const bool is_call = insn->InBranchIdSet();
      if (!is_call && target - node.address < size) continue;
      if (is_call) AddCalledFunction(node, target);
      graph_.addUnresolvedJumpToFunction(node.address, address, target, is_call, false);
    }
  }

  u32 KnownDataSize(const DecodedInstruction& insn) const {
    const auto& known = context_.image.known_data;
    for (u32 key : {insn.address, insn.word}) {
      if (const auto data = known.find(key); data != known.end()) return data->second;
    }
    return 0;
  }

  CodegenContext& context_;
  FunctionGraph& graph_;
  std::vector<u32> new_functions_;
};

}  // namespace

std::size_t discoverPendingFunctions(CodegenContext& context, std::unordered_set<u32> known_entries,
                                     u32 max_passes) {
  std::vector<u32> pending;
  for (const FunctionNode& node : context.graph.functions()) {
    if (node.state == FunctionState::kRegistered) pending.push_back(node.address);
  }
  FunctionDiscovery discovery(context);
  std::size_t count = 0;
  u32 pass = 0;
  for (; pass < max_passes && !pending.empty(); ++pass) {
    for (u32 address : pending) discovery.Discover(address, known_entries);
    count += pending.size();
    pending = discovery.TakeNewFunctions();
    known_entries.insert(pending.begin(), pending.end());
  }
  if (pass != 0 && pending.empty()) {
    QEL_LOG_DEBUG(log::codegen, "Analyze: fixed point at iteration {} ({} functions)", pass,
                  context.graph.functions().size());
  }
  return count;
}

}  // namespace qel::codegen
