#pragma once

#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "codegen/analysis/binary_view.h"
#include "codegen/analysis/function_graph.h"
#include "codegen/builders/context.h"
#include "codegen/builders/instruction_dispatch.h"
#include "codegen/config/config.h"

namespace qel::codegen {

inline constexpr u32 kStart = 0x82010000;
inline constexpr u32 kSize = 0x100;
inline constexpr u32 kOther = 0x82020000;

// Emission of instructions in a function at kStart, which consists of one block. There is another
// function at kOther.
class Emission {
 public:
  RecompilerConfig config;
  FunctionGraph graph;
  FunctionNode& function = *graph.addFunction(kStart, kSize, FunctionAuthority::discovered);
  FunctionNode& other = *graph.addFunction(kOther, kSize, FunctionAuthority::discovered);
  std::unordered_set<std::string> names;  // Of the functions called.

 private:
  BinaryView view_;
  EmitEnvironment environment_{
      .binary_view = &view_, .config = &config, .graph = &graph, .referenced_names = &names};
  std::string text_;

 public:
  BuilderContext builder{text_, environment_, function};

  Emission() { function.discover({{kStart, kSize}}, {}, {}); }

  // The lines for an instruction at an offset in the function.
  std::string Emit(u32 word, u32 offset = 0) {
    text_.clear();
    builder.address = kStart + offset;
    builder.insn = DisassembleInstruction(builder.address, word);
    DispatchInstruction(builder.insn.opcode->id, builder);
    builder.resolve_floats();
    return text_;
  }

  // The same with another instruction behind it in guest memory.
  std::string EmitBefore(u32 next, u32 word, u32 offset = 0) {
    std::vector<u8> data(kSize + 4);
    for (u32 i = 0; i < 4; ++i) data[offset + 4 + i] = static_cast<u8>(next >> (24 - 8 * i));
    view_.sections.assign(1, {"", kStart, std::move(data), true});
    return Emit(word, offset);
  }
};

}  // namespace qel::codegen
