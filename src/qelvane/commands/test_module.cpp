/*
 * Presents a flat test image to the recompiler as a module and divides it into functions by its
 * symbols. Load must come first, since a context is built on the module's section and size.
 * AddTestFunctions then goes through the image twice, first to enter the functions into the
 * context's graph and then to link the branches between them.
 */
#include "qelvane/commands/test_module.h"

#include <fmt/format.h>
#include <qel/logging.h>

#include <optional>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/instructions/decoded_instruction.h"
#include "codegen/log.h"

namespace qel::codegen {
namespace {

// The map is ordered by address, and so is the result; AddTestFunctions relies on this when it
// takes the next address as a function's end.
std::vector<u32> FindTestAddresses(const BinaryView& view,
                                   const std::map<u32, std::string>& symbols) {
  std::vector<u32> addresses;
  for (const auto& [address, name] : symbols) {
    if (!name.starts_with("test_")) continue;
    if (view.translate(address)) {
      addresses.push_back(address);
    } else {
      QEL_LOG_WARN(log::codegen, "Test symbol {} at 0x{:08X} lies outside the image", name,
                   address);
    }
  }
  return addresses;
}

// Instructions are four bytes long, hence the step. The walk ends at the first word that cannot be
// read, and a branch whose target has no function in the graph is not recorded.
void LinkBranches(CodegenContext& context, const Block& function) {
  for (u32 address = function.start; address < function.end(); address += 4) {
    const std::optional<u32> word = context.binary_view->readWord(address);
    if (!word) return;
    const std::optional<u32> target = DecodeInstruction(address, *word).branch_target;
    if (target && context.graph.hasFunction(*target)) {
      context.graph.addResolvedJump(function.start, address, *target);
    }
  }
}

}  // namespace

void TestModule::Load(u32 base, std::string_view image) {
  base_ = base;
  size_ = static_cast<u32>(image.size());
  // The section points to the caller's bytes, and assign replaces that of an earlier Load.
  sections_.assign(1, {".text", base, size_, reinterpret_cast<const u8*>(image.data()), true});
}

void AddTestFunctions(CodegenContext& context, std::string_view stem,
                      const std::map<u32, std::string>& symbols) {
  const BinaryView& view = *context.binary_view;
  const std::vector<u32> addresses = FindTestAddresses(view, symbols);
  std::vector<Block> functions;
  for (std::size_t i = 0; i < addresses.size(); ++i) {
    // With tests at 0x82010000 and 0x82010010 in an image of 0x40 bytes, the sizes are 0x10 and
    // 0x30, the last one reaching to the image's end.
    const u32 end =
        i + 1 < addresses.size() ? addresses[i + 1] : view.base_address + view.image_size;
    functions.push_back({addresses[i], end - addresses[i]});
  }

  for (const Block& function : functions) {
    FunctionNode* node =
        context.graph.addFunction(function.start, function.size, FunctionAuthority::discovered);
    // The whole range is entered as a single block, and the node is sealed once its block and name
    // are set.
    node->discover({function}, {}, {});
    node->setName(fmt::format("{}_{:X}", stem, function.start));
    node->seal();
  }
  // This needs a loop of its own: a branch may lead to a later function, which the graph must
  // already contain.
  for (const Block& function : functions) LinkBranches(context, function);
}

}  // namespace qel::codegen
