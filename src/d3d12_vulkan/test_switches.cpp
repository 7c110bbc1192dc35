/*
 * Parses the test switches from one environment variable, splitting it at commas and each word at
 * its first equals sign.
 */
#include "d3d12_vulkan/test_switches.h"

#include <qel/logging.h>
#include <qel/platform/env.h>

#include <charconv>
#include <ranges>

namespace qel::d3d12_vulkan {

std::optional<TestSwitches> TestSwitches::Read() {
  const std::optional<std::string> text = platform::env::get("QEL_D3D12_TEST");
  if (!text) return std::nullopt;

  TestSwitches switches;
  for (const auto part : std::views::split(*text, ',')) {
    const std::string_view word(part.begin(), part.end());
    const std::string_view name = word.substr(0, word.find('='));
    const auto read_number = [&](std::optional<u64>& number) {
      // Zero stands unless a number can be read: "lose_device" gives 0 and "lose_device=3" gives
      // 3. Either way the optional is set, which marks the switch as present.
      number = 0;
      if (name != word)
        std::from_chars(word.data() + name.size() + 1, word.data() + word.size(), *number);
    };
    if (name == "validate") {
      switches.validate = true;
    } else if (name == "validate_sync") {
      switches.validate_sync = true;
    } else if (name == "unfit_adapter") {
      switches.unfit_adapter = true;
    } else if (name == "deny_unaligned_blocks") {
      switches.deny_unaligned_blocks = true;
    } else if (name == "no_sparse_buffers") {
      switches.no_sparse_buffers = true;
    } else if (name == "fail_pipelines") {
      switches.fail_pipelines = true;
    } else if (name == "lose_device") {
      read_number(switches.lose_device);
    } else if (name == "video_memory") {
      read_number(switches.video_memory);
    } else if (!name.empty()) {
      // A misspelt switch is fatal, or a test would run without the condition it asked for. Empty
      // words, as after a trailing comma, are skipped.
      QEL_FATAL("QEL_D3D12_TEST has the unknown switch '{}'", word);
    }
  }
  return switches;
}

}  // namespace qel::d3d12_vulkan
