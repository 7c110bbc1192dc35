/*
 * Tests the counters of a frame and their CSV log. Counts gather in live counters until
 * ResetFrameCounters copies them to a snapshot, which is what WriteCsvFrame writes, so the reset
 * has to come first. Init gives each case a fresh start.
 */
#include <qel/perf/counter.h>

#include <catch2/catch_test_macros.hpp>

#include "temp_dir.h"

namespace {

using namespace qel::perf;

TEST_CASE("a frame's counts move into the snapshot, gauges stay") {
  Init();
  IncrementCounter(CounterId::kDrawCalls, 5);
  IncrementCounter(CounterId::kActiveThreads, 3);
  PROFILE_FUNCTION_DISPATCHED();
  ResetFrameCounters();
  CHECK(GetSnapshotCounter(CounterId::kDrawCalls) == 5);
  CHECK(GetCounter(CounterId::kDrawCalls) == 0);
  CHECK(GetSnapshotCounter(CounterId::kFunctionsDispatched) == 1);
  CHECK(GetSnapshotCounter(CounterId::kActiveThreads) == 3);
  // The number of active threads is a state and not a count per frame, so the reset leaves it
  // alone.
  CHECK(GetCounter(CounterId::kActiveThreads) == 3);
  // There are 17 counters, numbered 0 to 16, so this is the first number without a name.
  CHECK(std::string(CounterName(static_cast<CounterId>(17))) == "unknown");
}

TEST_CASE("the log has a column for each counter and a line for each frame") {
  qel::test::TempDir dir;
  const auto path = dir.path() / "frames.csv";
  Init();
  SetCsvLogPath(path.string());
  // Values are signed, and the log must show them so.
  SetCounter(CounterId::kFrameTimeUs, -16);
  SetCounter(CounterId::kPipelineCacheMisses, 9);
  ResetFrameCounters();
  WriteCsvFrame();
  SetCsvLogPath("");
  WriteCsvFrame();
  CHECK(qel::test::ReadAll(path) ==
        "frame_time_us,fps,draw_calls,command_buffer_stalls,vertices_processed,xma_frames_decoded,"
        "audio_frame_latency_us,buffer_queue_depth,functions_dispatched,interrupt_dispatches,"
        "active_threads,apc_queue_depth,critical_region_contentions,texture_cache_hits,"
        "texture_cache_misses,pipeline_cache_hits,pipeline_cache_misses\n"
        "-16,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,9\n");

  // The folder does not exist, so no file can be created. The calls only have to return.
  SetCsvLogPath((dir.path() / "missing" / "frames.csv").string());
  WriteCsvFrame();
}

}  // namespace
