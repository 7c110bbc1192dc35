#pragma once

#include <qel/cvar.h>
#include <qel/ui/imgui_dialog.h>

#include <array>
#include <filesystem>
#include <functional>
#include <string>
#include <utility>

namespace qel::ui {

// Lists and edits all configuration variables, and saves the changed ones to `config_path`.
class SettingsDialog : public ImGuiDialog {
 public:
  SettingsDialog(ImGuiDrawer* drawer, std::filesystem::path config_path)
      : ImGuiDialog(drawer), config_path_(std::move(config_path)) {}

  // True while the next key or click is going to become a bind's new key.
  bool is_rebinding() const { return !rebinding_.empty(); }

 protected:
  void OnDraw(ImGuiIO& io) override;

 private:
  struct CatNode;

  void DrawCategories();
  void DrawCategory(const std::string& label, const CatNode& node);
  void DrawVariables();
  bool PassesFilter(const cvar::FlagEntry& flag) const;
  void DrawKeyBindRow(const cvar::FlagEntry& flag);
  void CaptureKey(const cvar::FlagEntry& flag);
  void DrawPlainRow(const cvar::FlagEntry& flag);
  void SetAfterDrawing(const cvar::FlagEntry& flag, std::string value);
  const SettingsStyle& style() const { return imgui_drawer()->style().settings; }

  const std::filesystem::path config_path_;
  std::array<char, 128> search_text_ = {};
  std::string selected_category_;  // empty: all
  std::string rebinding_;          // the variable that waits for a key
  // Change callbacks and commands may register variables, which would move the rows being drawn.
  std::function<void()> action_after_drawing_;
};

}  // namespace qel::ui
