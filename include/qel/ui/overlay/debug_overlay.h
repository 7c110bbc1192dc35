#pragma once

#include <qel/types.h>
#include <qel/ui/imgui_dialog.h>

#include <array>
#include <functional>
#include <utility>

namespace qel::ui {

struct FrameStats {
  double frame_time_ms = 0;
  double fps = 0;
  // The frame rate is shown only if this is not 0.
  u64 sample_count = 0;
};

// The guest's frame rate, a graph of frame times, the performance counters and the build's name.
class DebugOverlayDialog : public ImGuiDialog {
 public:
  // `stats_source` may be empty.
  DebugOverlayDialog(ImGuiDrawer* drawer, std::function<FrameStats()> stats_source)
      : ImGuiDialog(drawer), stats_source_(std::move(stats_source)) {}

  // It is open while the game is played.
  bool NeedsPointer() const override { return false; }

 protected:
  void OnDraw(ImGuiIO& io) override;

 private:
  void DrawFrameTimes();
  void DrawWatermark(ImVec2 display_size);

  const std::function<FrameStats()> stats_source_;
  std::array<float, 120> frame_time_history_ms_ = {};
  size_t history_index_ = 0;  // the oldest entry
};

}  // namespace qel::ui
