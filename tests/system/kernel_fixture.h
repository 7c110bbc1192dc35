/*
 * Sets up a runtime in tool mode on a temporary game directory and hands out its kernel, object
 * table and memory. The members initialize in declaration order, and each needs those before it.
 */
#pragma once

#include <qel/runtime.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xmemory.h>

#include <catch2/catch_test_macros.hpp>

#include "temp_dir.h"

namespace qel::test {

// A kernel without a game.
struct KernelFixture {
  TempDir game;
  Runtime runtime{game.path(), {}, {}, {}, {}};
  const X_STATUS setup = runtime.Setup({.tool_mode = true});
  system::KernelState* const kernel = runtime.kernel_state();
  system::util::ObjectTable& table = *kernel->object_table();
  memory::Memory& memory = *kernel->memory();
};

}  // namespace qel::test
