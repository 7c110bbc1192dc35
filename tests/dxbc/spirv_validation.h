#pragma once

#include <qel/types.h>

#include <span>
#include <spirv-tools/libspirv.hpp>
#include <string>

namespace qel::test {

// What spirv-val says about a module for Vulkan 1.3; empty for a valid one.
inline std::string SpirvErrors(std::span<const u32> words) {
  std::string errors;
  spvtools::SpirvTools tools(SPV_ENV_VULKAN_1_3);
  tools.SetMessageConsumer([&](spv_message_level_t, const char*, const spv_position_t&,
                               const char* text) { errors += text; });
  if (!tools.Validate(words.data(), words.size()) && errors.empty()) errors = "invalid";
  return errors;
}

}  // namespace qel::test
