/*
 * Prepares the look of the ImGui interface: the glyphs in the font atlas and the colours and
 * corners in the style. The embedded Latin font goes in first, because the Japanese glyphs are
 * merged into it and need a font to join. The colours come from a table, and the tab colours are
 * then copied from entries that the table has just set.
 */
#include "ui/imgui_theme.h"

#include <qel/logging.h>
#include <qel/types.h>

#include <utility>

namespace qel::ui {
namespace {

// Static storage, so the bytes outlive an atlas that only points at them.
constexpr u8 kProggyTiny[] = {
#include "proggy_tiny.inc"
};

// Where Debian, Fedora and Arch install fonts with Japanese glyphs.
constexpr const char* kJapaneseFonts[] = {
    "/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc",
    "/usr/share/fonts/google-noto-sans-cjk-fonts/NotoSansCJK-Regular.ttc",
    "/usr/share/fonts/noto-cjk/NotoSansCJK-Regular.ttc",
    "/usr/share/fonts/truetype/fonts-japanese-gothic.ttf",
    "/usr/share/fonts/truetype/droid/DroidSansFallbackFull.ttf",
};

// Red, green, blue and alpha from 0 to 1. A colour without a row keeps the value the style already
// had, apart from the tab colours that ApplyDefaultStyle derives.
constexpr std::pair<ImGuiCol, ImVec4> kColors[] = {
    {ImGuiCol_Text, {0.89f, 0.9f, 0.9f, 1}},
    {ImGuiCol_TextDisabled, {0.6f, 0.6f, 0.6f, 1}},
    {ImGuiCol_WindowBg, {0, 0.06f, 0, 1}},
    {ImGuiCol_ChildBg, {0, 0, 0, 0}},
    {ImGuiCol_PopupBg, {0.2f, 0.2f, 0.2f, 0.99f}},
    {ImGuiCol_Border, {0, 0.35f, 0, 1}},
    {ImGuiCol_BorderShadow, {0, 0, 0, 0}},
    {ImGuiCol_FrameBg, {0.8f, 0.8f, 0.8f, 0.3f}},
    {ImGuiCol_FrameBgHovered, {0.9f, 0.8f, 0.8f, 0.4f}},
    {ImGuiCol_FrameBgActive, {0.9f, 0.65f, 0.65f, 0.45f}},
    {ImGuiCol_TitleBg, {0, 0.4f, 0, 1}},
    {ImGuiCol_TitleBgActive, {0.16f, 0.65f, 0, 1}},
    {ImGuiCol_TitleBgCollapsed, {0, 0.33f, 0, 1}},
    {ImGuiCol_MenuBarBg, {0, 0.35f, 0, 1}},
    {ImGuiCol_ScrollbarBg, {0, 0.4f, 0.11f, 0.59f}},
    {ImGuiCol_ScrollbarGrab, {0, 0.68f, 0, 0.68f}},
    {ImGuiCol_ScrollbarGrabHovered, {0, 1, 0.15f, 0.62f}},
    {ImGuiCol_ScrollbarGrabActive, {0, 0.91f, 0.09f, 0.4f}},
    {ImGuiCol_CheckMark, {0.74f, 0.9f, 0.72f, 0.5f}},
    {ImGuiCol_SliderGrab, {1, 1, 1, 0.3f}},
    {ImGuiCol_SliderGrabActive, {0.34f, 0.75f, 0.11f, 1}},
    {ImGuiCol_Button, {0.15f, 0.56f, 0.11f, 0.6f}},
    {ImGuiCol_ButtonHovered, {0.19f, 0.72f, 0.09f, 1}},
    {ImGuiCol_ButtonActive, {0.19f, 0.6f, 0.09f, 1}},
    {ImGuiCol_Header, {0, 0.4f, 0, 0.71f}},
    {ImGuiCol_HeaderHovered, {0, 0.6f, 0.26f, 0.8f}},
    {ImGuiCol_HeaderActive, {0, 0.75f, 0, 0.8f}},
    {ImGuiCol_Separator, {0, 0.35f, 0, 1}},
    {ImGuiCol_SeparatorHovered, {0.36f, 0.89f, 0.38f, 1}},
    {ImGuiCol_SeparatorActive, {0.13f, 0.5f, 0.11f, 1}},
    {ImGuiCol_ResizeGrip, {1, 1, 1, 0.3f}},
    {ImGuiCol_ResizeGripHovered, {1, 1, 1, 0.6f}},
    {ImGuiCol_ResizeGripActive, {1, 1, 1, 0.9f}},
    {ImGuiCol_PlotLines, {1, 1, 1, 1}},
    {ImGuiCol_PlotLinesHovered, {0.9f, 0.7f, 0, 1}},
    {ImGuiCol_PlotHistogram, {0.9f, 0.7f, 0, 1}},
    {ImGuiCol_PlotHistogramHovered, {1, 0.6f, 0, 1}},
    {ImGuiCol_TextSelectedBg, {0, 1, 0, 0.21f}},
    {ImGuiCol_ModalWindowDimBg, {0.2f, 0.2f, 0.2f, 0.35f}},
};

// One sample per pixel and glyphs aligned to whole pixels keep small text sharp instead of
// smearing it over neighbouring pixels.
ImFontConfig PixelFontConfig() {
  ImFontConfig config;
  config.OversampleH = config.OversampleV = 1;
  config.PixelSnapH = true;
  return config;
}

// Adds the glyphs to the font that was added last, so a base font must already be in the atlas.
// The first file that loads ends the search; false means that none did.
bool MergeJapaneseFont(ImFontAtlas& atlas) {
  ImFontConfig config = PixelFontConfig();
  config.MergeMode = true;
  // A missing file is expected here, since each system has its own paths. With this flag ImGui
  // returns null for it instead of raising an error, and the loop tries the next path.
  config.Flags |= ImFontFlags_NoLoadError;
  for (const char* path : kJapaneseFonts) {
    if (atlas.AddFontFromFileTTF(path, 12, &config, atlas.GetGlyphRangesJapanese())) return true;
  }
  return false;
}

}  // namespace

void AddDefaultFonts(ImFontAtlas& atlas) {
  // Pairs of first and last character, both inclusive, closed by a zero. It is static because
  // ImGui keeps the pointer after this call.
  static constexpr ImWchar kLatin1[] = {0x20, 0xFF, 0};
  ImFontConfig config = PixelFontConfig();
  // Otherwise the atlas would try to free the static array when it is destroyed.
  config.FontDataOwnedByAtlas = false;
  atlas.AddFontFromMemoryTTF(const_cast<u8*>(kProggyTiny), sizeof(kProggyTiny), 10, &config,
                             kLatin1);
  if (!MergeJapaneseFont(atlas)) {
    QEL_LOG_WARN(log::core, "Unable to load Japanese font; JP characters will be boxes");
  }
}

void ApplyDefaultStyle(ImGuiStyle& style) {
  style.WindowRounding = style.ScrollbarRounding = style.TabRounding = 0;
  ImVec4* colors = style.Colors;
  for (const auto& [index, color] : kColors) colors[index] = color;
  // These must follow the loop, because they read the style and not the table. Before it,
  // ImGuiCol_Tab would get the button colour of the previous style instead of {0.15, 0.56, 0.11,
  // 0.6}.
  colors[ImGuiCol_Tab] = colors[ImGuiCol_Button];
  colors[ImGuiCol_TabHovered] = colors[ImGuiCol_ButtonHovered];
  colors[ImGuiCol_TabSelected] = colors[ImGuiCol_ButtonActive];
  colors[ImGuiCol_TabDimmed] = colors[ImGuiCol_FrameBg];
  colors[ImGuiCol_TabDimmedSelected] = colors[ImGuiCol_FrameBgHovered];
}

}  // namespace qel::ui
