/*
 * Loads a small image of hand-made instructions and registers functions for its test symbols. Then
 * it checks the functions' names, their sizes and the branches resolved between them.
 */
#include "qelvane/commands/test_module.h"

#include <catch2/catch_test_macros.hpp>
#include <ranges>
#include <string>
#include <vector>

#include "captured_log.h"
#include "codegen/analysis/codegen_context.h"
#include "codegen/guest_image.h"

namespace qel::codegen {
namespace {

constexpr u32 kBase = 0x82010000;

TEST_CASE("test functions reach to the next one and know each other's branches") {
  // Sixteen nops make an image of 0x40 bytes, so kBase + 0x3F is its last address.
  std::vector<u32> words(16, 0x60000000);
  words[0] = 0x48000021;  // bl test_b
  // From kBase + 4 this goes 0x20 further, to the second instruction of test_b. That is no
  // function's start, so the branch stays unresolved.
  words[1] = 0x48000020;  // b into the middle of test_b
  words[8] = 0x4BFFFFE0;  // b test_a
  const std::vector<u8> bytes = GuestBytes(words);

  TestModule module;
  module.Load(kBase, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  CHECK(module.ContainsAddress(kBase));
  CHECK(module.ContainsAddress(kBase + 0x3F));
  CHECK(!module.ContainsAddress(kBase + 0x40));
  CHECK(!module.ContainsAddress(kBase - 1));

  const test::CapturedLog log;
  CodegenContext context(BinaryView::fromModule(module), {});
  // Only names that begin with test_ count: tester gives no function and does not cut test_a
  // short. The last symbol lies just past the image and is reported instead.
  AddTestFunctions(context, "add",
                   {{kBase, "test_a"},
                    {kBase + 8, "tester"},
                    {kBase + 0x20, "test_b"},
                    {kBase + 0x40, "test_outside"}});
  const auto functions = context.graph.functions();
  REQUIRE(std::ranges::distance(functions) == 2);
  const FunctionNode& a = *context.graph.getFunction(kBase);
  const FunctionNode& b = *context.graph.getFunction(kBase + 0x20);
  CHECK(a.name == "add_82010000");
  CHECK(a.size == 0x20);
  // No function follows test_b, so it reaches to the end of the image.
  CHECK(b.size == 0x20);
  REQUIRE(a.findResolvedBranch(kBase));
  CHECK(a.findResolvedBranch(kBase)->target == b.address);
  CHECK(!a.findResolvedBranch(kBase + 4));
  CHECK(b.findResolvedBranch(b.address));
  CHECK(log.Messages() ==
        std::vector<std::string>{"Test symbol test_outside at 0x82010040 lies outside the image"});
}

}  // namespace
}  // namespace qel::codegen
