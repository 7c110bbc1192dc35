#include <qel/logging.h>
#include <qel/memory/byte_order.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <unordered_set>
#include <utility>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/phases/pending_functions.h"
#include "codegen/analysis/phases/phases.h"
#include "codegen/config/limits.h"
#include "codegen/log.h"

namespace qel::codegen::phases {
namespace {

constexpr u32 kNop = 0x60000000;

// The known ranges of functions and data, in order of address. They may overlap.
std::vector<CodeRegion> KnownRanges(const CodegenContext& context) {
  std::vector<CodeRegion> ranges;
  for (const FunctionNode& node : context.graph.functions()) {
    if (node.declared_size != 0) {
      ranges.push_back({node.address, node.address + node.declared_size});
    }
    for (const Block& block : node.blocks) ranges.push_back({block.start, block.end()});
    for (const JumpTable& table : node.jump_tables) {
      ranges.push_back({table.table_address, table.table_end()});
    }
  }
  for (const auto& [address, size] : context.image.known_data) {
    ranges.push_back({address, address + size});
  }
  std::ranges::sort(ranges, {}, &CodeRegion::start);
  return ranges;
}

// The memory of all jump tables.
class TableMemory {
 public:
  explicit TableMemory(const FunctionGraph& graph) {
    for (const FunctionNode& node : graph.functions()) {
      for (const JumpTable& table : node.jump_tables) {
        u32& end = ends_[table.table_address];
        end = std::max(end, table.table_end());
      }
    }
  }

  bool contains(u32 address) const {
    const auto next = ends_.upper_bound(address);
    return next != ends_.begin() && address < std::prev(next)->second;
  }

 private:
  std::map<u32, u32> ends_;  // By the tables' starts.
};

// Makes functions of the code that nothing covers yet.
class GapFunctions {
 public:
  explicit GapFunctions(CodegenContext& context)
      : context_(context), graph_(context.graph), image_(*context.instruction_table) {}

  // Returns whether any were added. The extent of a new function is known only after its discovery,
  // and another one may follow it.
  bool AddUncovered() {
    const std::size_t before = count_;
    const std::vector<CodeRegion> known = KnownRanges(context_);
    auto next = known.begin();
    u32 covered_end = 0;
    for (const CodeRegion& region : context_.regions.code_regions) {
      u32 start = std::max(region.start, covered_end);
      for (; next != known.end() && next->start < region.end; ++next) {
        if (start < next->start) AddFrom({start, next->start});
        covered_end = std::max(covered_end, next->end);
        start = std::max(start, covered_end);
      }
      if (start < region.end) AddFrom({start, region.end});
    }
    return count_ != before;
  }

  // Makes functions of the places outside all functions that others jump to. Returns whether there
  // were any.
  bool AddJumpTargets() {
    const std::size_t before = count_;
    for (u32 target : PendingTargets()) Add(target);
    return count_ != before;
  }

  // Adds functions for branch targets inside other functions: functions may share an epilogue, and
  // the compiler may move rarely executed parts elsewhere. Returns whether any were added.
  bool AddSharedParts() {
    const std::size_t before = count_;
    for (u32 target : PendingTargets()) {
      if (!graph_.hasFunction(target)) AddFunction(target)->share_registers = true;
    }
    return count_ != before;
  }

  // Makes functions of the places inside others that the game can call through a pointer.
  void AddPointedTo() {
    std::vector<CodeRegion> declared;
    for (const FunctionNode& node : graph_.functions()) {
      if (node.declared_size != 0) {
        declared.push_back({node.address, node.address + node.declared_size});
      }
    }
    auto next = declared.begin();
    u32 declared_end = 0;
    for (u32 address : PointersIntoCode()) {
      for (; next != declared.end() && next->start <= address; ++next) {
        declared_end = std::max(declared_end, next->end);
      }
      if (address >= declared_end && !graph_.hasFunction(address)) AddFunction(address);
    }
  }

  std::size_t count() const { return count_; }

 private:
  // The instructions that functions jump to and that neither belong to them nor start a function.
  std::vector<u32> PendingTargets() {
    std::vector<u32> targets;
    for (const FunctionNode* node : graph_.unsealedFunctions()) {
      for (const UnresolvedBranch& jump : node->pending_branches) {
        const DecodedInstruction* insn = image_.findInstruction(jump.target);
        if (insn && insn->word != 0 && !node->contains(jump.target)) targets.push_back(jump.target);
      }
    }
    return targets;
  }

  // The addresses of instructions that occur in the image's data, in order. Those in a jump table
  // are cases.
  std::vector<u32> PointersIntoCode() const {
    const BinaryView& view = image_.view();
    const TableMemory tables(graph_);
    std::vector<u32> pointers;
    for (const Section& section : view.sections) {
      if (section.executable) continue;
      for (u32 offset = 0; offset + 4 <= section.size(); offset += 4) {
        const u32 word = memory::load_and_swap<u32>(section.data.data() + offset);
        const DecodedInstruction* insn = word % 4 == 0 ? image_.findInstruction(word) : nullptr;
        if (insn && insn->word != 0 && !tables.contains(section.address + offset)) {
          pointers.push_back(word);
        }
      }
    }
    std::ranges::sort(pointers);
    return pointers;
  }

  // Splits the code at returns and tail calls.
  void AddFrom(CodeRegion region) {
    u32 start = region.start;
    for (u32 address = start; address < region.end; address += 4) {
      const DecodedInstruction* insn = image_.findInstruction(address);
      if (!insn) break;
      if (address == start && insn->word == kNop) {  // Fills the space before a function.
        start += 4;
        continue;
      }
      if (!insn->isReturn() && !IsTailCall(*insn, start)) continue;
      QEL_LOG_TRACE(log::codegen, "GapFill: split segment 0x{:08X}-0x{:08X} ({} at 0x{:08X})",
                    start, address + 4, insn->isReturn() ? "blr" : "tail call", address);
      AddSegment({start, address + 4});
      start = address + 4;
    }
    if (start < region.end) AddSegment({start, region.end});
  }

  void AddSegment(CodeRegion segment) {
    if (!Add(segment.start)) return;
    QEL_LOG_TRACE(log::codegen, "GapFill: registered sub_{:08X} (0x{:08X}-0x{:08X}, {} bytes)",
                  segment.start, segment.start, segment.end, segment.end - segment.start);
  }

  // A jump back to the start is a loop.
  bool IsTailCall(const DecodedInstruction& insn, u32 start) const {
    if (insn.id != InstructionId::kB || insn.branch_target == start) return false;
    const FunctionNode* callee = graph_.getFunction(*insn.branch_target);
    return callee && callee->authority != FunctionAuthority::gap_fill;
  }

  bool Add(u32 start) {
    if (graph_.hasFunction(start) || graph_.findContaining(start) || IsHandlerPair(start)) {
      return false;
    }
    AddFunction(start);
    return true;
  }

  FunctionNode* AddFunction(u32 address) {
    ++count_;
    return graph_.addFunction(address, 4, FunctionAuthority::gap_fill);
  }

  // Whether this is not code, but the handler pair before a function with exceptions.
  bool IsHandlerPair(u32 address) const {
    const std::optional<u32> handler = image_.view().readWord(address);
    const std::optional<u32> data = image_.view().readWord(address + 4);
    const Section* rdata = image_.view().findSectionByName(".rdata");
    if (!handler || !data || !rdata || !graph_.hasFunction(*handler) || !rdata->contains(*data)) {
      return false;
    }
    QEL_LOG_TRACE(log::codegen,
                  "GapFill: 0x{:08X} looks like exception data (handler=0x{:08X}, "
                  "scope=0x{:08X}), skipping",
                  address, *handler, *data);
    return true;
  }

  const CodegenContext& context_;
  FunctionGraph& graph_;
  const DecodedImage& image_;
  std::size_t count_ = 0;
};

// Decides how many of a jump table's outside targets belong to it, now that all tables are known:
// those before the next table. The functions for these cases are still to be added.
void AddOutsideCases(FunctionGraph& graph) {
  std::set<u32> starts;
  for (const FunctionNode& node : graph.functions()) {
    for (const JumpTable& table : node.jump_tables) starts.insert(table.table_address);
  }
  for (FunctionNode* node : graph.unsealedFunctions()) {
    for (JumpTable& table : node->jump_tables) {
      const auto next = starts.upper_bound(table.table_address);
      for (u32 target : std::exchange(table.outside_targets, {})) {
        if (next != starts.end() && table.entry_address(table.targets.size()) >= *next) break;
        table.targets.push_back(target);
        if (target == 0) continue;
        graph.addUnresolvedJumpToFunction(node->address, table.bctr_address, target, false, false);
      }
    }
  }
}

// The code that a function jumps to outside itself continues its work, unless something else has
// shown it to be a function.
void ShareRegistersWithPieces(const DecodedImage& image, FunctionGraph& graph) {
  for (const FunctionNode& node : graph.functions()) {
    const auto share = [&](u32 target) {
      FunctionNode* piece = graph.getFunction(target);
      if (piece && piece->authority == FunctionAuthority::gap_fill && !node.contains(target)) {
        piece->share_registers = true;
      }
    };
    const auto share_jumps = [&](const auto& branches) {
      for (const auto& branch : branches) {
        const DecodedInstruction* insn = image.findInstruction(branch.source);
        if (insn && !insn->InBranchIdSet()) share(branch.target);
      }
    };
    for (const JumpTable& table : node.jump_tables) std::ranges::for_each(table.targets, share);
    for (const Block& block : node.blocks) {
      const DecodedInstruction* last = image.findInstruction(block.end() - 4);
      if (last && (!last->isBranch() || last->isConditionalBranch())) share(block.end());
    }
    share_jumps(node.tail_calls);
    share_jumps(node.pending_branches);
  }
}

// What a gap function may not take in.
std::unordered_set<u32> KnownEntries(const FunctionGraph& graph) {
  std::unordered_set<u32> entries;
  for (const FunctionNode& node : graph.functions()) {
    if (node.authority != FunctionAuthority::gap_fill &&
        node.authority != FunctionAuthority::helper) {
      entries.insert(node.address);
    }
  }
  return entries;
}

// The gap functions that others branch to. A function that has taken the target in has no need of
// it.
std::unordered_set<u32> BranchedTo(const FunctionGraph& graph) {
  std::unordered_set<u32> targets;
  for (const FunctionNode& node : graph.functions()) {
    const auto add = [&](const auto& branches) {
      for (const auto& branch : branches) {
        const FunctionNode* target = graph.getFunction(branch.target);
        if (target && target->authority == FunctionAuthority::gap_fill &&
            !node.contains(branch.target)) {
          targets.insert(branch.target);
        }
      }
    };
    add(node.calls);
    add(node.tail_calls);
  }
  return targets;
}

// Removes the gap functions that turned out to be parts of others or of their tables.
void RemoveAbsorbed(FunctionGraph& graph) {
  const std::unordered_set<u32> branched_to = BranchedTo(graph);
  const TableMemory tables(graph);
  std::vector<u32> absorbed;
  std::vector<const FunctionNode*> before;  // Those that reach to the current address.
  for (const FunctionNode& node : graph.functions()) {
    std::erase_if(before,
                  [&](const FunctionNode* f) { return node.address - f->address >= f->size; });
    if (node.authority == FunctionAuthority::gap_fill && !branched_to.contains(node.address) &&
        (tables.contains(node.address) || std::ranges::any_of(before, [&](const FunctionNode* f) {
           return f->contains(node.address);
         }))) {
      absorbed.push_back(node.address);
    }
    before.push_back(&node);
  }
  for (u32 address : absorbed) graph.removeFunction(address);
  if (!absorbed.empty()) {
    QEL_LOG_TRACE(log::codegen, "Analyze: removed {} absorbed GAP_FILL functions", absorbed.size());
  }
}

}  // namespace

std::expected<void, Error> GapFill(CodegenContext& context) {
  QEL_LOG_TRACE(log::codegen, "Analyze: checking for uncovered code regions...");
  GapFunctions gaps(context);
  std::size_t discovered = 0;
  const auto discover_all = [&] {
    do {
      discovered += discoverPendingFunctions(context, KnownEntries(context.graph),
                                             FLAGS_max_discovery_iterations_storage_());
    } while (gaps.AddJumpTargets() || gaps.AddUncovered());
  };
  gaps.AddUncovered();
  discover_all();
  RemoveAbsorbed(context.graph);
  AddOutsideCases(context.graph);
  gaps.AddPointedTo();
  do {
    discover_all();
    AddOutsideCases(context.graph);
  } while (gaps.AddSharedParts());
  ShareRegistersWithPieces(*context.instruction_table, context.graph);
  if (gaps.count() == 0) {
    QEL_LOG_TRACE(log::codegen, "Analyze: no uncovered regions found");
  } else {
    QEL_LOG_TRACE(log::codegen, "Analyze: registered {} gap functions from {} regions",
                  gaps.count(), context.regions.code_regions.size());
  }
  QEL_LOG_TRACE(log::codegen, "Analyze: discovered blocks for {} gap-filled functions", discovered);
  return {};
}

}  // namespace qel::codegen::phases
