#include "codegen/analysis/phases/code_pointers.h"

#include <qel/memory/byte_order.h>

#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <set>
#include <utility>

#include "codegen/analysis/codegen_context.h"
#include "codegen/instructions/instruction_fields.h"

namespace qel::codegen {
namespace {

// The switches by their `bctr`, which overlapping functions share.
using Switches = std::map<u32, const JumpTable*>;

Switches FindSwitches(const FunctionGraph& graph) {
  Switches switches;
  for (const FunctionNode& node : graph.functions()) {
    for (const JumpTable& table : node.jump_tables) switches.emplace(table.bctr_address, &table);
  }
  return switches;
}

// What a `lis` has left in each register: the upper half of an address.
using UpperHalves = std::array<std::optional<u32>, 32>;

void Complete(UpperHalves& known, const UpperHalves& others) {
  for (std::size_t i = 0; i < known.size(); ++i) {
    if (!known[i]) known[i] = others[i];
  }
}

// Every address that the code builds with `lis` and `addi` or `ori`, once for each place that does.
// One `lis` may serve both sides of a branch, and all cases of a switch.
std::multiset<u32> BuiltAddresses(const CodegenContext& context, const Switches& switches) {
  const DecodedImage& image = *context.instruction_table;
  std::multiset<u32> addresses;
  for (const Section& section : context.binary_view->sections) {
    if (!section.executable) continue;
    UpperHalves high;
    std::map<u32, UpperHalves> ahead;  // What they are where the code so far jumps to.
    for (u32 offset = 0; offset + 4 <= section.size(); offset += 4) {
      const DecodedInstruction& insn = *image.findInstruction(section.address + offset);
      if (context.graph.hasFunction(insn.address)) high.fill({});
      if (!ahead.empty() && ahead.begin()->first == insn.address) {
        Complete(high, ahead.begin()->second);
        ahead.erase(ahead.begin());
      }
      if (insn.id == InstructionId::kAddi && high[Ra(insn)]) {
        addresses.insert(*high[Ra(insn)] + SignedImmediate(insn));
      } else if (insn.id == InstructionId::kOri && high[Rt(insn)]) {
        addresses.insert(*high[Rt(insn)] + Immediate(insn));
      }
      const auto jump = [&](u32 target) {
        if (target > insn.address && !context.graph.hasFunction(target)) {
          Complete(ahead[target], high);
        }
      };
      if (insn.branch_target && !insn.InBranchIdSet()) jump(*insn.branch_target);
      if (insn.id == InstructionId::kBcctr) {
        const auto found = switches.find(insn.address);
        if (found != switches.end()) std::ranges::for_each(found->second->targets, jump);
      }
      for (u32 number = 0; number < high.size(); ++number) {
        if (high[number] && insn.sets(number)) high[number].reset();
      }
      if (insn.id == InstructionId::kLis) high[Rt(insn)] = Immediate(insn) << 16;
    }
  }
  return addresses;
}

void RemoveOne(std::multiset<u32>& addresses, u32 address) {
  if (const auto found = addresses.find(address); found != addresses.end()) addresses.erase(found);
}

// The memory that holds nothing but cases: the jump tables whose length is compared, unless other
// code uses them too. What the switches build for themselves is taken out of the addresses.
AddressRanges TakeCaseTables(const Switches& switches, std::multiset<u32>& built_addresses) {
  for (const auto& [bctr, table] : switches) {
    RemoveOne(built_addresses, table->table_address);
    if (table->entry_size != 4) RemoveOne(built_addresses, table->base_address);
  }
  std::vector<CodeRegion> tables;
  for (const auto& [bctr, table] : switches) {
    const auto user = built_addresses.lower_bound(table->table_address);
    const bool is_shared = user != built_addresses.end() && *user < table->table_end();
    if (table->is_length_compared && !is_shared) {
      tables.push_back({table->table_address, table->table_end()});
    }
  }
  return AddressRanges(std::move(tables));
}

}  // namespace

std::vector<u32> FindCodePointers(const CodegenContext& context, const AddressRanges& declared) {
  const Switches switches = FindSwitches(context.graph);
  std::multiset<u32> built_addresses = BuiltAddresses(context, switches);
  const AddressRanges cases = TakeCaseTables(switches, built_addresses);
  std::vector<u32> pointers;
  const auto add_code = [&](u32 address) {
    if (address % 4 != 0 || declared.contains(address)) return;
    const DecodedInstruction* insn = context.instruction_table->findInstruction(address);
    if (insn && insn->word != 0) pointers.push_back(address);
  };
  std::ranges::for_each(built_addresses, add_code);
  std::ranges::for_each(context.binary_view->exports, add_code);
  for (const Section& section : context.binary_view->sections) {
    for (u32 offset = 0; offset + 4 <= section.size(); offset += 4) {
      const u32 address = section.address + offset;
      if (cases.contains(address) || (section.executable && declared.contains(address))) continue;
      add_code(memory::load_and_swap<u32>(section.data.data() + offset));
    }
  }
  std::ranges::sort(pointers);
  const auto repeated = std::ranges::unique(pointers);
  pointers.erase(repeated.begin(), repeated.end());
  return pointers;
}

}  // namespace qel::codegen
