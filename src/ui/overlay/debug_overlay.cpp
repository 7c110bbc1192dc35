/*
 * Draws a window with performance counters and a graph of frame times, and a separate line of
 * build text near the bottom of the display. The numbers are read anew in each frame from the
 * counter snapshot and an optional stats callback. Only the frame times carry over between frames,
 * in a ring buffer that gains one sample each time the window's contents are drawn.
 */
#include <qel/perf/counter.h>
#include <qel/ui/overlay/debug_overlay.h>

#include "ui/overlay/build_watermark.h"

namespace qel::ui {
namespace {

using enum perf::CounterId;

// Converts to long long, the type that %lld expects on every platform.
long long Counter(perf::CounterId id) { return perf::GetSnapshotCounter(id); }

void DrawCounters() {
  ImGui::Text("Draw: %lld  Stalls: %lld  Verts: %lld", Counter(kDrawCalls),
              Counter(kCommandBufferStalls), Counter(kVerticesProcessed));
  ImGui::Text("XMA: %lld  Lat: %.1fms  BufQ: %lld", Counter(kXmaFramesDecoded),
              Counter(kAudioFrameLatencyUs) / 1000.0, Counter(kBufferQueueDepth));
  ImGui::Text("Dispatch: %lld  IRQ: %lld", Counter(kFunctionsDispatched),
              Counter(kInterruptDispatches));
  ImGui::Text("Threads: %lld  APC: %lld  Contention: %lld", Counter(kActiveThreads),
              Counter(kApcQueueDepth), Counter(kCriticalRegionContentions));
  // The second number of each pair is hits plus misses, so 90 hits and 10 misses show as 90/100.
  const long long texture_hits = Counter(kTextureCacheHits);
  const long long pipeline_hits = Counter(kPipelineCacheHits);
  ImGui::Text("TexCache: %lld/%lld  PipeCache: %lld/%lld", texture_hits,
              texture_hits + Counter(kTextureCacheMisses), pipeline_hits,
              pipeline_hits + Counter(kPipelineCacheMisses));
}

}  // namespace

void DebugOverlayDialog::OnDraw(ImGuiIO& io) {
  ImGui::SetNextWindowPos({10, 10}, ImGuiCond_FirstUseEver);
  ImGui::SetNextWindowSize({280, 280}, ImGuiCond_FirstUseEver);
  ImGui::SetNextWindowBgAlpha(0.5f);
  if (ImGui::Begin("Debug##overlay", nullptr, ImGuiWindowFlags_NoCollapse)) {
    DrawFrameTimes();
    DrawCounters();
  }
  ImGui::End();
  // The watermark is a window of its own and is drawn even if the contents of the debug window are
  // skipped.
  DrawWatermark(io.DisplaySize);
}

void DebugOverlayDialog::DrawFrameTimes() {
  const FrameStats stats = stats_source_ ? stats_source_() : FrameStats{};
  if (stats.sample_count) ImGui::Text("Guest: %.1f FPS (%.2f ms)", stats.fps, stats.frame_time_ms);
  ImGui::Separator();

  auto& history = frame_time_history_ms_;
  // The new sample replaces the oldest one. After slot 5 is written the index is 6, which is then
  // the oldest sample, and PlotLines starts there, so the newest is at the right end.
  history[history_index_] = Counter(kFrameTimeUs) / 1000.0f;
  history_index_ = (history_index_ + 1) % history.size();
  ImGui::PlotLines("##ft", history.data(), static_cast<int>(history.size()),
                   static_cast<int>(history_index_), "Frame (ms)", 0, 50, {200, 40});
}

void DebugOverlayDialog::DrawWatermark(ImVec2 display_size) {
  constexpr ImGuiWindowFlags kFlags = ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoInputs |
                                      ImGuiWindowFlags_AlwaysAutoResize |
                                      ImGuiWindowFlags_NoBackground |
                                      ImGuiWindowFlags_NoSavedSettings;
  // The window sizes itself to its contents, so its width is worked out beforehand to centre it.
  // Text 200 pixels wide with a padding of 8 makes 216, which puts the left edge at 852 on a
  // display of 1920.
  const ImVec2 text_size = ImGui::CalcTextSize(kBuildWatermark);
  const float window_width = text_size.x + 2 * ImGui::GetStyle().WindowPadding.x;
  ImGui::SetNextWindowPos(
      {(display_size.x - window_width) * 0.5f, display_size.y * 0.97f - text_size.y});
  ImGui::SetNextWindowSize({0, 0});
  ImGui::Begin("##watermark", nullptr, kFlags);
  ImGui::TextColored(imgui_drawer()->style().debug_overlay.text_color, "%s", kBuildWatermark);
  ImGui::End();
}

}  // namespace qel::ui
