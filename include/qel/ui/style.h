/*
 * Gives the overlays their default look as plain aggregates of colours and sizes, gathered into
 * one Style. Nothing here applies or scales a value, so drawing code has to scale the sizes for
 * the DPI in use. Colours are red, green, blue and alpha, from 0 to 1.
 */
#pragma once

#include <imgui.h>

#include <array>

// Colours and metrics of the overlays. Sizes are pixels at 96 DPI.

namespace qel::ui {

struct AchievementsStyle {
  ImVec4 unlocked_color = {0.45f, 1, 0.55f, 1};
  ImVec4 unlocked_description_color = {0.7f, 0.85f, 0.72f, 1};
  ImVec4 locked_color = {0.78f, 0.8f, 0.84f, 1};
  ImVec4 locked_description_color = {0.5f, 0.52f, 0.56f, 1};
  ImVec4 gamerscore_color = {1, 0.82f, 0.3f, 1};
  ImVec4 unlocked_row_color = {0.16f, 0.3f, 0.18f, 0.55f};
  ImVec4 summary_color = {0.6f, 0.85f, 1, 1};
  ImVec4 progress_color = {0.3f, 0.8f, 0.4f, 1};
  // White multiplies an icon's texels by 1 and so leaves them unchanged; the locked tint scales
  // colour to 45% and opacity to 80%.
  ImVec4 unlocked_icon_tint = {1, 1, 1, 1};
  ImVec4 locked_icon_tint = {0.45f, 0.45f, 0.45f, 0.8f};
  ImVec2 window_padding = {14, 12};
  ImVec2 item_spacing = {8, 6};
  float icon_size = 44;
  float row_rounding = 3;
};

struct ToastStyle {
  ImVec4 text_color = {1, 1, 1, 1};
  ImVec4 title_color = {1, 0.85f, 0.2f, 1};
  float rounding = 6;
  float background_alpha = 0.88f;
  float icon_size = 44;
};

struct ConsoleStyle {
  // Ordered by level, trace at 0 to off at 6, so an entry inserted in the middle shifts the
  // colours after it.
  std::array<ImVec4, 7> level_colors = {{
      {0.5f, 0.5f, 0.5f, 1},  // trace
      {0.4f, 0.9f, 0.9f, 1},  // debug
      {1, 1, 1, 1},           // info
      {1, 1, 0, 1},           // warn
      {1, 0.4f, 0.4f, 1},     // error
      {1, 0, 0, 1},           // critical
      {1, 1, 1, 1},           // off
  }};
  ImVec4 completion_background = {0.1f, 0.1f, 0.1f, 0.95f};
  // On a scale of 0 to 255 this is 60, 90, 140 with an alpha of 200.
  ImVec4 completion_highlight = {0.235f, 0.353f, 0.549f, 0.784f};
};

struct DebugOverlayStyle {
  ImVec4 text_color = {1, 1, 1, 0.5f};  // of the watermark
};

struct SettingsStyle {
  ImVec4 conflict_color = {1, 0.8f, 0.2f, 1};
  // A variable's name is coloured by its lifecycle.
  ImVec4 live_color = {0.4f, 1, 0.4f, 1};
  ImVec4 restart_color = {1, 1, 0.4f, 1};
  ImVec4 init_only_color = {1, 0.4f, 0.4f, 1};
  ImVec4 other_color = {1, 1, 1, 1};
};

struct Style {
  AchievementsStyle achievements;
  ToastStyle toast;
  ConsoleStyle console;
  DebugOverlayStyle debug_overlay;
  SettingsStyle settings;
};

}  // namespace qel::ui
