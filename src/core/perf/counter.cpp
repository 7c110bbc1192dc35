/*
 * Counts events in atomics that threads can update at any time, and freezes them once per frame.
 * ResetFrameCounters moves the values into the snapshot, which WriteCsvFrame then writes as one
 * line, so it has to run first. The CSV state is not atomic, so its functions must not run at the
 * same time.
 */
#include <qel/filesystem/host_file.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/perf/counter.h>

#include <array>
#include <atomic>
#include <cstdio>

namespace qel::perf {
namespace {

constexpr std::size_t kCounterCount = static_cast<std::size_t>(CounterId::kCount);
constexpr int kFramesPerFlush = 60;

struct CounterInfo {
  const char* name;
  // A gauge describes a current state and keeps its value from frame to frame; the others start
  // again from 0.
  bool is_gauge = false;
};

// Indexed by CounterId, so the rows have to follow the order of that enumeration.
constexpr std::array<CounterInfo, kCounterCount> kCounters = {{
    {"frame_time_us"},
    {"fps"},
    {"draw_calls"},
    {"command_buffer_stalls"},
    {"vertices_processed"},
    {"xma_frames_decoded"},
    {"audio_frame_latency_us"},
    {"buffer_queue_depth"},
    {"functions_dispatched"},
    {"interrupt_dispatches"},
    {"active_threads", true},
    {"apc_queue_depth"},
    {"critical_region_contentions", true},
    {"texture_cache_hits"},
    {"texture_cache_misses"},
    {"pipeline_cache_hits"},
    {"pipeline_cache_misses"},
}};

std::array<std::atomic<i64>, kCounterCount> counters;
std::array<std::atomic<i64>, kCounterCount> snapshot;

FILE* csv_file = nullptr;
int csv_lines = 0;

std::size_t Index(CounterId id) { return static_cast<std::size_t>(id); }

// Writes one line of the log; `cell` prints the value of a column.
template <typename Cell>
void WriteLine(Cell cell) {
  for (std::size_t i = 0; i < kCounterCount; ++i) {
    if (i != 0) std::fputc(',', csv_file);
    cell(i);
  }
  std::fputc('\n', csv_file);
}

}  // namespace

const char* CounterName(CounterId id) {
  return Index(id) < kCounterCount ? kCounters[Index(id)].name : "unknown";
}

void SetCounter(CounterId id, i64 value) {
  counters[Index(id)].store(value, std::memory_order_release);
}

void IncrementCounter(CounterId id, i64 delta) {
  counters[Index(id)].fetch_add(delta, std::memory_order_relaxed);
}

i64 GetCounter(CounterId id) { return counters[Index(id)].load(std::memory_order_acquire); }

i64 GetSnapshotCounter(CounterId id) { return snapshot[Index(id)].load(std::memory_order_acquire); }

void Init() {
  for (auto& counter : counters) counter = 0;
  for (auto& counter : snapshot) counter = 0;
}

void ResetFrameCounters() {
  for (std::size_t i = 0; i < kCounterCount; ++i) {
    // The exchange reads and clears in one step. An increment from another thread lands in this
    // frame or the next, but is not lost between them.
    const i64 value = kCounters[i].is_gauge ? counters[i].load() : counters[i].exchange(0);
    snapshot[i].store(value, std::memory_order_release);
  }
}

// Closes the previous log first. An empty path only does that, and so ends the logging.
void SetCsvLogPath(const std::string& path) {
  FlushCsv();
  if (path.empty()) return;
  csv_file = filesystem::OpenFile(to_path(path), "w");
  if (!csv_file) {
    QEL_LOG_WARN(log::core, "perf: failed to open CSV log: {}", path);
    return;
  }
  csv_lines = 0;
  WriteLine([](std::size_t i) { std::fputs(kCounters[i].name, csv_file); });
}

void WriteCsvFrame() {
  if (!csv_file) return;
  WriteLine([](std::size_t i) {
    std::fprintf(csv_file, "%lld", static_cast<long long>(snapshot[i].load()));
  });
  // The header is not counted, so the file is flushed after 60, 120 and so on frames.
  if (++csv_lines % kFramesPerFlush == 0) std::fflush(csv_file);
}

// Closes the file as well, so later frames are ignored until SetCsvLogPath opens another.
void FlushCsv() {
  if (csv_file) std::fclose(csv_file);
  csv_file = nullptr;
}

}  // namespace qel::perf
