/*
 * Feeds single command packets to the disassembler and compares its description with a table: the
 * name, the length, the register writes or other actions, and the kind. Packets are given as
 * big-endian words, as the guest stores them. A malformed packet must still yield its name and
 * length, though DisassemblePacket returns false.
 */
#include "graphics/packet_disassembler.h"

#include <catch2/catch_test_macros.hpp>

namespace qel::graphics {
namespace {

PacketAction Write(u32 index, u32 value) {
  return {PacketAction::Type::kRegisterWrite, index, value};
}

// In a type 0 header, 0x00012000 means two values from register 0x2000 on; bit 15, as in
// 0x0001A000, sends both to the same register. Type 1 holds two register indices of 11 bits. In
// type 3, 0xC0012D00 is opcode 0x2D with two words after the header.
TEST_CASE("packets are described without being executed") {
  // A load takes its values from guest memory, which the disassembler does not read, so the
  // actions name the registers with this placeholder.
  constexpr u32 kUnknown = PacketAction::kUnknownValue;
  const struct {
    std::vector<be_u32> words;
    std::string_view name;
    // For constants, a type in bits 16 to 23 selects the register bank: 0x00040100 is type 4,
    // index 0x100, and gives 0x2000 + 0x100 = 0x2100. Type 5 is invalid and yields no action.
    std::vector<PacketAction> actions;
    bool valid = true;
    PacketKind kind = PacketKind::kGeneral;
  } cases[] = {
      {{0x00012000, 5, 6}, "PM4_TYPE0", {Write(0x2000, 5), Write(0x2001, 6)}},
      {{0x0001A000, 5, 6}, "PM4_TYPE0", {Write(0x2000, 5), Write(0x2000, 6)}},
      {{0x40000000 | 0x579 << 11 | 0x578, 5, 6}, "PM4_TYPE1", {Write(0x578, 5), Write(0x579, 6)}},
      {{0x80000000}, "PM4_TYPE2"},
      {{0xC0012D00, 0x00040100, 0x3F800000}, "PM4_SET_CONSTANT", {Write(0x2100, 0x3F800000)}},
      {{0xC0012D00, 0x00050100, 1}, "PM4_SET_CONSTANT", {}, false},
      {{0xC0022F00, 0x1000, 0x00010006, 0x7F010002},
       "PM4_LOAD_ALU_CONSTANT",
       {Write(0x4806, kUnknown), Write(0x4807, kUnknown)}},
      {{0xC0002F00, 0x1000}, "PM4_LOAD_ALU_CONSTANT", {}, false},
      {{0xC0015500, 0x4900, 7}, "PM4_SET_CONSTANT2", {Write(0x4900, 7)}},
      {{0xC0006200, 9}, "PM4_SET_BIN_SELECT_LO", {{PacketAction::Type::kSetBinSelect, 0, 9}}},
      {{0xC0003D00, 0}, "PM4_TYPE3_UNKNOWN"},
      {{0xC0003600, 0}, "PM4_DRAW_INDX_2", {}, true, PacketKind::kDraw},
      {{0xC0006400, 0}, "PM4_PL_SWAP", {}, true, PacketKind::kSwap},
  };
  for (const auto& [words, name, actions, valid, kind] : cases) {
    INFO(std::hex << words[0].get());
    const auto* const packet = reinterpret_cast<const u32*>(words.data());
    PacketInfo info;
    CHECK(DisassemblePacket(packet, info) == valid);
    CHECK(info.type_info->name == name);
    // The count includes the header word.
    CHECK(info.count == words.size());
    CHECK(info.actions == actions);
    CHECK(GetPacketKind(packet) == kind);
  }
}

}  // namespace
}  // namespace qel::graphics
