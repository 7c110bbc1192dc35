#include "audio/xma/xma_register_file.h"

#include <fmt/core.h>

namespace qel::audio {
namespace {

using namespace xma_register;

struct NamedRegister {
  u32 index;
  const char* name;
};

constexpr NamedRegister kSingleRegisters[] = {
    {kContextArrayAddress, "ContextArrayAddress"},
    {kCurrentContextIndex, "CurrentContextIndex"},
    {kNextContextIndex, "NextContextIndex"},
};

constexpr NamedRegister kGroups[] = {
    {0x610, "Unknown610"}, {0x620, "Unknown620"}, {kKick, "Kick"},
    {0x660, "Unknown660"}, {kLock, "Lock"},       {kClear, "Clear"},
};

}  // namespace

std::optional<XmaRegisterInfo> XmaRegisterFile::GetRegisterInfo(u32 index) {
  for (const NamedRegister& single : kSingleRegisters) {
    if (index == single.index) return XmaRegisterInfo{single.name};
  }
  for (const NamedRegister& group : kGroups) {
    const u32 member = index - group.index;
    if (member < kGroupSize) return XmaRegisterInfo{fmt::format("Context{}{}", member, group.name)};
  }
  return std::nullopt;
}

}  // namespace qel::audio
