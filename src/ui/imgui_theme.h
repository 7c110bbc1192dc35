/*
 * Declares the setup of ImGui's fonts and of its style.
 */
#pragma once

#include <imgui.h>

namespace qel::ui {

void AddDefaultFonts(ImFontAtlas& atlas);
void ApplyDefaultStyle(ImGuiStyle& style);

}  // namespace qel::ui
