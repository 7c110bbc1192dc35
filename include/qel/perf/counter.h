#pragma once

#include <qel/types.h>

#include <string>

// Process-wide counters. Any thread updates them without a lock. At the end of the guest's frame
// they are copied to a snapshot, which the debug overlay shows and the CSV log records.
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
  kActiveThreads,  // A gauge: not reset at the end of a frame.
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
// Ends a frame: takes the snapshot, and resets all counters but the gauges.
void ResetFrameCounters();

// The CSV log gets a line for each frame. These three are called by one thread at a time. The empty
// path ends the log.
void SetCsvLogPath(const std::string& path);
void WriteCsvFrame();
void FlushCsv();

}  // namespace qel::perf

#define PROFILE_FUNCTION_DISPATCHED() \
  ::qel::perf::IncrementCounter(::qel::perf::CounterId::kFunctionsDispatched)
