/*
 * Runs scenes through the command processor with a graphics system that records instead of
 * drawing, and gives tests direct access to its recorder and registers.
 */
#pragma once

#include <qel/thread/thread.h>

#include <algorithm>
#include <catch2/catch_test_macros.hpp>

#include "gpureplay/replay.h"
#include "graphics/recording_gpu.h"

namespace qel::graphics::test {

// Scenes on the recording back end, with its real threads.
struct RecordingFixture : gpureplay::Replay {
  explicit RecordingFixture(u32 ring_size_log2 = 14)
      : Replay({.graphics_system = std::make_unique<RecordingGraphicsSystem>(),
                .ring_size_log2 = ring_size_log2}) {}

  // How many messages contain the text.
  size_t Logged(std::string_view text) const {
    return std::ranges::count_if(Messages(spdlog::level::trace), [&](const std::string& message) {
      return message.contains(text);
    });
  }

  // The cast holds because the constructor passed in exactly this type. The two members below are
  // initialized from it, so it has to stay first.
  RecordingGraphicsSystem& gpu = static_cast<RecordingGraphicsSystem&>(graphics_system());
  RecordingCommandProcessor& recorder = gpu.recorder();
  RegisterFile& regs = *gpu.register_file();
};

// Polls every millisecond without a time limit, so a condition that never comes true hangs the
// test.
template <typename Condition>
void WaitUntil(Condition condition) {
  while (!condition()) thread::Sleep(std::chrono::milliseconds(1));
}

}  // namespace qel::graphics::test
