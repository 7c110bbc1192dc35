#pragma once

#include <qel/ppc.h>

#include <vector>

#include "codegen/instructions/opcode_table.h"
#include "oracle/guest_state.h"
#include "oracle/trials.h"

namespace qel::oracle {

struct Trial {
  const codegen::Opcode* opcode;
  Words words;
  PPCFunc* recompiled;
  GuestState before;
};

// What a guest processor makes of each trial. Emulators answer for the instructions they know; the
// console's own vector instructions are put to them as the ordinary one with the same effect, or
// answered by a model. Needs qemu-user and the runners that the build makes.
std::vector<GuestState> AskProcessor(const std::vector<Trial>& trials);

}  // namespace qel::oracle
