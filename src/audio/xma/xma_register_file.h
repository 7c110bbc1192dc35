#pragma once

#include <qel/types.h>

#include <array>
#include <atomic>
#include <optional>
#include <string>

namespace qel::audio {

// Register indices. A command is a group of ten registers with one bit per context.
namespace xma_register {
inline constexpr u32 kContextArrayAddress = 0x600;
inline constexpr u32 kCurrentContextIndex = 0x606;
inline constexpr u32 kNextContextIndex = 0x607;
inline constexpr u32 kKick = 0x650;
inline constexpr u32 kLock = 0x690;
inline constexpr u32 kClear = 0x6A0;

inline constexpr u32 kGroupSize = 10;
inline constexpr u32 kContextsPerRegister = 32;
}  // namespace xma_register

struct XmaRegisterInfo {
  std::string name;
};

// The values are in host byte order.
class XmaRegisterFile {
 public:
  static constexpr u32 kRegisterCount = 0x4000;

  static std::optional<XmaRegisterInfo> GetRegisterInfo(u32 index);

  std::atomic<u32>& operator[](u32 index) { return values_[index]; }

 private:
  std::array<std::atomic<u32>, kRegisterCount> values_{};
};

}  // namespace qel::audio
