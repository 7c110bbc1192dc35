#pragma once

#include <qel/types.h>

#include <cstddef>
#include <map>
#include <ranges>
#include <string>
#include <unordered_map>
#include <vector>

#include "codegen/analysis/function_node.h"

namespace qel::codegen {

// The kind of a branch target, relative to the function that contains the branch.
enum class BranchTarget : u8 {
  kLabel,     // An address inside the same function.
  kFunction,  // The entry of a function.
  kImport,
  kUnknown,
};

// All guest functions of a module by their start address. A node stays where it is in memory until
// its function is removed, but a stronger source may replace its content.
class FunctionGraph {
 public:
  FunctionGraph() = default;
  FunctionGraph(FunctionGraph&&) = default;
  FunctionGraph& operator=(FunctionGraph&&) = default;

  // Returns the function at the address: a new one, or the one already there when its source is at
  // least as strong.
  FunctionNode* addFunction(u32 address, u32 size, FunctionAuthority authority);
  FunctionNode* addImportFunction(u32 address, std::string name);
  bool removeFunction(u32 address);

  FunctionNode* getFunction(u32 address);
  const FunctionNode* getFunction(u32 address) const;
  bool hasFunction(u32 address) const { return by_start_.contains(address); }
  bool isImport(u32 address) const;
  // The function that contains the address, if it is the nearest that starts at or before it.
  FunctionNode* findContaining(u32 address);
  const FunctionNode* findContaining(u32 address) const;
  // The function that starts before the address and contains it, or null. Of several it is the
  // nearest one that is no piece of another.
  const FunctionNode* findAround(u32 address) const;

  // Every function, in order of address.
  auto functions() { return std::views::values(functions_); }
  auto functions() const { return std::views::values(functions_); }
  std::vector<FunctionNode*> unsealedFunctions();
  std::size_t countUnsealed() const;

  // These do nothing when no function starts at the address.
  void renameFunction(u32 address, std::string name);
  void setHasExceptionHandler(u32 address, bool flag);
  void setExceptionInfo(u32 address, ExceptionInfo info);
  void addLabel(u32 address, u32 label);
  void addJumpTable(u32 address, JumpTable table);

  // Records a branch of the function at `address`. It stays pending until its target is a function.
  void addUnresolvedJumpToFunction(u32 address, u32 source, u32 target, bool is_call,
                                   bool is_conditional);
  void addResolvedJump(u32 address, u32 source, u32 target);
  // Resolves what it can of the function's pending branches; returns how many.
  std::size_t tryResolveFunction(u32 address);

  // `function_start` names the function that branches; `to_self` is the answer for its own entry: a
  // call of it is a call, a jump to it is a loop.
  BranchTarget classifyBranchTarget(u32 target, u32 function_start, BranchTarget to_self) const;

  // Pieces of functions that the configuration declares.
  void registerChunk(u32 start, u32 size);
  const std::vector<Block>& chunks() const { return chunks_; }

  // Seals every function that is ready; returns how many.
  std::size_t sealAllReady();
  // Marks the functions that exception information refers to as sharing their parent's registers;
  // returns how many were newly marked.
  std::size_t markFunclets();

 private:
  std::map<u32, FunctionNode> functions_;
  std::unordered_map<u32, FunctionNode*> by_start_;  // The same, for the many exact lookups.
  // For each address that pending branches wait for, the functions that hold them. It may name
  // functions that no longer wait, never miss one that does.
  std::unordered_map<u32, std::vector<u32>> waiting_;
  std::vector<Block> chunks_;
};

}  // namespace qel::codegen
