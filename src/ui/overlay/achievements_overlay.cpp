/*
 * Draws the achievements window: a summary with counts, score and a progress bar, and below it a
 * scrolling list with one row per achievement. The list is fetched once per drawn frame and serves
 * both parts, while the unlocked state is asked for each achievement in each part. The rows take
 * their icons from the icon cache.
 */
#include <qel/ui/overlay/achievements_overlay.h>

#include <vector>

namespace qel::ui {

void AchievementsOverlayDialog::OnDraw(ImGuiIO& io) {
  // Applies only until ImGui has a position of its own for the window, so it stays where the user
  // moves it. The pivot centres it: on a display 1280 wide, a window of 640 starts at 320.
  ImGui::SetNextWindowPos({io.DisplaySize.x * 0.5f, 40}, ImGuiCond_FirstUseEver, {0.5f, 0});
  ImGui::SetNextWindowSize({640, 560}, ImGuiCond_FirstUseEver);
  ImGui::SetNextWindowBgAlpha(0.92f);
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, style().window_padding);
  ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, style().item_spacing);
  if (ImGui::Begin("Achievements##overlay", nullptr, ImGuiWindowFlags_NoCollapse)) {
    const std::vector<system::AchievementInfo> list = achievements_->ListAchievements();
    DrawSummary(list);
    // A child window scrolls by itself, so the summary above stays in view. EndChild has to follow
    // whatever BeginChild returns.
    ImGui::BeginChild("##achlist");
    for (const system::AchievementInfo& achievement : list) DrawRow(achievement);
    ImGui::EndChild();
  }
  ImGui::End();
  ImGui::PopStyleVar(2);
}

void AchievementsOverlayDialog::DrawSummary(std::span<const system::AchievementInfo> list) {
  size_t unlocked_count = 0;
  u32 unlocked_score = 0;
  u32 total_score = 0;
  for (const system::AchievementInfo& achievement : list) {
    total_score += achievement.gamerscore;
    // A locked achievement still counts towards the total. With 10G unlocked and 20G locked the
    // texts read "1 / 2 unlocked" and "10G / 30G", and the bar stands at one half, because it
    // follows the count and not the score.
    if (!achievements_->IsUnlocked(achievement.id)) continue;
    ++unlocked_count;
    unlocked_score += achievement.gamerscore;
  }
  ImGui::TextColored(style().summary_color, "%zu / %zu unlocked", unlocked_count, list.size());
  ImGui::SameLine();
  ImGui::TextColored(style().gamerscore_color, "%uG / %uG", unlocked_score, total_score);

  ImGui::PushStyleColor(ImGuiCol_PlotHistogram, style().progress_color);
  // An empty list would otherwise divide zero by zero. The width of -1 stretches the bar to the
  // right edge.
  ImGui::ProgressBar(list.empty() ? 0 : static_cast<float>(unlocked_count) / list.size(), {-1, 6},
                     "");
  ImGui::PopStyleColor();
  ImGui::TextDisabled("Unlock progress is saved automatically");
  ImGui::Separator();
  ImGui::Spacing();
}

void AchievementsOverlayDialog::DrawRow(const system::AchievementInfo& achievement) {
  // The background's height is known only after the text has been laid out, so the background goes
  // to a channel of its own that is drawn first.
  enum Channel { kBackground, kContents, kChannelCount };
  constexpr float kInset = 2;
  const bool unlocked = achievements_->IsUnlocked(achievement.id);
  ImDrawList* draw_list = ImGui::GetWindowDrawList();
  // Keeps ImGui's ids in one row apart from those in the next.
  ImGui::PushID(static_cast<int>(achievement.id));
  draw_list->ChannelsSplit(kChannelCount);
  draw_list->ChannelsSetCurrent(kContents);

  // Taken before the first spacer, as the bottom edge is read after the last one, so the
  // background covers both.
  const float top = ImGui::GetCursorScreenPos().y;
  ImGui::Dummy({0, kInset});
  DrawRowContents(achievement, unlocked);
  ImGui::Dummy({0, kInset});
  if (unlocked) {
    // Measured from the window and not from the cursor, so the background spans the whole width
    // less 2 pixels on each side.
    const float left = ImGui::GetWindowPos().x;
    draw_list->ChannelsSetCurrent(kBackground);
    draw_list->AddRectFilled(
        {left + kInset, top},
        {left + ImGui::GetWindowWidth() - kInset, ImGui::GetCursorScreenPos().y},
        ImGui::GetColorU32(style().unlocked_row_color), style().row_rounding);
  }

  // Needed for locked rows too, since every split must be merged before the next row splits again.
  // Merging puts the background's commands ahead of the contents.
  draw_list->ChannelsMerge();
  ImGui::Separator();
  ImGui::PopID();
}

void AchievementsOverlayDialog::DrawRowContents(const system::AchievementInfo& achievement,
                                                bool unlocked) {
  const AchievementsStyle& look = style();
  const ImVec2 icon_size = {look.icon_size, look.icon_size};
  if (ImmediateTexture* icon = icon_cache_.GetIcon(achievement)) {
    ImGui::ImageWithBg(ToImTextureID(icon), icon_size, {0, 0}, {1, 1}, {0, 0, 0, 0},
                       unlocked ? look.unlocked_icon_tint : look.locked_icon_tint);
  } else {
    // Takes the icon's place, so the text of all rows starts at the same column.
    ImGui::Dummy(icon_size);
  }
  ImGui::SameLine();

  // The group keeps the description to the right of the icon, under the label.
  ImGui::BeginGroup();
  const ImVec4& color = unlocked ? look.unlocked_color : look.locked_color;
  ImGui::TextColored(color, "%s", unlocked ? "[*]" : "[ ]");
  ImGui::SameLine();
  ImGui::TextColored(look.gamerscore_color, "%uG", achievement.gamerscore);
  ImGui::SameLine();
  // Passed as an argument, because a percent sign in the text would be read as a format. The same
  // goes for the description.
  ImGui::TextColored(color, "%s", achievement.label.c_str());
  ImGui::PushStyleColor(ImGuiCol_Text,
                        unlocked ? look.unlocked_description_color : look.locked_description_color);
  ImGui::TextWrapped(
      "%s", (unlocked ? achievement.description : achievement.unachieved_description).c_str());
  ImGui::PopStyleColor();
  ImGui::EndGroup();
}

}  // namespace qel::ui
