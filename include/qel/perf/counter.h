#pragma once

#include <qel/types.h>

#include <string>

// Counters that the whole process shares. Any thread updates them without a lock; whoever ends the
// guest's frame freezes them into a snapshot, which the debug overlay shows and the CSV log keeps.
namespace qel::perf {

enum class CounterId : u16 {
  kFrameTimeUs,
  kFps,
  kDrawCalls,
  kCommandBufferStalls,
  kVerticesProcessed,
  kXmaFramesDecoded,
  kAudioFrameLatencyUs,
  kBufferQueueDepth,
  kFunctionsDispatched,
  kInterruptDispatches,
  kActiveThreads,  // A gauge: keeps its value over the end of a frame.
  kApcQueueDepth,
  kCriticalRegionContentions,  // A gauge.
  kTextureCacheHits,
  kTextureCacheMisses,
  kPipelineCacheHits,
  kPipelineCacheMisses,
  kCount,
};

const char* CounterName(CounterId id);
void SetCounter(CounterId id, i64 value);
void IncrementCounter(CounterId id, i64 delta = 1);
i64 GetCounter(CounterId id);
i64 GetSnapshotCounter(CounterId id);

// Sets everything to 0.
void Init();
// Ends a frame: takes the snapshot, and lets all but the gauges begin at 0 again.
void ResetFrameCounters();

// The CSV log gets a line for each frame. These three are called by one thread at a time. The empty
// path ends the log.
void SetCsvLogPath(const std::string& path);
void WriteCsvFrame();
void FlushCsv();

}  // namespace qel::perf

#define PROFILE_FUNCTION_DISPATCHED() \
  ::qel::perf::IncrementCounter(::qel::perf::CounterId::kFunctionsDispatched)
