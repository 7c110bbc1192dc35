#pragma once

#include <imgui.h>

#include <string>

namespace qel::ui {

// Wraps the text before it makes a dialog wider than the program's window.
void DrawDialogText(const std::string& text);

// ImGui::BeginPopupModal for a dialog that is as large as its contents and shows its whole title.
bool BeginModal(const std::string& title, ImGuiWindowFlags flags = 0);

}  // namespace qel::ui
