/*
 * Draws a console panel along the bottom edge of the display. Each frame first takes over new
 * records from the log sink, then draws the resize handle, the filters, the log and the command
 * line. The console's own replies are merged into the log by generation number: a reply carries
 * the sink's generation from when it was added, and the log pass compares it with the position of
 * each record. The input callback updates the completion state while the text field is drawn, so
 * the candidate list is drawn after the field.
 */
#include <imgui_internal.h>
#include <qel/ui/overlay/console_overlay.h>

#include <algorithm>
#include <utility>

#include "ui/overlay/console_text.h"

namespace qel::ui {
namespace {

// In the order of spdlog's levels.
constexpr const char* kLevelNames[] = {"trace", "debug", "info", "warn", "error", "critical"};

// The display height is applied last, so it wins over the minimum of three rows on a very small
// display.
float ClampHeight(float height, float display_height) {
  return std::min(display_height, std::max(3 * ImGui::GetFrameHeightWithSpacing(), height));
}

}  // namespace

// The sink may be null. Then no log records are shown, and replies are stamped with generation 0.
ConsoleDialog::ConsoleDialog(ImGuiDrawer* drawer, std::shared_ptr<LogCaptureSink> sink)
    : ImGuiDialog(drawer), sink_(std::move(sink)) {}

void ConsoleDialog::OnDraw(ImGuiIO& io) {
  RefreshCapturedEntries();
  const ImVec2 display = io.DisplaySize;
  // A height that is not yet positive becomes 45% of the display, so 1080 pixels give 486.
  // Clamping in every frame also shrinks the panel when the display gets smaller.
  height_ = ClampHeight(height_ > 0 ? height_ : 0.45f * display.y, display.y);
  ImGui::SetNextWindowPos({0, display.y - height_});
  ImGui::SetNextWindowSize({display.x, height_});
  ImGui::SetNextWindowBgAlpha(0.8f);
  if (ImGui::Begin("Console##qel", nullptr,
                   ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoResize |
                       ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoCollapse)) {
    DrawResizeHandle(io);
    DrawFilters();
    DrawLog();
    ImGui::Separator();
    DrawCommandLine();
  }
  // ImGui requires End even when Begin returns false.
  ImGui::End();
}

void ConsoleDialog::RefreshCapturedEntries() {
  if (!sink_) return;
  const u64 generation = sink_->generation();
  // The generation is read before the entries are copied. A record that arrives in between is at
  // worst copied again in the next frame, not missed.
  if (std::exchange(last_generation_, generation) == generation) return;
  sink_->CopyEntries(captured_entries_);
  for (const LogEntry& entry : captured_entries_) {
    if (!entry.category.empty() && entry.category != kConsoleCategory) {
      // A category that is already known keeps the user's choice, and a new one starts out shown.
      category_shown_.try_emplace(entry.category, true);
    }
  }
}

void ConsoleDialog::DrawResizeHandle(const ImGuiIO& io) {
  ImGui::InvisibleButton("##resize_handle", {-1, 4});
  if (ImGui::IsItemHovered() || ImGui::IsItemActive())
    ImGui::SetMouseCursor(ImGuiMouseCursor_ResizeNS);
  // The panel hangs from the bottom edge, so dragging up, which is a negative delta, makes it
  // taller: a delta of -10 turns 300 into 310. The new height shows in the next frame.
  if (ImGui::IsItemActive()) height_ = ClampHeight(height_ - io.MouseDelta.y, io.DisplaySize.y);
}

void ConsoleDialog::DrawFilters() {
  ImGui::AlignTextToFramePadding();
  ImGui::TextUnformatted("Level:");
  ImGui::SameLine();
  ImGui::SetNextItemWidth(80);
  ImGui::Combo("##lvl", &minimum_level_, kLevelNames, std::size(kLevelNames));
  ImGui::SameLine();
  ImGui::TextUnformatted("Categories:");
  for (auto& [category, shown] : category_shown_) {
    ImGui::SameLine();
    ImGui::Checkbox(category.c_str(), &shown);
  }
}

void ConsoleDialog::DrawLog() {
  // The negative height ends the log that far above the bottom of the window and leaves room for
  // the separator and the command line.
  ImGui::BeginChild("##log", {0, -(ImGui::GetFrameHeightWithSpacing() + 4)}, ImGuiChildFlags_None,
                    ImGuiWindowFlags_HorizontalScrollbar);
  // The scroll range still reflects the previous frame's lines here, so this tells whether the
  // view was at the end before new lines came in.
  const bool was_at_end = ImGui::GetScrollY() >= ImGui::GetScrollMaxY() - 2;

  // Replies go between the log records where they happened.
  u64 preceding_records =
      last_generation_ - std::min<u64>(last_generation_, captured_entries_.size());
  // With a generation of 105 and 100 captured entries, the count starts at 5, the records that are
  // no longer held. A reply stamped 7 is then drawn after the first two entries, and one stamped 5
  // or less before the first. This relies on one generation step per record and on replies being
  // stored in the order of their stamps.
  auto local = local_entries_.begin();
  for (const LogEntry& entry : captured_entries_) {
    for (; local != local_entries_.end() && local->generation <= preceding_records; ++local) {
      DrawLogLine(local->entry);
    }
    DrawLogLine(entry);
    ++preceding_records;
  }
  // What remains are replies given after the last captured record.
  for (; local != local_entries_.end(); ++local) DrawLogLine(local->entry);

  // The exchange stands first so that the flag is cleared even if the log was at its end anyway.
  if (std::exchange(scroll_to_bottom_pending_, false) || was_at_end) ImGui::SetScrollHereY(1);
  ImGui::EndChild();
}

// Replies skip the category filter but not the level filter.
void ConsoleDialog::DrawLogLine(const LogEntry& entry) {
  if (entry.level < minimum_level_) return;
  if (entry.category != kConsoleCategory) {
    const auto category = category_shown_.find(entry.category);
    if (category == category_shown_.end() || !category->second) return;
  }
  const auto& colors = imgui_drawer()->style().console.level_colors;
  const auto level = static_cast<size_t>(entry.level);
  ImGui::PushStyleColor(ImGuiCol_Text, colors[level < colors.size() ? level : spdlog::level::info]);
  // Messages may contain percent signs, so they must not be used as a format string.
  ImGui::TextUnformatted(entry.message.c_str());
  ImGui::PopStyleColor();
}

void ConsoleDialog::DrawCommandLine() {
  constexpr ImGuiInputTextFlags kFlags =
      ImGuiInputTextFlags_EnterReturnsTrue | ImGuiInputTextFlags_CallbackCompletion |
      ImGuiInputTextFlags_CallbackHistory | ImGuiInputTextFlags_CallbackAlways;
  ImGui::SetNextItemWidth(-1);
  if (std::exchange(focus_input_pending_, false)) ImGui::SetKeyboardFocusHere();
  // Enter would deactivate the field, and what is typed before it has focus again would be lost.
  ImGuiIO& io = GetIO();
  const bool kept_active = std::exchange(io.ConfigInputTextEnterKeepActive, true);
  const bool entered =
      ImGui::InputText("##cmd", input_.data(), input_.size(), kFlags, InputTextCallback, this);
  // The setting applies to the whole ImGui context, so other fields get the previous value back.
  io.ConfigInputTextEnterKeepActive = kept_active;
  const ImVec2 field_position = ImGui::GetItemRectMin();
  const float field_width = ImGui::GetItemRectSize().x;

  // The callback stops running when the field loses focus, so nothing else would close the list
  // then.
  if (entered || !ImGui::IsItemFocused()) completion_ = {};
  if (entered) {
    ExecuteCommand(input_.data());
    // ExecuteCommand reads this buffer through a view, so it is cleared only afterwards.
    input_[0] = '\0';
    // An active field works on a copy of the text.
    if (ImGuiInputTextState* state = ImGui::GetInputTextState(ImGui::GetItemID())) {
      state->ReloadUserBufAndMoveToEnd();
    }
  }
  if (!completion_.candidates.empty()) DrawCompletions(field_position, field_width);
}

// The list sits directly above the field and covers part of the log. With lines of 20 pixels and a
// padding of 8, nine candidates take 196 pixels, and from ten on the height stays at 200 and the
// list scrolls.
void ConsoleDialog::DrawCompletions(ImVec2 field_position, float field_width) {
  const ConsoleStyle& style = imgui_drawer()->style().console;
  const float line_height = ImGui::GetTextLineHeightWithSpacing();
  const float height = std::min(
      completion_.candidates.size() * line_height + 2 * ImGui::GetStyle().WindowPadding.y, 200.0f);
  ImGui::SetCursorScreenPos({field_position.x, field_position.y - height});
  ImGui::PushStyleColor(ImGuiCol_ChildBg, style.completion_background);
  ImGui::BeginChild("##qel_completions", {field_width, height}, ImGuiChildFlags_Borders,
                    ImGuiWindowFlags_NoNav);
  for (size_t i = 0; i < completion_.candidates.size(); ++i) {
    const bool selected = completion_.selected == i;
    if (selected) {
      // The highlight is drawn before the text so that it lies behind it.
      const ImVec2 corner = ImGui::GetCursorScreenPos();
      ImGui::GetWindowDrawList()->AddRectFilled(
          corner, {corner.x + ImGui::GetContentRegionAvail().x, corner.y + line_height},
          ImGui::GetColorU32(style.completion_highlight));
    }
    ImGui::TextUnformatted(completion_.candidates[i].c_str());
    if (selected) ImGui::SetScrollHereY();
  }
  ImGui::EndChild();
  ImGui::PopStyleColor();
}

}  // namespace qel::ui
