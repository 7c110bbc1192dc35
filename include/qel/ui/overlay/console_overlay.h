#pragma once

#include <qel/log_capture_sink.h>
#include <qel/ui/imgui_dialog.h>

#include <array>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qel::ui {

// The recent log, and a command line that reads and sets configuration variables and runs commands.
class ConsoleDialog : public ImGuiDialog {
 public:
  // Without a sink, only the console's own replies are shown.
  ConsoleDialog(ImGuiDrawer* drawer, std::shared_ptr<LogCaptureSink> sink);

 protected:
  void OnDraw(ImGuiIO& io) override;

 private:
  struct LocalEntry {
    LogEntry entry;
    u64 generation;  // the number of log records that preceded it
  };

  struct Completion {
    std::vector<std::string> candidates;
    std::optional<size_t> selected;
  };

  // Drawing: console_overlay.cpp.
  void RefreshCapturedEntries();
  void DrawResizeHandle(const ImGuiIO& io);
  void DrawFilters();
  void DrawLog();
  void DrawLogLine(const LogEntry& entry);
  void DrawCommandLine();
  void DrawCompletions(ImVec2 field_position, float field_width);

  // Editing and running commands: console_overlay_input.cpp.
  static int InputTextCallback(ImGuiInputTextCallbackData* data);
  void UpdateCompletionCandidates(std::string_view text);
  void ApplyCompletion(ImGuiInputTextCallbackData& data);
  void MoveCompletionSelection(bool up);
  void BrowseHistory(ImGuiInputTextCallbackData& data, bool up);
  void ExecuteCommand(std::string_view line);
  void AddLocal(spdlog::level::level_enum level, std::string text);

  const std::shared_ptr<LogCaptureSink> sink_;
  std::vector<LogEntry> captured_entries_;
  u64 last_generation_ = 0;
  std::vector<LocalEntry> local_entries_;

  float height_ = 0;
  int minimum_level_ = spdlog::level::trace;
  std::map<std::string, bool, std::less<>> category_shown_;
  bool focus_input_pending_ = true;
  bool scroll_to_bottom_pending_ = true;

  std::array<char, 512> input_ = {};
  std::deque<std::string> history_;  // oldest first
  std::optional<size_t> history_position_;
  Completion completion_;
};

}  // namespace qel::ui
