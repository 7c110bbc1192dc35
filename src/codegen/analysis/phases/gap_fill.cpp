#include <qel/logging.h>
#include <qel/system/xex_format.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <unordered_set>
#include <utility>
#include <vector>

#include "codegen/analysis/address_ranges.h"
#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/moved_pieces.h"
#include "codegen/analysis/phases/code_pointers.h"
#include "codegen/analysis/phases/pending_functions.h"
#include "codegen/analysis/phases/phases.h"
#include "codegen/config/limits.h"
#include "codegen/instructions/instruction_fields.h"
#include "codegen/instructions/opcode_table.h"
#include "codegen/log.h"

namespace qel::codegen::phases {
namespace {

constexpr u32 kNop = 0x60000000;

// The memory whose content is known: what the exception directory and the configuration declare to
// be functions or data, and the import thunks.
AddressRanges DeclaredMemory(const CodegenContext& context) {
  std::vector<CodeRegion> ranges;
  for (const FunctionNode& node : context.graph.functions()) {
    const u32 size = node.authority == FunctionAuthority::import ? runtime::xex2_import::kThunkSize
                                                                 : node.declared_size;
    if (size != 0) ranges.push_back({node.address, node.address + size});
  }
  for (const auto& [address, size] : context.image.known_data) {
    ranges.push_back({address, address + size});
  }
  return AddressRanges(std::move(ranges));
}

// The memory of all jump tables.
AddressRanges TableMemory(const FunctionGraph& graph) {
  std::vector<CodeRegion> ranges;
  for (const FunctionNode& node : graph.functions()) {
    for (const JumpTable& table : node.jump_tables) {
      ranges.push_back({table.table_address, table.table_end()});
    }
  }
  return AddressRanges(std::move(ranges));
}

// Makes functions of the code that nothing covers yet.
class GapFunctions {
 public:
  explicit GapFunctions(CodegenContext& context)
      : context_(context),
        graph_(context.graph),
        image_(*context.instruction_table),
        declared_(DeclaredMemory(context)) {}

  // Returns whether any were added. The extent of a new function is known only after its discovery,
  // and another one may follow it.
  bool AddUncovered() {
    const std::size_t before = count_;
    const AddressRanges covered = CoveredMemory();
    auto next = covered.merged().begin();
    u32 covered_end = 0;
    for (const CodeRegion& region : context_.regions.code_regions) {
      u32 start = std::max(region.start, covered_end);
      for (; next != covered.merged().end() && next->start < region.end; ++next) {
        if (start < next->start) AddFrom({start, next->start});
        covered_end = next->end;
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
  // the compiler may move rarely executed pieces elsewhere. Returns whether any were added.
  bool AddSharedPieces() {
    const std::size_t before = count_;
    for (u32 target : PendingTargets()) {
      if (!graph_.hasFunction(target)) AddFunction(target)->share_registers = true;
    }
    return count_ != before;
  }

  // Makes functions of the places, also inside others, that the game can call through a pointer.
  void AddPointedTo() {
    for (u32 address : FindCodePointers(context_, declared_)) {
      if (graph_.hasFunction(address)) continue;
      if (const DecodedInstruction* word = FindData(address)) {
        QEL_LOG_DEBUG(log::codegen,
                      "GapFill: a pointer leads to 0x{:08X}, but 0x{:08X} at 0x{:08X} can be no "
                      "instruction, so this is taken for data",
                      address, word->word, word->address);
      } else {
        AddFunction(address);
      }
    }
  }

  std::size_t count() const { return count_; }

 private:
  // The instructions that functions jump to or run on into, and that neither belong to them nor
  // start a function.
  std::vector<u32> PendingTargets() {
    std::vector<u32> targets;
    for (const FunctionNode* node : graph_.unsealedFunctions()) {
      const auto add = [&](u32 target) {
        const DecodedInstruction* insn = image_.findInstruction(target);
        if (insn && insn->word != 0 && !node->contains(target)) targets.push_back(target);
      };
      for (const UnresolvedBranch& jump : node->pending_branches) add(jump.target);
      for (const Block& block : node->blocks) {
        if (image_.findInstruction(block.end() - 4)->runsOn()) add(block.end());
      }
    }
    return targets;
  }

  // What is declared or belongs to functions and their jump tables.
  AddressRanges CoveredMemory() const {
    std::vector<CodeRegion> ranges = declared_.merged();
    for (const FunctionNode& node : graph_.functions()) {
      for (const Block& block : node.blocks) ranges.push_back({block.start, block.end()});
      for (const JumpTable& table : node.jump_tables) {
        ranges.push_back({table.table_address, table.table_end()});
      }
    }
    return AddressRanges(std::move(ranges));
  }

  // Whether a word in a gap is data: an address, no known instruction, or one that would branch out
  // of the code or into the middle of a declared function.
  bool IsData(const DecodedInstruction& insn) const {
    // An address can look like a load or store too, but a function in a gap has no frame, and so
    // leaves the registers from r14 on alone.
    const bool is_address = Rt(insn) >= 14 && image_.view().findSectionContaining(insn.word);
    if (is_address || !FindOpcode(insn.word)) return true;
    if (!insn.branch_target || graph_.hasFunction(*insn.branch_target)) return false;
    const DecodedInstruction* target = image_.findInstruction(*insn.branch_target);
    return !target || target->word == 0 || declared_.contains(target->address);
  }

  // The first such word in the straight run of code from the address on, or null.
  const DecodedInstruction* FindData(u32 address) const {
    for (; !declared_.contains(address); address += 4) {
      const DecodedInstruction* insn = image_.findInstruction(address);
      if (!insn || insn->endsCode()) break;
      if (IsData(*insn)) return insn;
      if (insn->isUnconditionalJump()) break;
    }
    return nullptr;
  }

  // Splits the code at returns and tail calls. What ends in neither these nor another jump is data.
  void AddFrom(CodeRegion region) {
    u32 start = region.start;
    u32 code_end = start;
    for (u32 address = start; address < region.end; address += 4) {
      const DecodedInstruction* insn = image_.findInstruction(address);
      if (!insn) break;
      if (address == start && insn->word == kNop) {  // Fills the space before a function.
        start += 4;
        continue;
      }
      if (IsData(*insn)) {
        if (start < code_end) AddSegment({start, code_end});
        start = address + 4;
        continue;
      }
      if (!insn->runsOn()) code_end = address + 4;
      if (!insn->isReturn() && !IsTailCall(*insn, start)) continue;
      QEL_LOG_TRACE(log::codegen, "GapFill: split segment 0x{:08X}-0x{:08X} ({} at 0x{:08X})",
                    start, address + 4, insn->isReturn() ? "blr" : "tail call", address);
      AddSegment({start, address + 4});
      start = address + 4;
    }
    if (start < code_end) AddSegment({start, code_end});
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
  const AddressRanges declared_;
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

// The gap functions that others call or jump to. A function that has taken in what it jumps to has
// no need of it.
std::unordered_set<u32> BranchedTo(const FunctionGraph& graph) {
  std::unordered_set<u32> targets;
  for (const FunctionNode& node : graph.functions()) {
    for (const ResolvedBranch& call : node.calls) targets.insert(call.target);
    for (const ResolvedBranch& jump : node.tail_calls) {
      if (!node.contains(jump.target)) targets.insert(jump.target);
    }
  }
  return targets;
}

// Removes the gap functions that turned out to be pieces of others or of their tables.
void RemoveAbsorbed(FunctionGraph& graph) {
  const std::unordered_set<u32> branched_to = BranchedTo(graph);
  const AddressRanges tables = TableMemory(graph);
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
  // Uncovered code comes first, so that a function begins at its start and not where another one
  // jumps into it. When all of it is discovered, those that are pieces of others can be removed,
  // and all jump tables are known, so that no case is taken for a function that a pointer leads to.
  // Places inside other functions come last, because they would be removed as well.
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
  } while (gaps.AddSharedPieces());
  if (const std::size_t funclets = context.graph.markFunclets()) {
    QEL_LOG_DEBUG(log::codegen, "Analyze: {} functions share registers with an SEH funclet",
                  funclets);
  }
  shareRegistersWithPieces(context);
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
