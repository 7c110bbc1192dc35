/*
 * Lets a guest create, set up, run and query the contexts of the XMA decoder. Starting, stopping
 * and clearing take the record's address to an index in the decoder's table and from there to a
 * bit in a command register. The setters and getters instead work on the record in guest memory
 * and never ask for the decoder. Setting up a context leaves its buffers invalid, so marking them
 * valid takes separate calls afterwards.
 */
#include <qel/ppc/export.h>
#include <qel/status.h>

#include "audio/xma/xma_context_data.h"
#include "audio/xma/xma_decoder.h"
#include "kernel/guest_access.h"
#include "kernel/xboxkrnl/audio.h"
#include "kernel/xboxkrnl/audio_records.h"

// A title names an XMA context by the address of its record. These exports edit the record and
// write the decoder's registers, as the title could itself.

namespace qel::kernel::xboxkrnl {
namespace {

using audio::XMA_CONTEXT_DATA;
using audio::XmaDecoder;
namespace xma_register = audio::xma_register;
using Context = MappedPtr<be_u32>;

// Null without an audio system, and callers allow for that. Where a context id was found first,
// the decoder is known to exist and is used without another check.
XmaDecoder* GetDecoder() {
  const audio::AudioSystem* audio = GetAudioSystem();
  return audio ? audio->xma_decoder() : nullptr;
}

// Returns -1 if the address is not in the decoder's table.
int GetContextId(Context context) {
  const XmaDecoder* decoder = GetDecoder();
  return decoder ? decoder->GetContextId(context.guest_address()) : -1;
}

// Sets the context's bit in a group of command registers.
X_STATUS StoreXmaContextIndexedRegister(u32 group, Context context) {
  const int id = GetContextId(context);
  if (id < 0) return status::kInvalidParameter;
  // If a register holds 32 contexts, id 37 gives the register at group + 1 and bit 5, which is
  // 0x20.
  const u32 index = group + id / xma_register::kContextsPerRegister;
  const u32 bit = 1u << id % xma_register::kContextsPerRegister;
  // The index counts 32-bit registers, so it is scaled to bytes. The value goes in byte-swapped:
  // 0x00000020 is passed as 0x20000000.
  GetDecoder()->WriteRegister(XmaDecoder::kRegisterBase + index * sizeof(u32), byte_swap(bit));
  return status::kSuccess;
}

// Masking is not enough: the window with 4 KB pages is offset by one page. An address outside the
// windows is taken to be physical already.
u32 ToPhysical(u32 address) {
  const u32 physical = GuestMemory().GetPhysicalAddress(address);
  return physical == UINT32_MAX ? address : physical;
}

XMA_CONTEXT_DATA Load(Context context) { return XMA_CONTEXT_DATA::Load(context.host_address()); }

// The shared path of the setters. Only the address is checked for null, not whether it is in the
// decoder's table, and no register is written.
template <typename Change>
X_STATUS Update(Context context, Change change) {
  if (!context) return status::kInvalidParameter;
  XMA_CONTEXT_DATA::Update(context.host_address(), change);
  return status::kSuccess;
}

void SetLoop(XMA_CONTEXT_DATA& data, const X_XMA_LOOP_DATA& loop) {
  data.loop_start = loop.start;
  data.loop_end = loop.end;
  data.loop_count = loop.count;
  data.loop_end_subframe = loop.end_subframe;
  data.loop_start_subframe_skip = loop.start_subframe_skip;
}

}  // namespace

X_STATUS XMACreateContext_entry(be_u32* context_out) {
  if (!context_out) return status::kInvalidParameter;
  XmaDecoder* decoder = GetDecoder();
  // The value 0 means that there is no context. It reaches the guest also on failure, and a
  // missing decoder gives the same kNoMemory as an allocation that fails.
  const u32 context = decoder ? decoder->AllocateContext() : 0;
  *context_out = context;
  return context ? status::kSuccess : status::kNoMemory;
}
QEL_EXPORT(XMACreateContext)

X_STATUS XMAReleaseContext_entry(Context context) {
  XmaDecoder* decoder = GetDecoder();
  const bool released = decoder && decoder->ReleaseContext(context.guest_address());
  return released ? status::kSuccess : status::kInvalidParameter;
}
QEL_EXPORT(XMAReleaseContext)

// Leaves all three buffers invalid.
X_STATUS XMAInitializeContext_entry(Context context, const X_XMA_CONTEXT_INIT* init) {
  if (!init || GetContextId(context) < 0) return status::kInvalidParameter;
  // Starting from a fresh record means that fields which init does not supply, such as the valid
  // flags and the offsets, keep nothing from the old one.
  XMA_CONTEXT_DATA data{};
  data.input_buffer_0_ptr = ToPhysical(init->input_buffer_0);
  data.input_buffer_0_packet_count = init->input_buffer_0_packet_count;
  data.input_buffer_1_ptr = ToPhysical(init->input_buffer_1);
  data.input_buffer_1_packet_count = init->input_buffer_1_packet_count;
  data.output_buffer_ptr = ToPhysical(init->output_buffer);
  data.output_buffer_block_count = init->output_buffer_block_count;
  data.output_buffer_padding = init->output_buffer_padding;
  data.subframe_decode_count = init->subframe_decode_count;
  data.is_stereo = init->is_stereo != 0;
  data.sample_rate = init->sample_rate;
  SetLoop(data, init->loop);
  // Otherwise, a pass that still runs would write its old loop count into the new record.
  StoreXmaContextIndexedRegister(xma_register::kClear, context);
  data.Store(context.host_address());
  // The second clear comes after the new record is in place, and its status is the result of the
  // call.
  return StoreXmaContextIndexedRegister(xma_register::kClear, context);
}
QEL_EXPORT(XMAInitializeContext)

X_STATUS XMAEnableContext_entry(Context context) {
  return StoreXmaContextIndexedRegister(xma_register::kKick, context);
}
QEL_EXPORT(XMAEnableContext)

X_STATUS XMADisableContext_entry(Context context, u32 wait) {
  const X_STATUS result = StoreXmaContextIndexedRegister(xma_register::kLock, context);
  if (status::Failed(result)) return result;
  // The guest's flag is inverted here: any nonzero `wait` passes false. The lock was written
  // before this, so it has been requested even when the result is kUnsuccessful.
  const bool idle = GetDecoder()->BlockOnContext(context.guest_address(), !wait);
  return idle ? status::kSuccess : status::kUnsuccessful;
}
QEL_EXPORT(XMADisableContext)

X_STATUS XMASetLoopData_entry(Context context, const X_XMA_LOOP_DATA* loop) {
  if (!loop) return status::kInvalidParameter;
  return Update(context, [&](auto& data) { SetLoop(data, *loop); });
}
QEL_EXPORT(XMASetLoopData)

X_STATUS XMASetInputBuffer0_entry(Context context, u32 buffer, u32 packet_count) {
  // Address and count change in one update. The valid flag stays as it is; XMASetInputBuffer0Valid
  // sets it.
  return Update(context, [&](auto& data) {
    data.input_buffer_0_ptr = ToPhysical(buffer);
    data.input_buffer_0_packet_count = packet_count;
  });
}
QEL_EXPORT(XMASetInputBuffer0)

X_STATUS XMASetInputBuffer1_entry(Context context, u32 buffer, u32 packet_count) {
  return Update(context, [&](auto& data) {
    data.input_buffer_1_ptr = ToPhysical(buffer);
    data.input_buffer_1_packet_count = packet_count;
  });
}
QEL_EXPORT(XMASetInputBuffer1)

u32 XMAIsInputBuffer0Valid_entry(Context context) { return Load(context).input_buffer_0_valid; }
QEL_EXPORT(XMAIsInputBuffer0Valid)

X_STATUS XMASetInputBuffer0Valid_entry(Context context) {
  // The setters for the valid flags only write 1. Among these exports, just XMAInitializeContext
  // takes a flag back, by replacing the record.
  return Update(context, [](auto& data) { data.input_buffer_0_valid = 1; });
}
QEL_EXPORT(XMASetInputBuffer0Valid)

u32 XMAIsInputBuffer1Valid_entry(Context context) { return Load(context).input_buffer_1_valid; }
QEL_EXPORT(XMAIsInputBuffer1Valid)

X_STATUS XMASetInputBuffer1Valid_entry(Context context) {
  return Update(context, [](auto& data) { data.input_buffer_1_valid = 1; });
}
QEL_EXPORT(XMASetInputBuffer1Valid)

u32 XMAIsOutputBufferValid_entry(Context context) { return Load(context).output_buffer_valid; }
QEL_EXPORT(XMAIsOutputBufferValid)

X_STATUS XMASetOutputBufferValid_entry(Context context) {
  return Update(context, [](auto& data) { data.output_buffer_valid = 1; });
}
QEL_EXPORT(XMASetOutputBufferValid)

u32 XMAGetInputBufferReadOffset_entry(Context context) {
  // The record has one read offset for the input side, not one for each input buffer.
  return Load(context).input_buffer_read_offset;
}
QEL_EXPORT(XMAGetInputBufferReadOffset)

X_STATUS XMASetInputBufferReadOffset_entry(Context context, u32 offset) {
  return Update(context, [&](auto& data) { data.input_buffer_read_offset = offset; });
}
QEL_EXPORT(XMASetInputBufferReadOffset)

u32 XMAGetOutputBufferReadOffset_entry(Context context) {
  return Load(context).output_buffer_read_offset;
}
QEL_EXPORT(XMAGetOutputBufferReadOffset)

X_STATUS XMASetOutputBufferReadOffset_entry(Context context, u32 offset) {
  return Update(context, [&](auto& data) { data.output_buffer_read_offset = offset; });
}
QEL_EXPORT(XMASetOutputBufferReadOffset)

u32 XMAGetOutputBufferWriteOffset_entry(Context context) {
  // The write offset can be read but not set through these exports, apart from its reset in
  // XMAInitializeContext.
  return Load(context).output_buffer_write_offset;
}
QEL_EXPORT(XMAGetOutputBufferWriteOffset)

u32 XMAGetPacketMetadata_entry(Context context) { return Load(context).packet_metadata; }
QEL_EXPORT(XMAGetPacketMetadata)

}  // namespace qel::kernel::xboxkrnl
