#pragma once

#include <qel/ppc.h>

#include "oracle/guest_state.h"
#include "oracle/trials.h"

namespace qel::oracle {

// One generated function: the words of a trial and their C++ form. The library of generated
// functions exports an array of these as "oracle_functions", closed by one without a function.
struct RecompiledWords {
  Words words;
  PPCFunc* function;
};

// Runs a generated function on the registers and the memory of a state.
GuestState RunRecompiled(PPCFunc* function, const GuestState& before);

// Whether the recompiler has a C++ form for the words.
bool HasEmitter(const Words& words);

// The C++ source of such a library, for every instruction that the recompiler knows.
std::string WriteFunctions(u64 seed);

}  // namespace qel::oracle
