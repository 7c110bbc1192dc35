/*
 * Decodes the guest's packets and runs those that move data between the stream, the registers and
 * guest memory. ExecutePacket reads a header, checks that the payload is there and branches on the
 * packet type; type 3 packets go through a table from opcode to handler. An indirect buffer calls
 * back into the same decoder, so buffers nest as host calls and share the depth count and the flag
 * that leaves them. A false result ends the buffer that holds the packet, and the buffer around it
 * carries on.
 */
#include <qel/logging.h>

#include "graphics/command_processor.h"
#include "graphics/util/guest_memory.h"

// Decoding packets, and the handlers that only move data.

namespace qel::graphics {

using pm4::Header;
using pm4::Opcode;
using pm4::ReadWord;

namespace {

// Each level is a nested chain of host calls, so this also bounds the stack that the command
// thread uses for them.
constexpr u32 kMaxIndirectDepth = 64;
constexpr u32 kUninitializedMemory = 0xCDCDCDCD;

// Runs after the header has been read, so read_count covers the payload and what follows it. A
// header that announces 3 words needs 12 bytes; with 8 left the packet is refused before it has
// changed any state.
bool HasPayload(const memory::RingBuffer& reader, Header header) {
  const u32 payload_bytes = header.payload_words() * sizeof(u32);
  if (reader.read_count() >= payload_bytes) return true;
  QEL_LOG_ERROR(log::gpu, "ExecutePacketType{} overflow (read count {:08X}, packet count {:08X})",
                static_cast<u32>(header.type), reader.read_count(), payload_bytes);
  return false;
}

// The shift is 0 or 32. Replacing the high half of 0x00000000FFFFFFFF with 1 keeps the low half
// and gives 0x00000001FFFFFFFF.
u64 ReplaceHalf(u64 value, u32 shift, u32 half) {
  return (value & ~(u64{0xFFFFFFFF} << shift)) | u64{half} << shift;
}

}  // namespace

// A handler may read `min_words` without checking. What it leaves of the packet is skipped.
struct CommandProcessor::PacketHandler {
  Opcode opcode;
  u32 min_words;
  bool (CommandProcessor::*execute)(Reader& reader, Header header);
};

const CommandProcessor::PacketHandler* CommandProcessor::FindHandler(Opcode opcode) {
  using Self = CommandProcessor;
  static constexpr PacketHandler kHandlers[] = {
      {Opcode::kNop, 1, &Self::ExecuteNop},
      {Opcode::kRegRmw, 3, &Self::ExecuteRegRmw},
      {Opcode::kDrawIndx, 1, &Self::ExecuteDraw},
      {Opcode::kVizQuery, 1, &Self::ExecuteVizQuery},
      {Opcode::kWaitForIdle, 1, &Self::ExecuteWaitForIdle},
      {Opcode::kImLoad, 2, &Self::ExecuteImLoad},
      {Opcode::kImLoadImmediate, 2, &Self::ExecuteImLoadImmediate},
      {Opcode::kSetConstant, 1, &Self::ExecuteSetConstant},
      {Opcode::kLoadAluConstant, 3, &Self::ExecuteLoadAluConstant},
      {Opcode::kDrawIndx2, 1, &Self::ExecuteDraw},
      {Opcode::kIndirectBufferPfd, 2, &Self::ExecuteIndirectBufferPacket},
      {Opcode::kInvalidateState, 1, &Self::ExecuteNop},
      {Opcode::kWaitRegMem, 5, &Self::ExecuteWaitRegMem},
      {Opcode::kMemWrite, 1, &Self::ExecuteMemWrite},
      {Opcode::kRegToMem, 2, &Self::ExecuteRegToMem},
      {Opcode::kIndirectBuffer, 2, &Self::ExecuteIndirectBufferPacket},
      {Opcode::kCondWrite, 6, &Self::ExecuteCondWrite},
      {Opcode::kEventWrite, 1, &Self::ExecuteEventWrite},
      {Opcode::kMeInit, 1, &Self::ExecuteMeInit},
      {Opcode::kSetBinMask, 2, &Self::ExecuteSetBin},
      {Opcode::kSetBinSelect, 2, &Self::ExecuteSetBin},
      {Opcode::kInterrupt, 1, &Self::ExecuteInterrupt},
      {Opcode::kSetConstant2, 1, &Self::ExecuteSetConstant2},
      {Opcode::kSetShaderConstants, 1, &Self::ExecuteSetConstant2},
      {Opcode::kEventWriteShd, 3, &Self::ExecuteEventWriteShd},
      {Opcode::kEventWriteExt, 2, &Self::ExecuteEventWriteExt},
      {Opcode::kEventWriteZpd, 1, &Self::ExecuteEventWriteZpd},
      {Opcode::kContextUpdate, 1, &Self::ExecuteContextUpdate},
      {Opcode::kSetBinMaskLo, 1, &Self::ExecuteSetBin},
      {Opcode::kSetBinMaskHi, 1, &Self::ExecuteSetBin},
      {Opcode::kSetBinSelectLo, 1, &Self::ExecuteSetBin},
      {Opcode::kSetBinSelectHi, 1, &Self::ExecuteSetBin},
      {Opcode::kSwap, 4, &Self::ExecuteSwap},
  };
  // Built at compile time, which turns the list above into a direct lookup. Opcodes that are not
  // listed stay null, and ExecutePacketType3 reports them.
  static constexpr auto kByOpcode = [] {
    std::array<const PacketHandler*, pm4::kOpcodeCount> table{};
    for (const PacketHandler& handler : kHandlers) table[u32(handler.opcode)] = &handler;
    return table;
  }();
  return kByOpcode[u32(opcode)];
}

bool CommandProcessor::ExecutePacket(Reader& reader) {
  const Header header{ReadWord(reader)};
  ++statistics_.packets;
  // A zero word counts as a whole packet without payload, so zeroed padding is stepped over word
  // by word.
  if (header.value == 0) return true;
  if (header.value == kUninitializedMemory) {
    QEL_LOG_WARN(log::gpu, "GPU packet is CDCDCDCD - probably read uninitialized memory!");
  }
  if (!HasPayload(reader, header)) return false;
  switch (header.type) {
    case pm4::PacketType::kRegisterRange:
      ExecutePacketType0(reader, header);
      return true;
    case pm4::PacketType::kRegisterPair:
      WriteRegister(header.type1.first_index, ReadWord(reader));
      WriteRegister(header.type1.second_index, ReadWord(reader));
      return true;
    case pm4::PacketType::kFiller:
      return true;
    default:
      return ExecutePacketType3(reader, header);
  }
}

void CommandProcessor::ExecutePacketType0(Reader& reader, Header header) {
  const u32 count = header.payload_words();
  statistics_.registers += count;
  // Three values for base 0x100 go to 0x100, 0x101 and 0x102, or with one_register all to 0x100,
  // in order and each as a write of its own.
  if (!header.type0.one_register) {
    return WriteRegistersFromRing(&reader, header.type0.base_index, count);
  }
  for (u32 i = 0; i < count; ++i) WriteRegister(header.type0.base_index, ReadWord(reader));
}

bool CommandProcessor::ExecutePacketType3(Reader& reader, Header header) {
  const Opcode opcode = header.type3.opcode;
  const u32 count = header.payload_words();
  // The handler gets a copy, while the real reader moves past the payload at once. A skipped
  // packet, or a handler that reads less than it was given, therefore leaves the reader at the
  // next header.
  Reader payload = reader;
  reader.AdvanceRead(count * sizeof(u32));

  // A buffer is replayed for every tile, so a predicated swap would present several times.
  if (header.type3.predicated && (opcode == Opcode::kSwap || !(bin_select_ & bin_mask_))) {
    // A bin_select_ of 1 and a bin_mask_ of 2 share no bit, so a predicated packet is passed over
    // and counts as done.
    return true;
  }
  const PacketHandler* const handler = FindHandler(opcode);
  if (!handler) {
    QEL_LOG_INFO(log::gpu, "Unimplemented GPU OPCODE: 0x{:02X}\t\tCOUNT: {}\n", u32(opcode), count);
    return false;
  }
  if (count < handler->min_words) {
    QEL_LOG_ERROR(log::gpu, "GPU packet 0x{:02X} has {} words, but needs {}", u32(opcode), count,
                  handler->min_words);
    return false;
  }
  return (this->*handler->execute)(payload, header);
}

bool CommandProcessor::ExecuteBuffer(u32 guest_address, u32 count) {
  // The loop below reads a header before it tests for more, so an empty buffer must not reach it.
  if (count == 0) return true;
  u32* const words =
      TranslatePhysicalRange<u32>(*memory_, guest_address, count, "A command buffer");
  if (!words) return false;
  // Equal offsets mean an empty ring, so the first packet is read without asking.
  Reader reader(reinterpret_cast<u8*>(words), count * sizeof(u32));
  do {
    if (!ExecutePacket(reader)) return false;
  } while (reader.read_count() != 0 && !leave_indirect_buffers_);
  // Also reached when leave_indirect_buffers_ is set, so that the levels being left do not each
  // log a failure.
  return true;
}

void CommandProcessor::ExecutePacket(u32 guest_address, u32 count) {
  if (!ExecuteBuffer(guest_address, count)) {
    QEL_LOG_ERROR(log::gpu, "**** ExecutePacket: Failed to execute packet.");
  }
}

void CommandProcessor::ExecuteIndirectBuffer(u32 guest_address, u32 count) {
  if (indirect_depth_ == kMaxIndirectDepth) {
    // Ending only this one would let a buffer that calls itself twice run 2^64 times.
    QEL_LOG_ERROR(log::gpu, "Indirect buffers are nested {} deep at {:08X}; leaving all of them",
                  kMaxIndirectDepth, guest_address);
    // Each enclosing ExecuteBuffer sees this after its current packet and stops.
    leave_indirect_buffers_ = true;
    return;
  }
  ++indirect_depth_;
  if (!ExecuteBuffer(guest_address, count)) {
    QEL_LOG_ERROR(log::gpu, "**** INDIRECT RINGBUFFER: Failed to execute packet.");
  }
  // The outermost level clears the flag once all are left, and the buffer that called it goes on
  // with its next packet.
  if (--indirect_depth_ == 0) leave_indirect_buffers_ = false;
}

// Announces the write before storing. ExecuteMemWrite, which announces its whole range at once,
// calls StoreWord directly.
void CommandProcessor::WriteWord(pm4::Address address, u32 value) {
  OnMemoryWrite(address.physical(), sizeof(value));
  StoreWord(address, value);
}

// Stores in one atomic step, so a polling guest cannot see half a word. The address itself says
// how the bytes are swapped.
void CommandProcessor::StoreWord(pm4::Address address, u32 value) {
  // The guest polls these words to learn that earlier stores are done.
  std::atomic_ref(*memory_->TranslatePhysical<u32*>(address.physical()))
      .store(xenos::GpuSwap(value, address.endian), std::memory_order_release);
}

bool CommandProcessor::ExecuteNop(Reader& reader, Header header) { return true; }

bool CommandProcessor::ExecuteWaitForIdle(Reader& reader, Header header) {
  QEL_LOG_INFO(log::gpu, "GPU wait for idle = {:08X}", ReadWord(reader));
  return true;
}

bool CommandProcessor::ExecuteContextUpdate(Reader& reader, Header header) {
  QEL_LOG_INFO(log::gpu, "GPU context update = {:08X}", ReadWord(reader));
  return true;
}

bool CommandProcessor::ExecuteMeInit(Reader& reader, Header header) {
  me_init_data_.resize(header.payload_words());
  for (u32& word : me_init_data_) word = ReadWord(reader);
  return true;
}

bool CommandProcessor::ExecuteIndirectBufferPacket(Reader& reader, Header header) {
  const u32 address = ReadWord(reader) & xenos::kPhysicalAddressMask;
  const u32 count = ReadWord(reader) & 0xFFFFF;
  ++statistics_.indirect_buffers;
  ExecuteIndirectBuffer(address, count);
  // A failure inside was logged there and ended that buffer alone, so the packet that called it
  // still succeeds.
  return true;
}

bool CommandProcessor::ExecuteRegRmw(Reader& reader, Header header) {
  constexpr u32 kIndexMask = 0x1FFF;
  const RegisterFile& regs = *register_file_;
  const pm4::RmwInfo info{ReadWord(reader)};
  const auto read_operand = [&](bool from_register) {
    const u32 word = ReadWord(reader);
    return from_register ? regs[word & kIndexMask] : word;
  };
  // Each operand takes the next word, so the two reads must stay separate statements in this
  // order. With masks 0xFFFF0000 and 0x42, a register holding 0x12345678 becomes 0x12340042.
  const u32 and_mask = read_operand(info.and_from_register);
  const u32 or_mask = read_operand(info.or_from_register);
  WriteRegister(info.index, (regs[info.index] & and_mask) | or_mask);
  return true;
}

bool CommandProcessor::ExecuteSetConstant(Reader& reader, Header header) {
  // A target without a register is ignored rather than treated as an error. The count leaves out
  // the target word and may be 0.
  if (const auto first = pm4::ConstantTarget{ReadWord(reader)}.first_register()) {
    WriteRegistersFromRing(&reader, *first, header.payload_words() - 1);
  }
  return true;
}

bool CommandProcessor::ExecuteSetConstant2(Reader& reader, Header header) {
  const u32 first = ReadWord(reader) & 0xFFFF;
  WriteRegistersFromRing(&reader, first, header.payload_words() - 1);
  return true;
}

// The packet holds the address, target and count, while the values lie in guest memory. A target
// without a register is ignored, but a block that does not fit ends the buffer.
bool CommandProcessor::ExecuteLoadAluConstant(Reader& reader, Header header) {
  const u32 address = ReadWord(reader);
  const auto first = pm4::ConstantTarget{ReadWord(reader)}.first_register();
  const u32 count = ReadWord(reader) & pm4::kLoadConstantCountMask;
  if (!first) return true;
  const u32* const values =
      TranslatePhysicalRange<u32>(*memory_, address, count, "A constant block");
  if (values) WriteRegistersFromMem(*first, values, count);
  return values != nullptr;
}

bool CommandProcessor::ExecuteMemWrite(Reader& reader, Header header) {
  pm4::Address address{ReadWord(reader)};
  const u32 count = header.payload_words() - 1;
  // The whole range is checked before the first store, so a packet that does not fit writes
  // nothing. With 5 payload words, 4 values or 16 bytes are announced in one call and then stored.
  if (!TranslatePhysicalRange<u32>(*memory_, address.physical(), count, "A memory write")) {
    return false;
  }
  OnMemoryWrite(address.physical(), count * sizeof(u32));
  for (u32 i = 0; i < count; ++i, ++address.word_index) StoreWord(address, ReadWord(reader));
  return true;
}

bool CommandProcessor::ExecuteRegToMem(Reader& reader, Header header) {
  const u32 value = ReadRegister(ReadWord(reader));
  WriteWord({ReadWord(reader)}, value);
  return true;
}

bool CommandProcessor::ExecuteSetBin(Reader& reader, Header header) {
  const Opcode opcode = header.type3.opcode;
  const bool is_mask = opcode == Opcode::kSetBinMask || opcode == Opcode::kSetBinMaskLo ||
                       opcode == Opcode::kSetBinMaskHi;
  const bool low_only = opcode == Opcode::kSetBinMaskLo || opcode == Opcode::kSetBinSelectLo;
  const bool high_only = opcode == Opcode::kSetBinMaskHi || opcode == Opcode::kSetBinSelectHi;
  u64& bins = is_mask ? bin_mask_ : bin_select_;
  // The two-word forms carry the high half first: 1 and 2 give 0x0000000100000002. The one-word
  // forms skip the read for the half that they keep.
  if (!low_only) bins = ReplaceHalf(bins, 32, ReadWord(reader));
  if (!high_only) bins = ReplaceHalf(bins, 0, ReadWord(reader));
  return true;
}

}  // namespace qel::graphics
