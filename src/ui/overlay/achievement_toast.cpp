/*
 * Shows unlocked achievements one after another in the bottom right corner. Push queues an event
 * under a lock and then has the UI thread add the dialog to the drawer. From there OnDraw takes
 * the toast at the front of the queue, fades it by its age and removes the dialog once the queue
 * is empty.
 */
#include <qel/ui/overlay/achievement_toast.h>
#include <qel/ui/window.h>

#include <algorithm>

namespace qel::ui {
namespace {

using Seconds = std::chrono::duration<float>;

// Includes both fades, which leaves 3.7 seconds at full opacity.
constexpr Seconds kDuration{4.5f};
constexpr Seconds kFadeIn{0.3f};
constexpr Seconds kFadeOut{0.5f};

constexpr ImVec2 kSize = {320, 70};
constexpr ImVec2 kMargin = {16, 26};
constexpr ImGuiWindowFlags kWindowFlags = ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoMove |
                                          ImGuiWindowFlags_NoSavedSettings |
                                          ImGuiWindowFlags_NoInputs |
                                          // A toast must not take the keyboard from a text field.
                                          ImGuiWindowFlags_NoFocusOnAppearing;

}  // namespace

AchievementToastDialog::AchievementToastDialog(ImGuiDrawer* drawer,
                                               ImmediateDrawer* immediate_drawer, Runtime* runtime)
    : AchievementNotificationDialog(drawer), icon_cache_(immediate_drawer, runtime) {
  // With nothing queued there is nothing to draw, so the dialog stays out of the drawer until Push
  // adds it.
  drawer->RemoveDialog(this);
}

void AchievementToastDialog::Push(const system::AchievementEvent& event) {
  {
    const std::lock_guard lock(queue_mutex_);
    queue_.push_back({event.info});
  }
  // The event is queued before this call, so the dialog finds it even if OnDraw has removed the
  // dialog in between. The weak handle covers a dialog that is destroyed before the call runs,
  // which then does nothing.
  imgui_drawer()->window()->app_context().CallInUIThread([handle = weak_handle()] {
    if (const auto dialog = handle.lock()) dialog->imgui_drawer()->AddDialog(dialog.get());
  });
}

// A toast's time starts when it reaches the front, not when it is pushed. Of two pushed together,
// the second is stamped in the frame that drops the first and still gets its full 4.5 seconds. The
// result is a copy, so drawing needs no lock.
std::optional<AchievementToastDialog::PendingToast> AchievementToastDialog::AdvanceQueue(
    Clock::time_point now) {
  const std::lock_guard lock(queue_mutex_);
  for (; !queue_.empty(); queue_.pop_front()) {
    PendingToast& toast = queue_.front();
    if (!toast.shown_at) toast.shown_at = now;
    if (now - *toast.shown_at < kDuration) return toast;
  }
  return std::nullopt;
}

void AchievementToastDialog::OnDraw(ImGuiIO& io) {
  const Clock::time_point now = Now();
  const std::optional<PendingToast> toast = AdvanceQueue(now);
  if (!toast) return imgui_drawer()->RemoveDialog(this);
  const Seconds elapsed = now - *toast->shown_at;
  // The smallest term wins. After 0.15 seconds the fade-in gives 0.5, in the middle the limit of 1
  // applies, and after 4.25 seconds the fade-out gives 0.25 / 0.5 = 0.5.
  const float alpha = std::min({elapsed / kFadeIn, (kDuration - elapsed) / kFadeOut, 1.0f});
  DrawToast(toast->info, alpha, io.DisplaySize);
}

void AchievementToastDialog::DrawToast(const system::AchievementInfo& info, float alpha,
                                       ImVec2 display_size) {
  const ToastStyle& style = imgui_drawer()->style().toast;
  // On a display of 1280 by 720 the top left corner is at 944, 624.
  ImGui::SetNextWindowPos(
      {display_size.x - kSize.x - kMargin.x, display_size.y - kSize.y - kMargin.y});
  ImGui::SetNextWindowSize(kSize);
  ImGui::SetNextWindowBgAlpha(style.background_alpha * alpha);
  ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, style.rounding);
  // Fades the text, the icon and the border. The background's own alpha overrides it.
  ImGui::PushStyleVar(ImGuiStyleVar_Alpha, alpha);
  ImGui::PushStyleColor(ImGuiCol_Text, style.text_color);
  if (ImGui::Begin("##ach_toast", nullptr, kWindowFlags)) {
    if (ImmediateTexture* icon = icon_cache_.GetIcon(info)) {
      ImGui::Image(ToImTextureID(icon), {style.icon_size, style.icon_size});
      ImGui::SameLine();
    }
    ImGui::BeginGroup();
    ImGui::TextColored(style.title_color, "Achievement Unlocked");
    ImGui::TextUnformatted(info.label.c_str());
    ImGui::SameLine();
    ImGui::TextDisabled(" (%uG)", info.gamerscore);
    ImGui::EndGroup();
  }
  // ImGui requires this even when Begin returns false. The pops below match one colour and two
  // style variables.
  ImGui::End();
  ImGui::PopStyleColor();
  ImGui::PopStyleVar(2);
}

}  // namespace qel::ui
