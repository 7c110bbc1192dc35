#include <qel/memory/byte_order.h>
#include <qel/ppc/export.h>
#include <qel/status.h>

// The title's side of sound: the records by which it tells the XMA decoder what to decode.

namespace qel::kernel::xboxkrnl {
namespace {

using Context = MappedPtr<be_u32>;  // sixteen words

struct Field {
  u32 word;
  u32 first_bit;
  u32 width;

  constexpr u32 mask() const { return ((1u << width) - 1) << first_bit; }
};

constexpr Field kInputBuffer0PacketCount = {0, 0, 12};
constexpr Field kInputBuffer0Valid = {0, 20, 1};
constexpr Field kInputBuffer1Valid = {0, 21, 1};
constexpr Field kOutputBufferWriteOffset = {0, 27, 5};
constexpr Field kInputBuffer1PacketCount = {1, 0, 12};
constexpr Field kOutputBufferValid = {1, 31, 1};
constexpr Field kInputBufferReadOffset = {2, 0, 26};
constexpr Field kPacketMetadata = {4, 26, 5};
constexpr u32 kInputBuffer0Word = 5;
constexpr u32 kInputBuffer1Word = 6;
constexpr Field kOutputBufferReadOffset = {9, 0, 5};

u32 Get(Context context, Field field) {
  return (context.host_address()[field.word] & field.mask()) >> field.first_bit;
}

X_STATUS Set(Context context, Field field, u32 value) {
  be_u32& word = context.host_address()[field.word];
  word = (word & ~field.mask()) | (value << field.first_bit & field.mask());
  return status::kSuccess;
}

}  // namespace

X_STATUS XMASetInputBuffer0_entry(Context context, u32 buffer, u32 packet_count) {
  context.host_address()[kInputBuffer0Word] = buffer;
  return Set(context, kInputBuffer0PacketCount, packet_count);
}
QEL_EXPORT(XMASetInputBuffer0)

X_STATUS XMASetInputBuffer1_entry(Context context, u32 buffer, u32 packet_count) {
  context.host_address()[kInputBuffer1Word] = buffer;
  return Set(context, kInputBuffer1PacketCount, packet_count);
}
QEL_EXPORT(XMASetInputBuffer1)

u32 XMAIsInputBuffer0Valid_entry(Context context) { return Get(context, kInputBuffer0Valid); }
QEL_EXPORT(XMAIsInputBuffer0Valid)

u32 XMAIsInputBuffer1Valid_entry(Context context) { return Get(context, kInputBuffer1Valid); }
QEL_EXPORT(XMAIsInputBuffer1Valid)

u32 XMAIsOutputBufferValid_entry(Context context) { return Get(context, kOutputBufferValid); }
QEL_EXPORT(XMAIsOutputBufferValid)

X_STATUS XMASetInputBuffer0Valid_entry(Context context) {
  return Set(context, kInputBuffer0Valid, 1);
}
QEL_EXPORT(XMASetInputBuffer0Valid)

X_STATUS XMASetInputBuffer1Valid_entry(Context context) {
  return Set(context, kInputBuffer1Valid, 1);
}
QEL_EXPORT(XMASetInputBuffer1Valid)

X_STATUS XMASetOutputBufferValid_entry(Context context) {
  return Set(context, kOutputBufferValid, 1);
}
QEL_EXPORT(XMASetOutputBufferValid)

u32 XMAGetInputBufferReadOffset_entry(Context context) {
  return Get(context, kInputBufferReadOffset);
}
QEL_EXPORT(XMAGetInputBufferReadOffset)

X_STATUS XMASetInputBufferReadOffset_entry(Context context, u32 offset) {
  return Set(context, kInputBufferReadOffset, offset);
}
QEL_EXPORT(XMASetInputBufferReadOffset)

u32 XMAGetOutputBufferReadOffset_entry(Context context) {
  return Get(context, kOutputBufferReadOffset);
}
QEL_EXPORT(XMAGetOutputBufferReadOffset)

X_STATUS XMASetOutputBufferReadOffset_entry(Context context, u32 offset) {
  return Set(context, kOutputBufferReadOffset, offset);
}
QEL_EXPORT(XMASetOutputBufferReadOffset)

u32 XMAGetOutputBufferWriteOffset_entry(Context context) {
  return Get(context, kOutputBufferWriteOffset);
}
QEL_EXPORT(XMAGetOutputBufferWriteOffset)

u32 XMAGetPacketMetadata_entry(Context context) { return Get(context, kPacketMetadata); }
QEL_EXPORT(XMAGetPacketMetadata)

// There is neither a decoder nor an output yet. The title must not go on with what it does not get.
QEL_EXPORT_STUB_RESULT(XMACreateContext, status::kNoMemory)
QEL_EXPORT_STUB_RESULT(XAudioRegisterRenderDriverClient, status::kUnsuccessful)

}  // namespace qel::kernel::xboxkrnl
