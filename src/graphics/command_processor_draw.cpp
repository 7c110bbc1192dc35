/*
 * Handles the packets that end in a call to the back end. The words of a draw packet are written
 * to registers, and the draw is then described from those registers rather than from the packet.
 * Shader loads find the microcode in guest memory or inside the packet and make the result active
 * for its stage. A false result reports a malformed packet, while a draw that the back end refuses
 * still counts as executed.
 */
#include <qel/chrono/clock.h>
#include <qel/logging.h>
#include <qel/perf/counter.h>
#include <qel/perf/zone.h>

#include "graphics/command_processor.h"
#include "graphics/flags.h"
#include "graphics/packet_disassembler.h"
#include "graphics/util/guest_memory.h"

// The packets that reach the back end: draws, shader loads and the swap.

namespace qel::graphics {

using pm4::Header;
using pm4::ReadWord;

namespace {

// Both shader packets give the size in words in the low 16 bits, so 65535 words is the most they
// can ask for.
constexpr u32 kUcodeSizeMask = 0xFFFF;

}  // namespace

bool CommandProcessor::ExecuteDraw(Reader& reader, Header header) {
  const auto name = [&] { return GetPacketTypeInfo(header).name; };
  u32 words_left = header.payload_words();
  // The handler table promises one word, which this opcode spends on the token, so words_left has
  // to guard the reads that follow.
  if (header.type3.opcode == pm4::Opcode::kDrawIndx) {
    ReadWord(reader);  // the visibility query token
    --words_left;
  }
  const auto read_register = [&](reg::Index index) {
    if (words_left == 0) {
      QEL_LOG_ERROR(log::gpu, "{}: Packet too small, can't read {}", name(),
                    RegisterFile::GetRegisterInfo(index)->name);
      return false;
    }
    --words_left;
    WriteRegister(index, ReadWord(reader));
    return true;
  };

  if (!read_register(reg::kVGT_DRAW_INITIATOR)) return false;
  switch (register_file_->Get<reg::VGT_DRAW_INITIATOR>().source_select) {
    case xenos::SourceSelect::kDMA: {
      if (!read_register(reg::kVGT_DMA_BASE) || !read_register(reg::kVGT_DMA_SIZE)) return false;
      const IndexBufferInfo index_buffer = GetIndexBufferInfo();
      Draw(header, &index_buffer);
      break;
    }
    case xenos::SourceSelect::kImmediate:
      QEL_LOG_ERROR(log::gpu,
                    "{}: Using immediate vertex indices, which are not supported yet. Report the "
                    "game to Pellandra developers!",
                    name());
      break;
    case xenos::SourceSelect::kAutoIndex:
      Draw(header, nullptr);
      break;
  }
  return true;
}

IndexBufferInfo CommandProcessor::GetIndexBufferInfo() const {
  const auto initiator = register_file_->Get<reg::VGT_DRAW_INITIATOR>();
  const auto size = register_file_->Get<reg::VGT_DMA_SIZE>();
  const u32 index_size = xenos::IndexSize(initiator.index_size);
  // The address is rounded down to a whole index: with 2-byte indices 0x1003 becomes 0x1002, with
  // 4-byte ones 0x1000. The count comes from the draw initiator and the length from the DMA size,
  // so the two can differ.
  return {.format = initiator.index_size,
          .endianness = size.swap_mode,
          .count = initiator.num_indices,
          .guest_base = (*register_file_)[reg::kVGT_DMA_BASE] & ~(index_size - 1),
          .length = size_t{size.num_words} * index_size};
}

// A draw that the back end cannot do is logged, and the stream goes on.
void CommandProcessor::Draw(Header header, const IndexBufferInfo* index_buffer) {
  const RegisterFile& regs = *register_file_;
  const auto viz_query = regs.Get<reg::PA_SC_VIZ_QUERY>();
  // A draw whose visibility query discards its pixels is dropped here without an error.
  if ((viz_query.enable && viz_query.kill_pixels) || FLAGS_gpu_skip_draws_storage_()) return;

  const auto draw = regs.Get<reg::VGT_DRAW_INITIATOR>();
  const bool is_explicit = xenos::IsMajorModeExplicit(draw.major_mode, draw.prim_type);
  if (IssueDraw(draw.prim_type, draw.num_indices, index_buffer, is_explicit)) return;
  QEL_LOG_ERROR(log::gpu,
                "{}({}, {}, {}): Failed in backend (major_mode={}, explicit_major={}, "
                "path_select={}, tess_mode={}, edram_mode={})",
                GetPacketTypeInfo(header).name, u32(draw.num_indices), u32(draw.prim_type),
                u32(draw.source_select), u32(draw.major_mode), u32(is_explicit),
                u32(regs.Get<reg::VGT_OUTPUT_PATH_CNTL>().path_select),
                u32(regs.Get<reg::VGT_HOS_CNTL>().tess_mode),
                u32(regs.Get<reg::RB_MODECONTROL>().edram_mode));
}

bool CommandProcessor::ActivateShader(u32 type, u32 guest_address, const u32* ucode,
                                      u32 dword_count) {
  // ExecuteImLoad passes two bits and ExecuteImLoadImmediate a whole word, so values outside the
  // two stages can arrive. They leave the active shaders as they were.
  const xenos::ShaderType stage{type};
  if (stage != xenos::ShaderType::kVertex && stage != xenos::ShaderType::kPixel) {
    QEL_LOG_ERROR(log::gpu, "The shader at {:08X} has the invalid type {}", guest_address, type);
    return false;
  }
  Shader*& active =
      stage == xenos::ShaderType::kVertex ? active_vertex_shader_ : active_pixel_shader_;
  active = LoadShader(stage, guest_address, ucode, dword_count);
  return true;
}

bool CommandProcessor::ExecuteImLoad(Reader& reader, Header header) {
  constexpr u32 kTypeMask = 3;
  // The low two bits of the address hold the type: 0x1A2B3C01 is type 1 at 0x1A2B3C00.
  const u32 address_and_type = ReadWord(reader);
  const u32 address = address_and_type & ~kTypeMask;
  const u32 size = ReadWord(reader) & kUcodeSizeMask;
  if (FLAGS_gpu_skip_draws_storage_()) return true;
  const u32* const ucode = TranslatePhysicalRange<u32>(*memory_, address, size, "A shader");
  return ucode && ActivateShader(address_and_type & kTypeMask, address, ucode, size);
}

bool CommandProcessor::ExecuteImLoadImmediate(Reader& reader, Header header) {
  const u32 type = ReadWord(reader);
  const u32 size = ReadWord(reader) & kUcodeSizeMask;
  // The handler table requires two words, so the subtraction cannot wrap. A packet of 10 payload
  // words has room for 8 words of microcode, and a size of 9 is refused.
  if (const u32 available = header.payload_words() - 2; size > available) {
    QEL_LOG_ERROR(log::gpu, "An inline shader has {} words, but its packet holds only {}", size,
                  available);
    return false;
  }
  if (FLAGS_gpu_skip_draws_storage_()) return true;

  const u32* ucode = reinterpret_cast<const u32*>(reader.buffer() + reader.read_offset());
  // An inline shader comes without a guest address, so the low 32 bits of its host address take
  // that place. They are taken before ucode may be pointed at wrapped_ucode_, which all wrapped
  // shaders share.
  const auto identifier = static_cast<u32>(reinterpret_cast<uintptr_t>(ucode));
  // A second part means that the microcode runs past the end of the ring and continues at its
  // start, but LoadShader needs it in one piece.
  if (reader.BeginRead(size * sizeof(u32)).second_length) {
    wrapped_ucode_.resize(size);
    reader.Read(reinterpret_cast<u8*>(wrapped_ucode_.data()), size * sizeof(u32));
    ucode = wrapped_ucode_.data();
  }
  return ActivateShader(type, identifier, ucode, size);
}

bool CommandProcessor::ExecuteSwap(Reader& reader, Header header) {
  ReadWord(reader);  // the signature
  const u32 frontbuffer = ReadWord(reader);
  const u32 width = ReadWord(reader);
  const u32 height = ReadWord(reader);

  const u64 now = chrono::Clock::QueryHostTickCount();
  // The first swap has no interval to measure, and now > last keeps the divisor above zero. At
  // 10,000,000 ticks per second, 166,667 ticks give 16,666 microseconds and, rounded down, 59
  // frames per second.
  if (const u64 last = std::exchange(last_swap_ticks_, now); last != 0 && now > last) {
    const u64 frequency = chrono::Clock::QueryHostTickFrequency();
    perf::SetCounter(perf::CounterId::kFrameTimeUs, (now - last) * 1'000'000 / frequency);
    perf::SetCounter(perf::CounterId::kFps, frequency / (now - last));
  }
  QEL_PROFILE_FRAME();
  perf::ResetFrameCounters();
  perf::WriteCsvFrame();

  IssueSwap(frontbuffer, width, height);
  increment_counter();
  return true;
}

}  // namespace qel::graphics
