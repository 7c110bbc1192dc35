#pragma once

#include <qel/types.h>

#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "codegen/analysis/exception_info.h"
#include "codegen/config/jump_table.h"

namespace qel::codegen {

struct DecodedInstruction;
struct EmitEnvironment;
struct RecompilerConfig;

// Who says that a function starts at an address. A stronger source replaces what a weaker one found
// there.
enum class FunctionAuthority : u8 {
  gap_fill,
  discovered,
  vtable,
  helper,
  pdata,
  config,
  import,
};

std::string_view FunctionAuthorityName(FunctionAuthority authority);

enum class FunctionState : u8 {
  kRegistered,  // Only the address is known.
  kDiscovered,  // The blocks are known too.
  kSealed,      // Final.
};

struct Block {
  u32 start = 0;
  u32 size = 0;  // In bytes.

  u32 end() const { return start + size; }
  bool contains(u32 address) const { return address - start < size; }
};

// A branch whose target is not yet known to be a function.
struct UnresolvedBranch {
  u32 source = 0;
  u32 target = 0;
  bool is_call = false;
  bool is_conditional = false;
};

// A branch to a function or an import. It holds the target's address, because a stronger source may
// replace the target's node at any time: look it up with FunctionGraph::getFunction.
struct ResolvedBranch {
  u32 source = 0;
  u32 target = 0;
};

// One guest function.
struct FunctionNode {
  FunctionNode(u32 address, u32 size, FunctionAuthority authority);

  // Takes the result of block discovery; the function grows to hold every block, and keeps the
  // labels it had.
  void discover(std::vector<Block> blocks, std::vector<const DecodedInstruction*> instructions,
                std::set<u32> labels);
  void discoverAsImport();
  bool isReadyToSeal() const;
  // Merges the blocks that overlap or touch, and ends all further resolution.
  void seal();

  // Whether the address belongs to the function.
  bool contains(u32 address) const;
  // Whether one of its blocks has the address.
  bool hasBlockAt(u32 address) const;
  // Whether it goes on behind the last instruction of a block. A call there does not return, unless
  // the block ends because the configuration adds an entry. Up to its declared end, it passes
  // those.
  bool runsOn(const DecodedInstruction& last, const RecompilerConfig& config) const;
  // The branch at the address to another function, or null.
  const ResolvedBranch* findResolvedBranch(u32 source) const;
  // The table of the `bctr` at the address, or null.
  const JumpTable* findJumpTable(u32 bctr_address) const;

  void addJumpTable(JumpTable table);
  void setName(std::string new_name) { name = std::move(new_name); }
  // Records the pending branches to `other` as tail calls; returns whether there were any.
  bool tryResolveAgainst(const FunctionNode& other);

  // The name under which generated code defines and calls the function.
  std::string generatedName(u32 entry_point) const;
  // The text of the generated C++ function; empty for an import.
  std::string emitCpp(const EmitEnvironment& environment) const;

  u32 address;
  u32 size;
  // The size that the exception directory or the configuration declares, or 0. The function owns
  // everything up to there, and behind it only its blocks.
  u32 declared_size;
  // What the analysis calls it: an import has the name of the runtime's function, and a routine of
  // the compiler its own.
  std::string name;
  std::string given_name;  // The configuration's name, which generated code uses instead; or empty.
  FunctionAuthority authority;
  FunctionState state = FunctionState::kRegistered;
  bool has_exception_handler = false;
  // Works on another function's registers: a piece for exceptions, a shared end or an outside case.
  bool share_registers = false;
  std::vector<Block> blocks;
  std::vector<const DecodedInstruction*>
      instructions;  // In order of address; the decoded image owns them.
  std::set<u32> labels;
  std::vector<ResolvedBranch> calls;
  std::vector<ResolvedBranch> tail_calls;
  std::vector<JumpTable> jump_tables;
  std::vector<UnresolvedBranch> pending_branches;
  ExceptionInfo exception_info;
};

}  // namespace qel::codegen
