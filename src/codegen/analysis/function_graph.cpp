#include "codegen/analysis/function_graph.h"

#include <qel/logging.h>

#include <algorithm>
#include <iterator>
#include <set>
#include <utility>
#include <variant>

#include "codegen/log.h"

namespace qel::codegen {
namespace {

// The pieces that the exception information refers to. Not all of them need to be functions.
std::vector<u32> PieceAddresses(const ExceptionInfo& info) {
  std::vector<u32> addresses;
  if (const auto* seh = std::get_if<SehInfo>(&info)) {
    for (const SehScope& scope : seh->scopes) {
      addresses.push_back(scope.target);
      addresses.push_back(scope.filter);
    }
  } else if (const auto* cxx = std::get_if<CxxEhInfo>(&info)) {
    for (const CxxUnwindEntry& entry : cxx->unwind_map) addresses.push_back(entry.action);
    for (const CxxTryBlock& block : cxx->try_blocks) {
      for (const CxxCatchHandler& handler : block.handlers) addresses.push_back(handler.handler);
    }
  }
  return addresses;
}

}  // namespace

FunctionNode* FunctionGraph::addFunction(u32 address, u32 size, FunctionAuthority authority) {
  FunctionNode* node = getFunction(address);
  if (node && node->authority >= authority) {
    QEL_LOG_TRACE(
        log::codegen,
        "FunctionGraph: ignoring add of 0x{:08X} ({}) - existing has higher authority ({})",
        address, FunctionAuthorityName(authority), FunctionAuthorityName(node->authority));
    return node;
  }
  if (node) {
    QEL_LOG_DEBUG(log::codegen, "FunctionGraph: replacing 0x{:08X} ({}) with ({})", address,
                  FunctionAuthorityName(node->authority), FunctionAuthorityName(authority));
    *node = FunctionNode(address, size, authority);
  } else {
    node = &functions_.try_emplace(address, address, size, authority).first->second;
    by_start_.emplace(address, node);
  }
  if (const auto waiting = waiting_.extract(address)) {
    for (u32 function : waiting.mapped()) {
      FunctionNode* waiter = getFunction(function);
      if (waiter && waiter != node) waiter->tryResolveAgainst(*node);
    }
  }
  return node;
}

FunctionNode* FunctionGraph::addImportFunction(u32 address, std::string name) {
  FunctionNode* node = addFunction(address, 4, FunctionAuthority::import);
  if (!name.empty()) node->setName(std::move(name));
  QEL_LOG_TRACE(log::codegen, "FunctionGraph: added import function 0x{:08X} -> {}", address,
                node->name);
  return node;
}

bool FunctionGraph::removeFunction(u32 address) {
  if (!hasFunction(address)) return false;
  QEL_LOG_TRACE(log::codegen, "FunctionGraph: removing absorbed function 0x{:08X}", address);
  by_start_.erase(address);
  functions_.erase(address);
  return true;
}

const FunctionNode* FunctionGraph::getFunction(u32 address) const {
  const auto it = by_start_.find(address);
  return it == by_start_.end() ? nullptr : it->second;
}

FunctionNode* FunctionGraph::getFunction(u32 address) {
  return const_cast<FunctionNode*>(std::as_const(*this).getFunction(address));
}

bool FunctionGraph::isImport(u32 address) const {
  const FunctionNode* node = getFunction(address);
  return node && node->authority == FunctionAuthority::import;
}

const FunctionNode* FunctionGraph::findContaining(u32 address) const {
  const auto next = functions_.upper_bound(address);
  if (next == functions_.begin()) return nullptr;
  const FunctionNode& node = std::prev(next)->second;
  return node.contains(address) ? &node : nullptr;
}

FunctionNode* FunctionGraph::findContaining(u32 address) {
  return const_cast<FunctionNode*>(std::as_const(*this).findContaining(address));
}

const FunctionNode* FunctionGraph::findAround(u32 address) const {
  const FunctionNode* found = nullptr;
  for (auto next = functions_.lower_bound(address); next != functions_.begin();) {
    const FunctionNode& node = (--next)->second;
    if (node.contains(address)) {
      found = &node;
      if (!node.share_registers) break;
    } else if (node.declared_size != 0) {
      break;  // What is before a declared function does not reach past it.
    }
  }
  return found;
}

std::vector<FunctionNode*> FunctionGraph::unsealedFunctions() {
  std::vector<FunctionNode*> unsealed;
  for (auto& [address, node] : functions_) {
    if (node.state != FunctionState::kSealed) unsealed.push_back(&node);
  }
  return unsealed;
}

std::size_t FunctionGraph::countUnsealed() const {
  return std::ranges::count_if(
      functions_, [](const auto& entry) { return entry.second.state != FunctionState::kSealed; });
}

void FunctionGraph::renameFunction(u32 address, std::string name) {
  if (FunctionNode* node = getFunction(address)) node->setName(std::move(name));
}

void FunctionGraph::setHasExceptionHandler(u32 address, bool flag) {
  if (FunctionNode* node = getFunction(address)) node->has_exception_handler = flag;
}

void FunctionGraph::setExceptionInfo(u32 address, ExceptionInfo info) {
  if (FunctionNode* node = getFunction(address)) node->exception_info = std::move(info);
}

void FunctionGraph::addLabel(u32 address, u32 label) {
  if (FunctionNode* node = getFunction(address)) node->labels.insert(label);
}

void FunctionGraph::addJumpTable(u32 address, JumpTable table) {
  if (FunctionNode* node = getFunction(address)) node->addJumpTable(std::move(table));
}

void FunctionGraph::registerChunk(u32 start, u32 size) {
  chunks_.push_back({start, size});
  QEL_LOG_TRACE(log::codegen, "FunctionGraph: registered chunk 0x{:08X}-0x{:08X}", start,
                start + size);
}

void FunctionGraph::addResolvedJump(u32 address, u32 source, u32 target) {
  if (FunctionNode* node = getFunction(address)) node->calls.push_back({source, target});
}

void FunctionGraph::addUnresolvedJumpToFunction(u32 address, u32 source, u32 target, bool is_call,
                                                bool is_conditional) {
  FunctionNode* node = getFunction(address);
  if (!node) return;
  if (const FunctionNode* callee = getFunction(target)) {
    (is_call ? node->calls : node->tail_calls).push_back({source, target});
    QEL_LOG_TRACE(log::codegen,
                  "FunctionGraph: immediately resolved 0x{:08X}->0x{:08X} as {} to {}", source,
                  target, is_call ? "call" : "tail call", callee->name);
    return;
  }
  node->pending_branches.push_back({source, target, is_call, is_conditional});
  waiting_[target].push_back(address);
  QEL_LOG_TRACE(log::codegen,
                "FunctionGraph: added unresolved {} 0x{:08X}->0x{:08X} to function 0x{:08X}",
                is_call ? "call" : "jump", source, target, address);
}

std::size_t FunctionGraph::tryResolveFunction(u32 address) {
  FunctionNode* node = getFunction(address);
  if (!node || node->state == FunctionState::kSealed) return 0;
  QEL_LOG_TRACE(log::codegen, "FunctionGraph::tryResolveFunction 0x{:08X}: {} unresolved jumps",
                address, node->pending_branches.size());
  std::size_t count = 0;
  std::set<u32> resolved;
  for (const UnresolvedBranch& branch : node->pending_branches) {
    if (node->contains(branch.target)) {
      node->labels.insert(branch.target);
      QEL_LOG_TRACE(log::codegen, "  0x{:08X}->0x{:08X}: resolved as internal label", branch.source,
                    branch.target);
    } else if (const FunctionNode* callee = getFunction(branch.target)) {
      (branch.is_call ? node->calls : node->tail_calls).push_back({branch.source, branch.target});
      QEL_LOG_TRACE(log::codegen, "  0x{:08X}->0x{:08X}: resolved as {} to function {}",
                    branch.source, branch.target, branch.is_call ? "call" : "tail call",
                    callee->name);
    } else {
      QEL_LOG_TRACE(log::codegen, "  0x{:08X}->0x{:08X}: still unresolved", branch.source,
                    branch.target);
      continue;
    }
    resolved.insert(branch.source);
    ++count;
  }
  // A branch with several targets is settled by the first that resolves.
  std::erase_if(node->pending_branches,
                [&](const UnresolvedBranch& branch) { return resolved.contains(branch.source); });
  return count;
}

BranchTarget FunctionGraph::classifyBranchTarget(u32 target, u32 function_start,
                                                 BranchTarget to_self) const {
  const FunctionNode* callee = getFunction(target);
  if (callee && callee->authority == FunctionAuthority::import) return BranchTarget::kImport;
  if (target == function_start && callee) return to_self;
  const FunctionNode* caller = getFunction(function_start);
  // What others enter in the middle of this function is a function too, but no reason to leave this
  // one's loops.
  const bool is_own_part = callee && caller && callee->authority == FunctionAuthority::gap_fill &&
                           to_self == BranchTarget::kLabel && caller->hasBlockAt(target);
  if (callee && !is_own_part) return BranchTarget::kFunction;
  return caller && caller->contains(target) ? BranchTarget::kLabel : BranchTarget::kUnknown;
}

std::size_t FunctionGraph::sealAllReady() {
  std::size_t sealed = 0;
  std::size_t pending = 0;
  for (auto& [address, node] : functions_) {
    if (node.state == FunctionState::kSealed) continue;
    if (node.isReadyToSeal()) {
      node.seal();
      ++sealed;
      continue;
    }
    ++pending;
    QEL_LOG_DEBUG(log::codegen,
                  "FunctionGraph::sealAllReady: 0x{:08X} ({}) cannot seal ({} unresolved)", address,
                  node.name, node.pending_branches.size());
    for (const UnresolvedBranch& branch : node.pending_branches) {
      QEL_LOG_DEBUG(log::codegen, "  0x{:08X} -> 0x{:08X}", branch.source, branch.target);
    }
  }
  QEL_LOG_DEBUG(log::codegen, "FunctionGraph::sealAllReady: sealed {} functions, {} could not seal",
                sealed, pending);
  return sealed;
}

std::size_t FunctionGraph::markFunclets() {
  std::set<u32> pieces;
  for (const auto& [address, node] : functions_) {
    for (u32 piece : PieceAddresses(node.exception_info)) pieces.insert(piece);
  }
  // Functions that start inside a piece belong to it.
  std::size_t marked = 0;
  u32 covered_end = 0;
  for (auto& [address, node] : functions_) {
    if (pieces.contains(address)) covered_end = std::max(covered_end, address + node.size);
    if (address >= covered_end || node.share_registers) continue;
    node.share_registers = true;
    ++marked;
  }
  return marked;
}

}  // namespace qel::codegen
