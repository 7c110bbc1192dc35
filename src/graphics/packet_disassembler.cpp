/*
 * Turns one PM4 packet into a name, a kind, a size and the list of register writes and bin
 * settings it asks for. DisassemblePacket swaps the header to host order, looks up its table entry
 * and passes the payload on by packet type; the helpers append to the caller's PacketInfo. Nothing
 * here checks how much memory lies behind the packet pointer, so the size comes from the header
 * alone.
 */
#include "graphics/packet_disassembler.h"

#include <algorithm>
#include <span>

namespace qel::graphics {
namespace {

using pm4::Opcode;
using Payload = std::span<const be_u32>;
using enum PacketKind;

// Indexed by the numeric value of pm4::PacketType, so the order must follow that enum. The last
// entry serves commands whose opcode kByOpcode does not list, such as kVizQuery.
constexpr PacketTypeInfo kByType[] = {{kGeneral, "PM4_TYPE0"},
                                      {kGeneral, "PM4_TYPE1"},
                                      {kGeneral, "PM4_TYPE2"},
                                      {kGeneral, "PM4_TYPE3_UNKNOWN"}};

// Searched by opcode, so the order is free. An opcode that gets a draw or swap kind must be listed
// here, because the fallback entries are all kGeneral.
constexpr struct NamedOpcode {
  Opcode opcode;
  PacketTypeInfo info;
} kByOpcode[] = {
    {Opcode::kNop, {kGeneral, "PM4_NOP"}},
    {Opcode::kRegRmw, {kGeneral, "PM4_REG_RMW"}},
    {Opcode::kDrawIndx, {kDraw, "PM4_DRAW_INDX"}},
    {Opcode::kImLoad, {kGeneral, "PM4_IM_LOAD"}},
    {Opcode::kImLoadImmediate, {kGeneral, "PM4_IM_LOAD_IMMEDIATE"}},
    {Opcode::kSetConstant, {kGeneral, "PM4_SET_CONSTANT"}},
    {Opcode::kLoadAluConstant, {kGeneral, "PM4_LOAD_ALU_CONSTANT"}},
    {Opcode::kDrawIndx2, {kDraw, "PM4_DRAW_INDX_2"}},
    {Opcode::kIndirectBufferPfd, {kGeneral, "PM4_INDIRECT_BUFFER"}},
    {Opcode::kInvalidateState, {kGeneral, "PM4_INVALIDATE_STATE"}},
    {Opcode::kWaitRegMem, {kGeneral, "PM4_WAIT_REG_MEM"}},
    {Opcode::kIndirectBuffer, {kGeneral, "PM4_INDIRECT_BUFFER"}},
    {Opcode::kCondWrite, {kGeneral, "PM4_COND_WRITE"}},
    {Opcode::kEventWrite, {kGeneral, "PM4_EVENT_WRITE"}},
    {Opcode::kMeInit, {kGeneral, "PM4_ME_INIT"}},
    {Opcode::kSetBinMask, {kGeneral, "PM4_TYPE3_0x50"}},
    {Opcode::kSetBinSelect, {kGeneral, "PM4_TYPE3_0x51"}},
    {Opcode::kInterrupt, {kGeneral, "PM4_INTERRUPT"}},
    {Opcode::kSetConstant2, {kGeneral, "PM4_SET_CONSTANT2"}},
    {Opcode::kSetShaderConstants, {kGeneral, "PM4_SET_SHADER_CONSTANTS"}},
    {Opcode::kEventWriteShd, {kGeneral, "PM4_EVENT_WRITE_SHD"}},
    {Opcode::kEventWriteExt, {kGeneral, "PM4_EVENT_WRITE_EXT"}},
    {Opcode::kSetBinMaskLo, {kGeneral, "PM4_SET_BIN_MASK_LO"}},
    {Opcode::kSetBinMaskHi, {kGeneral, "PM4_SET_BIN_MASK_HI"}},
    {Opcode::kSetBinSelectLo, {kGeneral, "PM4_SET_BIN_SELECT_LO"}},
    {Opcode::kSetBinSelectHi, {kGeneral, "PM4_SET_BIN_SELECT_HI"}},
    {Opcode::kSwap, {kSwap, "PM4_PL_SWAP"}},
};

void AddWrite(PacketInfo& info, u32 index, u32 value) {
  info.actions.push_back({PacketAction::Type::kRegisterWrite, index, value});
}

// Reading each be_u32 into a u32 gives the value in host order.
void AddWrites(PacketInfo& info, u32 first_index, Payload values) {
  for (const u32 value : values) AddWrite(info, first_index++, value);
}

// Header 0x00020100 announces three words for registers 0x100 to 0x102. With bit 15 set,
// 0x00028100, all three go to 0x100 and are recorded in stream order.
void DisassembleType0(pm4::Header header, Payload payload, PacketInfo& info) {
  if (!header.type0.one_register) return AddWrites(info, header.type0.base_index, payload);
  for (const u32 value : payload) AddWrite(info, header.type0.base_index, value);
}

// The payload has at least one word, since the header stores the count minus one, so payload[0]
// needs no size check. Opcodes without a case count as well formed and add no actions.
bool DisassembleType3(pm4::Header header, Payload payload, PacketInfo& info) {
  info.predicated = header.type3.predicated;
  switch (header.type3.opcode) {
    case Opcode::kSetConstant: {
      // The target 0x00040005 means block 4, index 5, which is kRB_SURFACE_INFO + 5. Blocks above
      // 4 have no base register and make the packet malformed.
      const auto first = pm4::ConstantTarget{payload[0]}.first_register();
      if (first) AddWrites(info, *first, payload.subspan(1));
      return first.has_value();
    }
    case Opcode::kLoadAluConstant:
      // The target is in the second word and the count in the third, so a shorter payload cannot
      // be decoded.
      if (payload.size() < 3) return false;
      if (const auto first = pm4::ConstantTarget{payload[1]}.first_register()) {
        for (u32 i = 0; i < (payload[2] & pm4::kLoadConstantCountMask); ++i) {
          AddWrite(info, *first + i, PacketAction::kUnknownValue);
        }
      }
      return true;
    case Opcode::kSetConstant2:
    case Opcode::kSetShaderConstants:
      // Here the first word holds a plain register index in its low 16 bits, not a block and an
      // index.
      AddWrites(info, payload[0] & 0xFFFF, payload.subspan(1));
      return true;
    case Opcode::kSetBinMaskLo:
      info.actions.push_back({PacketAction::Type::kSetBinMask, 0, payload[0]});
      return true;
    case Opcode::kSetBinSelectLo:
      info.actions.push_back({PacketAction::Type::kSetBinSelect, 0, payload[0]});
      return true;
    default:
      return true;
  }
}

}  // namespace

// The result refers to a constant table, so callers may keep its address.
const PacketTypeInfo& GetPacketTypeInfo(pm4::Header header) {
  if (header.type == pm4::PacketType::kCommand) {
    const auto named =
        std::ranges::find(kByOpcode, Opcode{header.type3.opcode}, &NamedOpcode::opcode);
    // Without a match, control falls through to the entry for the packet type.
    if (named != std::end(kByOpcode)) return named->info;
  }
  return kByType[static_cast<u32>(header.type)];
}

// Reads only the header word, so the payload need not be present.
PacketKind GetPacketKind(const u32* packet) { return GetPacketTypeInfo({byte_swap(*packet)}).kind; }

bool DisassemblePacket(const u32* packet, PacketInfo& info) {
  const pm4::Header header{byte_swap(*packet)};
  const Payload payload(reinterpret_cast<const be_u32*>(packet + 1), header.payload_words());
  // Replacing the whole struct drops the actions of an earlier packet, so callers can reuse one
  // PacketInfo. The count is 1 for a filler and 3 for a register pair.
  info = {.type_info = &GetPacketTypeInfo(header), .count = 1 + header.payload_words()};
  switch (header.type) {
    case pm4::PacketType::kRegisterRange:
      DisassembleType0(header, payload, info);
      return true;
    case pm4::PacketType::kRegisterPair:
      AddWrite(info, header.type1.first_index, payload[0]);
      AddWrite(info, header.type1.second_index, payload[1]);
      return true;
    case pm4::PacketType::kFiller:
      return true;
    default:
      return DisassembleType3(header, payload, info);
  }
}

}  // namespace qel::graphics
