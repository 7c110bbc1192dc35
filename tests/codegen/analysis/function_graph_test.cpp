/*
 * Pins down how the graph settles rival facts: which source defines a function, whose code an
 * address is, and where a branch leads. Functions enter through addFunction, get their blocks
 * through discover, and hold a branch whose target is still open until that target turns up; until
 * then they cannot be sealed. Each case starts from an empty graph or a lone node, so no state
 * passes between cases.
 */
#include "codegen/analysis/function_graph.h"

#include <catch2/catch_test_macros.hpp>

namespace qel::codegen {
namespace {

using enum FunctionAuthority;

std::vector<std::pair<u32, u32>> Ranges(const std::vector<Block>& blocks) {
  std::vector<std::pair<u32, u32>> ranges;
  for (const Block& block : blocks) ranges.emplace_back(block.start, block.size);
  return ranges;
}

TEST_CASE("The stronger source of a function wins") {
  FunctionGraph graph;
  FunctionNode* node = graph.addFunction(0x1000, 0x10, discovered);
  node->setName("first");
  CHECK(graph.addFunction(0x1000, 0x20, discovered) == node);
  CHECK(graph.addFunction(0x1000, 0x20, gap_fill)->name == "first");

  // A stronger source starts the function afresh, so the name falls back to the one made from the
  // address, and the pointer is taken again.
  node = graph.addFunction(0x1000, 0x20, config);
  CHECK(node->name == "sub_00001000");
  CHECK(node->size == 0x20);
  CHECK(node->authority == config);
}

TEST_CASE("An address belongs to the nearest function before it, if that holds it") {
  FunctionGraph graph;
  FunctionNode* outer = graph.addFunction(0x1000, 0x100, discovered);
  FunctionNode* inner = graph.addFunction(0x1050, 0x10, discovered);
  CHECK(graph.findContaining(0x1004) == outer);
  CHECK(graph.findContaining(0x105C) == inner);
  // 0x1080 is inside the outer range, but the nearest start before it is 0x1050, whose range ends
  // at 0x1060; the search does not go back further.
  CHECK(graph.findContaining(0x1080) == nullptr);
  CHECK(graph.findContaining(0xFFF) == nullptr);

  // Between blocks only a declared extent counts.
  outer->discover({{0x1000, 8}, {0x1010, 8}}, {}, {});
  CHECK(graph.findContaining(0x1008) == nullptr);
  // This source declares 0x20 bytes, so the gap at 0x1008 now counts. The block at 0x1020 ends at
  // 0x1028 and stretches the size to 0x28.
  outer = graph.addFunction(0x1000, 0x20, pdata);
  outer->discover({{0x1000, 8}, {0x1020, 8}}, {}, {});
  CHECK(graph.findContaining(0x1008) == outer);
  CHECK(outer->size == 0x28);
}

TEST_CASE("A pending branch is resolved when its target becomes a function") {
  FunctionGraph graph;
  graph.addFunction(0x1000, 0x20, discovered);
  graph.addFunction(0x3000, 0x20, discovered);
  graph.addUnresolvedJumpToFunction(0x1000, 0x1004, 0x3000, true, false);
  // 0x2000 is no function yet, so this branch waits, as does the next one, whose own function is
  // removed before the target appears.
  graph.addUnresolvedJumpToFunction(0x1000, 0x1008, 0x2000, true, false);
  graph.addUnresolvedJumpToFunction(0x3000, 0x3008, 0x2000, false, false);
  graph.addUnresolvedJumpToFunction(0x1000, 0x100C, 0x4000, false, false);

  // What waits is found again after its own node was replaced, and never after it was removed.
  graph.removeFunction(0x3000);
  graph.addFunction(0x2000, 0x20, discovered);

  const FunctionNode& node = *graph.getFunction(0x1000);
  REQUIRE(node.calls.size() == 1);
  CHECK(node.findResolvedBranch(0x1004)->target == 0x3000);
  REQUIRE(node.findResolvedBranch(0x1008));
  CHECK(node.findResolvedBranch(0x1008)->target == 0x2000);
  REQUIRE(node.pending_branches.size() == 1);
  CHECK(node.pending_branches[0].target == 0x4000);
}

TEST_CASE("A pending branch into its own function becomes a label") {
  FunctionGraph graph;
  FunctionNode* node = graph.addFunction(0x1000, 0x40, discovered);
  graph.addUnresolvedJumpToFunction(0x1000, 0x1000, 0x1020, false, true);
  graph.addUnresolvedJumpToFunction(0x1000, 0x1004, 0x1010, false, false);
  node->discover({{0x1000, 8}, {0x1020, 8}}, {}, {});

  // Only 0x1020 is in a block. 0x1010 falls into the gap between the two, so that branch keeps
  // waiting and holds up the seal.
  CHECK(graph.tryResolveFunction(0x1000) == 1);
  CHECK(node->labels == std::set<u32>{0x1020});
  CHECK_FALSE(node->isReadyToSeal());
  CHECK(graph.sealAllReady() == 0);
  // This gives the waiting branch its target. The new function has no blocks from discover and
  // stays unsealed itself.
  node = graph.addFunction(0x1010, 4, discovered);
  CHECK(graph.getFunction(0x1000)->isReadyToSeal());
  CHECK(graph.sealAllReady() == 1);
  CHECK(graph.unsealedFunctions() == std::vector<FunctionNode*>{node});
}

TEST_CASE("A branch target is told apart") {
  using enum BranchTarget;
  FunctionGraph graph;
  graph.addFunction(0x1000, 0x100, discovered)->discover({{0x1000, 0x10}, {0x1080, 0x10}}, {}, {});
  graph.addFunction(0x1050, 4, discovered);
  graph.addFunction(0x2000, 0x20, pdata)->discover({{0x2000, 8}}, {}, {});
  graph.addImportFunction(0x3000, "__imp__Sleep");

  const struct {
    u32 target, function;
    BranchTarget expected;
  } kCases[] = {
      {0x1000, 0x1000, kLabel},  // A loop to the function's entry.
      {0x1084, 0x1000, kLabel},    {0x1020, 0x1000, kUnknown}, {0x1050, 0x1000, kFunction},
      {0x3000, 0x1000, kImport},   {0x4000, 0x1000, kUnknown}, {0x2010, 0x2000, kLabel},
      {0x2000, 0x1000, kFunction},
  };
  for (const auto& [target, function, expected] : kCases) {
    INFO(std::hex << target);
    CHECK(graph.classifyBranchTarget(target, function, kLabel) == expected);
  }
  // An entry can be a loop or a recursive call, and the third argument decides which.
  CHECK(graph.classifyBranchTarget(0x1000, 0x1000, kFunction) == kFunction);

  // Others enter the function in the middle.
  graph.addFunction(0x1084, 4, gap_fill);
  // 0x1084 is inside a block of 0x1000, so there the third argument decides; for 0x2000 it is
  // foreign code, and kLabel has no say.
  CHECK(graph.classifyBranchTarget(0x1084, 0x1000, kLabel) == kLabel);
  CHECK(graph.classifyBranchTarget(0x1084, 0x1000, kFunction) == kFunction);
  CHECK(graph.classifyBranchTarget(0x1084, 0x2000, kLabel) == kFunction);
}

TEST_CASE("Sealing merges blocks that overlap or touch") {
  FunctionNode node(0x100, 0x200, discovered);
  node.discover({{0x200, 4}, {0x110, 8}, {0x100, 0x10}, {0x104, 4}}, {}, {});
  // Sorted, 0x104 lies within the first block, which ends at 0x110, just where the next begins;
  // together they reach 0x118. 0x200 stays apart.
  node.seal();
  CHECK(Ranges(node.blocks) == std::vector<std::pair<u32, u32>>{{0x100, 0x18}, {0x200, 4}});
}

TEST_CASE("Functions inside the pieces that exception information names share registers") {
  FunctionGraph graph;
  graph.addFunction(0x1000, 0x100, pdata);
  graph.addFunction(0x2000, 0x20, pdata);    // A termination handler,
  graph.addFunction(0x2010, 4, discovered);  // a function inside it,
  graph.addFunction(0x2020, 4, discovered);  // and one behind it.
  graph.addFunction(0x3000, 0x20, pdata);    // A catch handler.
  graph.setExceptionInfo(0x1000, SehInfo{.scopes = {{0x1010, 0x1020, 0x2000, 0}}});
  graph.setExceptionInfo(0x2000, CxxEhInfo{.try_blocks = {{.handlers = {{.handler = 0x3000}}}}});

  // 0x3000 is named by the handler at 0x2000, not by 0x1000, and counts too. Only newly marked
  // functions are counted, so a second pass gives 0.
  CHECK(graph.markFunclets() == 3);
  CHECK(graph.markFunclets() == 0);
  for (u32 address : {0x2000, 0x2010, 0x3000}) CHECK(graph.getFunction(address)->share_registers);
  for (u32 address : {0x1000, 0x2020}) CHECK_FALSE(graph.getFunction(address)->share_registers);
}

}  // namespace
}  // namespace qel::codegen
