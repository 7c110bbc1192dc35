/*
 * Runs the packets with which the command stream waits for a register or memory word, writes
 * conditionally, signals events and interrupts, and marks queries. Each handler reads its packet's
 * words from the reader and returns false when it could not finish. Waits and conditional writes
 * share Poll, which fetches the word, and Compare, which tests it after masking; the wait loop
 * adds BackOff between polls. Event packets go through WriteEventInitiator, and some of them also
 * store a result in guest memory.
 */
#include <qel/logging.h>
#include <qel/thread/thread.h>

#include "graphics/command_processor.h"
#include "graphics/flags.h"
#include "graphics/graphics_system.h"
#include "graphics/util/guest_memory.h"

// The packets through which the guest and the GPU wait for and signal each other.

namespace qel::graphics {

using pm4::Header;
using pm4::ReadWord;
using pm4::WaitInfo;
using Clock = CommandStatistics::Clock;

namespace {

// A packet's poll interval counts in 1/256 ms.
constexpr u32 kWaitUnitsPerMillisecond = 0x100;

bool Compare(WaitInfo::Function function, u32 value, u32 reference) {
  switch (function) {
    case WaitInfo::kNever:
      return false;
    case WaitInfo::kLess:
      return value < reference;
    case WaitInfo::kLessEqual:
      return value <= reference;
    case WaitInfo::kEqual:
      return value == reference;
    case WaitInfo::kNotEqual:
      return value != reference;
    case WaitInfo::kGreaterEqual:
      return value >= reference;
    case WaitInfo::kGreater:
      return value > reference;
    default:
      return true;
  }
}

// The registers that a display changes while it scans out a picture. Ours do not change.
bool FollowsScanOut(u32 index) {
  return (index >= reg::kD1CRTC_STATUS && index <= reg::kD1CRTC_STATUS_HV_COUNT) ||
         (index >= reg::kD1MODE_V_COUNTER && index <= reg::kD1MODE_VBLANK_VLINE_STATUS);
}

}  // namespace

u32 CommandProcessor::Poll(WaitInfo info, u32 address) const {
  if (!info.poll_memory) return ReadRegister(address);
  const pm4::Address operand{address};
  u32& word = *memory_->TranslatePhysical<u32*>(operand.physical());
  // Acquire order keeps the reads that follow from being done ahead of this one, so data that the
  // guest wrote before the awaited word is not read too early.
  return xenos::GpuSwap(std::atomic_ref(word).load(std::memory_order_acquire), operand.endian);
}

// Spins first, because the guest usually writes the awaited value within microseconds.
void CommandProcessor::BackOff(u32 wait, Clock::time_point start) {
  using std::chrono::microseconds, std::chrono::milliseconds;
  if (wait < kWaitUnitsPerMillisecond) return thread::MaybeYield();
  OnWaitBegin();
  ++statistics_.polls;
  const auto now = Clock::now();
  // Used once spinning is over and vsync is on: a positive value sleeps that many microseconds,
  // zero yields, and a negative one waits for the packet's own interval, where 0x1000 gives 16 ms.
  const i32 sleep_us = FLAGS_gpu_wait_reg_mem_sleep_us_storage_();
  // Time counts from the start of the whole wait, not from this poll, so a long wait leaves the
  // spinning phase for good.
  if (now - start < microseconds(FLAGS_gpu_wait_reg_mem_spin_us_storage_())) {
    ++statistics_.spins;
    thread::MaybeYield();
  } else if (!FLAGS_vsync_storage_() || sleep_us == 0) {
    thread::MaybeYield();
  } else if (sleep_us > 0) {
    thread::SleepUntil(now + microseconds(sleep_us));
  } else {
    // The interval can be hours long; shutdown sets the event.
    thread::Wait(write_pointer_event_.get(), false, milliseconds(wait / kWaitUnitsPerMillisecond));
  }
  thread::SyncMemory();
  OnWaitEnd();
}

bool CommandProcessor::ExecuteWaitRegMem(Reader& reader, Header header) {
  const WaitInfo info{ReadWord(reader)};
  const u32 address = ReadWord(reader);
  const u32 reference = ReadWord(reader);
  const u32 mask = ReadWord(reader);
  const u32 wait = ReadWord(reader);

  ++statistics_.waits;
  statistics_.memory_waits += info.poll_memory;
  // The packet's five words are already read, so the early return leaves the reader at the next
  // packet. Waits on registers still run.
  if (info.poll_memory && FLAGS_gpu_skip_draws_storage_() &&
      FLAGS_gpu_skip_draws_memory_waits_storage_()) {
    ++statistics_.skipped_waits;
    return true;
  }

  const auto start = Clock::now();
  const u32 start_counter = counter();
  while (true) {
    // The pending bit stays set until MakeCoherent clears it, so a wait for it to drop would not
    // end without this call.
    if (!info.poll_memory && address == reg::kCOHER_STATUS_HOST) MakeCoherent();
    // Only the polled value is masked. With mask 0xFF, 0x1234 equals a reference of 0x34 but not
    // one of 0x1234.
    if (Compare(info.function, Poll(info, address) & mask, reference)) break;
    // By the next vblank, the console's display has been in each of its states.
    if (!info.poll_memory && FollowsScanOut(address) && counter() != start_counter) break;
    // Checked after the comparison, so a wait that is already met succeeds even while the worker
    // stops. An abandoned wait adds nothing to the wait times.
    if (!worker_running_) return false;
    BackOff(wait, start);
  }

  const auto elapsed = Clock::now() - start;
  statistics_.wait_time += elapsed;
  if (info.poll_memory) {
    statistics_.memory_wait_time += elapsed;
    statistics_.longest_memory_wait = std::max(statistics_.longest_memory_wait, elapsed);
  }
  return true;
}

bool CommandProcessor::ExecuteCondWrite(Reader& reader, Header header) {
  const WaitInfo info{ReadWord(reader)};
  const u32 poll_address = ReadWord(reader);
  const u32 reference = ReadWord(reader);
  const u32 mask = ReadWord(reader);
  const u32 write_address = ReadWord(reader);
  const u32 data = ReadWord(reader);
  // Tests once without waiting. A failed test is a normal outcome, so the packet still succeeds,
  // and all six words have been read by then.
  if (!Compare(info.function, Poll(info, poll_address) & mask, reference)) return true;
  if (info.write_memory) {
    WriteWord({write_address}, data);
  } else {
    WriteRegister(write_address, data);
  }
  return true;
}

void CommandProcessor::WriteEventInitiator(u32 word) {
  WriteRegister(reg::kVGT_EVENT_INITIATOR, pm4::EventInitiator{word}.event);
}

bool CommandProcessor::ExecuteEventWrite(Reader& reader, Header header) {
  WriteEventInitiator(ReadWord(reader));
  return true;
}

bool CommandProcessor::ExecuteEventWriteShd(Reader& reader, Header header) {
  const pm4::EventInitiator initiator{ReadWord(reader)};
  const pm4::Address address{ReadWord(reader)};
  const u32 value = ReadWord(reader);
  WriteEventInitiator(initiator.value);
  StoreWord(address, initiator.write_counter ? counter() : value);
  return true;
}

// Reports that the draws since the last event may have touched the whole screen.
bool CommandProcessor::ExecuteEventWriteExt(Reader& reader, Header header) {
  // Minimum and maximum of x and y, in units of 8 pixels, and of z.
  constexpr u16 kExtents[] = {0, 1024, 0, 1024, 0, 1};
  WriteEventInitiator(ReadWord(reader));
  be_u16* const extents = TranslatePhysicalRange<be_u16>(
      *memory_, pm4::Address{ReadWord(reader)}.physical(), std::size(kExtents), "A screen extent");
  if (extents) std::ranges::copy(kExtents, extents);
  return extents != nullptr;
}

bool CommandProcessor::ExecuteEventWriteZpd(Reader& reader, Header header) {
  return ExecutePacketType3_EVENT_WRITE_ZPD(&reader, header.value, header.payload_words());
}

bool CommandProcessor::ExecutePacketType3_EVENT_WRITE_ZPD(Reader* reader, u32 packet, u32 count) {
  constexpr i32 kDefaultSampleCount = 1000;
  WriteEventInitiator(ReadWord(*reader));
  i32 fake_count = FLAGS_query_occlusion_fake_sample_count_storage_();
  // A negative setting writes no record at all, unless draws are skipped: then 1000 stands in for
  // the count.
  if (fake_count < 0) {
    if (!FLAGS_gpu_skip_draws_storage_()) return true;
    fake_count = kDefaultSampleCount;
  }
  auto* const counts = TranslatePhysicalRange<xenos::SampleCounts>(
      *memory_, (*register_file_)[reg::kRB_SAMPLE_COUNT_ADDR], 1, "A sample count record");
  if (!counts) return false;
  // The mark has to be read before the assignment below replaces the record. A marked record gets
  // the count and an unmarked one 0, so a pair of them differs by the full fake count.
  const u32 samples = counts->HasEndMark() ? fake_count : 0;
  *counts = {.total_a = samples, .z_pass_a = samples};
  return true;
}

bool CommandProcessor::ExecuteInterrupt(Reader& reader, Header header) {
  constexpr i32 kGuestCpuCount = 6;
  const u32 cpu_mask = ReadWord(reader);
  // Bits above the sixth are ignored; a mask of 0x5 interrupts CPUs 0 and 2.
  for (i32 cpu = 0; cpu < kGuestCpuCount; ++cpu) {
    if (!(cpu_mask >> cpu & 1)) continue;
    graphics_system_->DispatchInterruptCallback(GraphicsSystem::InterruptSource::kCommandStream,
                                                cpu);
  }
  return true;
}

bool CommandProcessor::ExecuteVizQuery(Reader& reader, Header header) {
  constexpr u32 kBeginEvent = 7;
  constexpr u32 kEndEvent = 8;
  const pm4::VizQuery query{ReadWord(reader)};
  const u32 id = query.id;
  WriteEventInitiator(query.end ? kEndEvent : kBeginEvent);
  QEL_LOG_INFO(log::gpu, "{} viz query ID {:02X}", query.end ? "End" : "Begin", id);
  // Each status register holds 32 queries: ID 0x25 sets bit 5 of the second one.
  if (query.end) (*register_file_)[reg::kPA_SC_VIZ_QUERY_STATUS_0 + id / 32] |= 1u << id % 32;
  return true;
}

}  // namespace qel::graphics
