#pragma once

#include "ucode/line_reader.h"

namespace qel::ucode_tool {

// Encodes the fetch instructions of one program, in order.
class FetchAssembler {
 public:
  // Reads what follows the name. Nothing when `name` is not that of a fetch instruction.
  std::optional<graphics::ucode::InstructionWords> Assemble(std::string_view name,
                                                            Predicate predicate,
                                                            LineReader& reader);

 private:
  graphics::ucode::VertexFetchInstruction ReadVertexFetch(bool is_mini, LineReader& reader);

  // The text of a mini fetch has no constant, but translated code takes the byte order from it.
  u32 last_full_fetch_slot_ = 0;
};

}  // namespace qel::ucode_tool
