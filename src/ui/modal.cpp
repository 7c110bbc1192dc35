#include "ui/modal.h"

#include <cfloat>

namespace qel::ui {
namespace {

float LongestLine() { return ImGui::GetMainViewport()->WorkSize.x * 0.7f; }

}  // namespace

void DrawDialogText(const std::string& text) {
  // A fixed limit, because the dialog takes its own width from its contents.
  ImGui::PushTextWrapPos(LongestLine());
  ImGui::TextUnformatted(text.data(), text.data() + text.size());
  ImGui::PopTextWrapPos();
}

bool BeginModal(const std::string& title, ImGuiWindowFlags flags) {
  // The title bar has one line, in which ImGui hides what follows "##".
  const float width = ImGui::CalcTextSize(title.c_str()).x;
  const bool fits_bar = width <= LongestLine() && !title.contains('\n') && !title.contains("##");
  if (fits_bar) {
    const float padding = ImGui::GetStyle().FramePadding.x;
    ImGui::SetNextWindowSizeConstraints({width + 2 * padding, 0}, {FLT_MAX, FLT_MAX});
  } else {
    flags |= ImGuiWindowFlags_NoTitleBar;
  }
  // Where it was last time, another dialog of that name may have been smaller.
  ImGui::SetNextWindowPos(ImGui::GetMainViewport()->GetCenter(), ImGuiCond_Appearing, {0.5f, 0.5f});
  if (!ImGui::BeginPopupModal(title.c_str(), nullptr, flags | ImGuiWindowFlags_AlwaysAutoResize)) {
    return false;
  }
  if (!fits_bar) {
    DrawDialogText(title);
    ImGui::Separator();
  }
  return true;
}

}  // namespace qel::ui
