#pragma once

#include <vector>

#include "graphics/packets.h"

// Describes PM4 packets without executing them. `packet` points to big-endian words: a header and
// the whole payload that it announces.
namespace qel::graphics {

enum class PacketKind : u32 { kGeneral, kDraw, kSwap };

struct PacketTypeInfo {
  PacketKind kind;
  const char* name;
};

struct PacketAction {
  enum class Type : u32 { kRegisterWrite, kSetBinMask, kSetBinSelect };
  // Stands for the value of a register that is loaded from guest memory.
  static constexpr u32 kUnknownValue = 0xDEADBEEF;

  bool operator==(const PacketAction&) const = default;

  Type type;
  u32 register_index;
  u64 value;
};

struct PacketInfo {
  const PacketTypeInfo* type_info = nullptr;
  bool predicated = false;
  u32 count = 0;  // words, including the header
  std::vector<PacketAction> actions;
};

const PacketTypeInfo& GetPacketTypeInfo(pm4::Header header);
PacketKind GetPacketKind(const u32* packet);

// False for a malformed packet, of which only the name, the predicate and the size are filled in.
bool DisassemblePacket(const u32* packet, PacketInfo& info);

}  // namespace qel::graphics
