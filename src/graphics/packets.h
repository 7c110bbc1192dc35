#pragma once

#include <qel/graphics/xenos.h>
#include <qel/memory/byte_order.h>
#include <qel/memory/ring_buffer.h>

#include <optional>

#include "graphics/register_indices.h"

// The PM4 command stream: big-endian words, each packet a header and its payload.
namespace qel::graphics::pm4 {

enum class PacketType : u32 { kRegisterRange, kRegisterPair, kFiller, kCommand };

enum class Opcode : u32 {
  kNop = 0x10,
  kRegRmw = 0x21,
  kDrawIndx = 0x22,
  kVizQuery = 0x23,
  kWaitForIdle = 0x26,
  kImLoad = 0x27,
  kImLoadImmediate = 0x2B,
  kSetConstant = 0x2D,
  kLoadAluConstant = 0x2F,
  kDrawIndx2 = 0x36,
  kIndirectBufferPfd = 0x37,
  kInvalidateState = 0x3B,
  kWaitRegMem = 0x3C,
  kMemWrite = 0x3D,
  kRegToMem = 0x3E,
  kIndirectBuffer = 0x3F,
  kCondWrite = 0x45,
  kEventWrite = 0x46,
  kMeInit = 0x48,
  kSetBinMask = 0x50,
  kSetBinSelect = 0x51,
  kInterrupt = 0x54,
  kSetConstant2 = 0x55,
  kSetShaderConstants = 0x56,
  kEventWriteShd = 0x58,
  kEventWriteExt = 0x5A,
  kEventWriteZpd = 0x5B,
  kContextUpdate = 0x5E,
  kSetBinMaskLo = 0x60,
  kSetBinMaskHi = 0x61,
  kSetBinSelectLo = 0x62,
  kSetBinSelectHi = 0x63,
  kSwap = xenos::kSwapOpcode,
};

constexpr u32 kOpcodeCount = 128;
constexpr u32 kMaxPayloadWords = 1 << 14;

union Header {
  u32 value;
  struct {
    u32 : 16;
    u32 count_minus_1 : 14;  // types 0 and 3
    PacketType type : 2;
  };
  struct {
    u32 base_index : 15;
    u32 one_register : 1;
  } type0;
  struct {
    u32 first_index : 11;
    u32 second_index : 11;
  } type1;
  struct {
    u32 predicated : 1;
    u32 : 7;
    Opcode opcode : 7;
  } type3;

  // The number of words that follow the header.
  u32 payload_words() const {
    switch (type) {
      case PacketType::kRegisterPair:
        return 2;
      case PacketType::kFiller:
        return 0;
      default:
        return count_minus_1 + 1;
    }
  }
};

constexpr u32 MakeType0Header(u32 base_index, u32 count) { return (count - 1) << 16 | base_index; }
constexpr u32 MakeType3Header(Opcode opcode, u32 count) {
  return 0xC0000000 | (count - 1) << 16 | static_cast<u32>(opcode) << 8;
}

// A memory operand: the low bits of the word address select the byte order.
union Address {
  u32 value;
  struct {
    xenos::Endian endian : 2;
    u32 word_index : 27;
  };

  u32 physical() const { return word_index * 4; }
};

// The destination of SET_CONSTANT and LOAD_ALU_CONSTANT.
union ConstantTarget {
  u32 value;
  struct {
    u32 index : 11;
    u32 : 5;
    u32 block : 8;
  };

  std::optional<u32> first_register() const {
    constexpr u32 kBlockBases[] = {reg::kSHADER_CONSTANT_000_X, reg::kSHADER_CONSTANT_FETCH_00_0,
                                   reg::kSHADER_CONSTANT_BOOL_000_031,
                                   reg::kSHADER_CONSTANT_LOOP_00, reg::kRB_SURFACE_INFO};
    if (block >= std::size(kBlockBases)) return std::nullopt;
    return kBlockBases[block] + index;
  }
};
constexpr u32 kLoadConstantCountMask = 0xFFF;

// The first word of WAIT_REG_MEM and COND_WRITE.
union WaitInfo {
  enum Function : u32 {
    kNever,
    kLess,
    kLessEqual,
    kEqual,
    kNotEqual,
    kGreaterEqual,
    kGreater,
    kAlways
  };

  u32 value;
  struct {
    Function function : 3;
    u32 : 1;
    u32 poll_memory : 1;
    u32 : 3;
    u32 write_memory : 1;
  };
};

// The first word of REG_RMW, which says whether the two masks are values or register indices.
union RmwInfo {
  u32 value;
  struct {
    u32 index : 13;
    u32 : 17;
    u32 or_from_register : 1;
    u32 and_from_register : 1;
  };
};

// The first word of the event packets.
union EventInitiator {
  u32 value;
  struct {
    u32 event : 6;
    u32 : 25;
    u32 write_counter : 1;  // EVENT_WRITE_SHD stores the vblank counter instead of its value
  };
};

union VizQuery {
  u32 value;
  struct {
    u32 id : 6;
    u32 : 2;
    u32 end : 1;
  };
};

// Takes the next word from a command buffer.
inline u32 ReadWord(memory::RingBuffer& reader) {
  const u32 word = memory::load_and_swap<u32>(reader.buffer() + reader.read_offset());
  reader.AdvanceRead(sizeof(u32));
  return word;
}

}  // namespace qel::graphics::pm4
