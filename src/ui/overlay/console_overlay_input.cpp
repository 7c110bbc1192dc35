/*
 * Handles what is typed into the console's command line. The callback first rebuilds the
 * candidates from the current text, then treats Tab as completion and the arrow keys as a move
 * through the candidates or, if there are none, through the history. An entered line goes into the
 * history and then to the cvar registry, and the replies join the local entries that the log view
 * merges in. The history position links these steps: browsing sets it, the candidate update reads
 * it, and executing a line clears it.
 */
#include <fmt/format.h>
#include <qel/cvar.h>
#include <qel/ui/overlay/console_overlay.h>

#include <algorithm>
#include <utility>

#include "ui/overlay/console_text.h"

namespace qel::ui {
namespace {

constexpr size_t kHistorySize = 32;

// ImGui's own functions keep the length, the cursor and the changed state in step with the text.
// The cursor ends up behind the inserted text.
void ReplaceText(ImGuiInputTextCallbackData& data, const std::string& text) {
  data.DeleteChars(0, data.BufTextLen);
  data.InsertChars(0, text.c_str());
}

}  // namespace

int ConsoleDialog::InputTextCallback(ImGuiInputTextCallbackData* data) {
  ConsoleDialog& console = *static_cast<ConsoleDialog*>(data->UserData);
  // ImGui makes one call a frame, so text may have arrived in the same frame as a Tab or an arrow.
  console.UpdateCompletionCandidates({data->Buf, static_cast<size_t>(data->BufTextLen)});
  if (data->EventFlag == ImGuiInputTextFlags_CallbackCompletion) {
    console.ApplyCompletion(*data);
  } else if (data->EventFlag == ImGuiInputTextFlags_CallbackHistory) {
    const bool up = data->EventKey == ImGuiKey_UpArrow;
    if (console.completion_.candidates.empty()) {
      console.BrowseHistory(*data, up);
    } else {
      console.MoveCompletionSelection(up);
    }
  }
  return 0;
}

void ConsoleDialog::UpdateCompletionCandidates(std::string_view text) {
  std::vector<std::string> candidates;
  // A name recalled from the history gets no candidates, or they would take over the arrow keys.
  const bool is_recalled = history_position_ && history_[*history_position_] == text;
  // A space means that the name is finished and an argument follows.
  if (!text.empty() && !text.contains(' ') && !is_recalled) {
    candidates = cvar::ListFlags();
    std::erase_if(candidates, [&](const std::string& name) { return !name.starts_with(text); });
  }
  // This runs in every frame, so an unchanged list is left alone; replacing it would drop the
  // selection.
  if (candidates != completion_.candidates) completion_ = {std::move(candidates)};
}

void ConsoleDialog::ApplyCompletion(ImGuiInputTextCallbackData& data) {
  const auto& [candidates, selected] = completion_;
  if (candidates.empty()) return;
  if (selected || candidates.size() == 1) {
    // The space ends the name, so the next update offers no candidates for it.
    ReplaceText(data, candidates[selected.value_or(0)] + ' ');
    // Cleared only now, because candidates and selected refer into completion_.
    completion_ = {};
    return;
  }
  // The list is sorted, so what its ends share, all share.
  const std::string& first = candidates.front();
  // For "log_file" and "log_flush" this gives "log_f". Each candidate starts with the typed text,
  // so the result is never shorter than that.
  ReplaceText(data, {first.begin(), std::ranges::mismatch(first, candidates.back()).in1});
}

// Needs at least one candidate, which the callback checks. Without a selection, up picks the last
// and down the first: with three candidates, (0 + 2) % 3 = 2 and (2 + 1) % 3 = 0.
void ConsoleDialog::MoveCompletionSelection(bool up) {
  auto& [candidates, selected] = completion_;
  const size_t count = candidates.size();
  selected =
      up ? (selected.value_or(0) + count - 1) % count : (selected.value_or(count - 1) + 1) % count;
}

void ConsoleDialog::BrowseHistory(ImGuiInputTextCallbackData& data, bool up) {
  // One past the newest entry is the empty line.
  const size_t position = history_position_.value_or(history_.size());
  // At either end the key does nothing, so the text in the field stays.
  if (position == (up ? 0 : history_.size())) return;
  history_position_ = up ? position - 1 : position + 1;
  // The position must not stay at the size, since UpdateCompletionCandidates uses it as an index.
  if (history_position_ == history_.size()) history_position_.reset();
  ReplaceText(data, history_position_ ? history_[*history_position_] : "");
}

void ConsoleDialog::ExecuteCommand(std::string_view line) {
  using spdlog::level::info, spdlog::level::warn;
  line = TrimSpaces(line);
  if (line.empty()) return;
  if (history_.empty() || history_.back() != line) history_.emplace_back(line);
  if (history_.size() > kHistorySize) history_.pop_front();
  // Dropping the oldest entry shifts the others, so an old position would point to a different
  // line.
  history_position_.reset();
  scroll_to_bottom_pending_ = true;

  if (line == "help" || line == "?") {
    for (const std::string& name : cvar::ListFlags()) {
      AddLocal(info, fmt::format("  {} = {}  ({})", name, cvar::GetFlagByName(name),
                                 cvar::GetFlagInfo(name)->description));
    }
    return;
  }
  // Without a space, find returns npos and the name is the whole line, which leaves the argument
  // empty.
  const std::string_view name = line.substr(0, line.find(' '));
  const std::string_view argument = TrimSpaces(line.substr(name.size()));
  const cvar::FlagEntry* flag = cvar::GetFlagInfo(name);
  if (flag && flag->type == cvar::FlagType::Command) {
    // Added before the command runs, so that the reply is placed ahead of what the command logs.
    AddLocal(info, fmt::format("[console] > {}{}{}", name, argument.empty() ? "" : " ", argument));
    cvar::InvokeCommand(name, argument);
  } else if (!flag) {
    AddLocal(warn, fmt::format("[console] unknown cvar: {}", name));
  } else if (argument.empty()) {
    AddLocal(info, fmt::format("[console] {} = {}", name, cvar::GetFlagByName(name)));
  } else if (cvar::SetFlagByName(name, argument)) {
    AddLocal(info, fmt::format("[console] {} = {}", name, argument));
  } else {
    // The registry logs why.
    AddLocal(warn, fmt::format("[console] {} stays {}: '{}' was refused", name,
                               cvar::GetFlagByName(name), argument));
  }
}

void ConsoleDialog::AddLocal(spdlog::level::level_enum level, std::string text) {
  local_entries_.push_back(
      {{level, std::string(kConsoleCategory), std::move(text)}, sink_ ? sink_->generation() : 0});
}

}  // namespace qel::ui
