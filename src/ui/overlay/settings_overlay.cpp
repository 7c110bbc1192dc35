/*
 * Draws the settings window: a category tree on the left and, on the right, a row for each
 * variable that matches the selected category or the search text. Both sides walk the cvar
 * registry anew in every frame. New values and commands are not carried out while the rows are
 * drawn, but stored in action_after_drawing_, which runs at the end of the frame when no loop over
 * the registry is active. Key binding spans several frames, and rebinding_ names the variable that
 * waits for a key.
 */
#include <qel/path.h>
#include <qel/string/utf8.h>
#include <qel/ui/overlay/settings_overlay.h>
#include <qel/ui/virtual_key.h>

#include <algorithm>
#include <map>
#include <ranges>
#include <string_view>

#include "ui/imgui_keys.h"
#include "ui/overlay/settings_editors.h"

namespace qel::ui {
namespace {

// Both panes end this far above the bottom of the window, which leaves room for the save button.
constexpr float kFooterHeight = 30;
constexpr float kCategoriesWidth = 160;
constexpr float kEditorColumn = 240;
constexpr float kEditorWidth = 160;

// The test for the slash keeps apart categories that merely begin alike:
// "Input/Keybinds/Controller" is within "Input/Keybinds", but "Input/KeybindsExtra" would not be.
// An empty parent does not match everything, so PassesFilter handles it separately.
bool IsWithin(std::string_view category, std::string_view parent) {
  return category.starts_with(parent) &&
         (category.size() == parent.size() || category[parent.size()] == '/');
}

bool IsKeyBind(const cvar::FlagEntry& flag) { return IsWithin(flag.category, "Input/Keybinds"); }

// Variables that are not editable still get a row, but a disabled one. Those for the controller
// can be changed only while mnk_mode is on.
bool IsEditable(const cvar::FlagEntry& flag) {
  if (flag.lifecycle == cvar::Lifecycle::InitOnly) return false;
  return flag.category != "Input/Keybinds/Controller" || cvar::Query<bool>("mnk_mode");
}

// A label that is too long for its column pushes the editor aside.
void ContinueAtEditorColumn() {
  ImGui::SameLine();
  ImGui::SetCursorPosX(std::max(ImGui::GetCursorPosX(), kEditorColumn));
}

struct LifecycleLook {
  ImVec4 color;
  const char* text;
};

LifecycleLook Describe(cvar::Lifecycle lifecycle, const SettingsStyle& style) {
  switch (lifecycle) {
    case cvar::Lifecycle::InitOnly:
      return {style.init_only_color, "Read-only - set at initialization only"};
    case cvar::Lifecycle::Live:
      return {style.live_color, "Live - changes apply immediately"};
    case cvar::Lifecycle::RequiresRestart:
      return {style.restart_color, "Requires restart to take effect"};
  }
  return {style.other_color, ""};
}

// Returns the name of the key or button pressed in this frame. The name is empty for Escape and for
// keys that cannot be bound.
std::optional<std::string> GetPressedKeyName() {
  // Escape comes first because the loop below would treat it like any other named key.
  if (ImGui::IsKeyPressed(ImGuiKey_Escape)) return "";
  if (ImGui::IsMouseClicked(ImGuiMouseButton_Left)) return "LMB";
  if (ImGui::IsMouseClicked(ImGuiMouseButton_Right)) return "RMB";
  if (ImGui::IsMouseClicked(ImGuiMouseButton_Middle)) return "MMB";
  for (int index = ImGuiKey_NamedKey_BEGIN; index < ImGuiKey_NamedKey_END; ++index) {
    // If several keys go down in the same frame, the first in ImGui's order wins.
    const auto key = static_cast<ImGuiKey>(index);
    if (ImGui::IsKeyPressed(key)) return VirtualKeyToString(ImGuiKeyToVirtualKey(key));
  }
  return std::nullopt;
}

}  // namespace

// A node of the category tree, which is rebuilt in each frame. The map keeps the children sorted
// by label, and full_path is what a click stores as the selection.
struct SettingsDialog::CatNode {
  std::string full_path;
  std::map<std::string, CatNode> children;
  bool is_category = false;  // some variable has exactly this category
};

void SettingsDialog::OnDraw(ImGuiIO&) {
  ImGui::SetNextWindowSize({620, 480}, ImGuiCond_FirstUseEver);
  ImGui::SetNextWindowBgAlpha(0.85f);
  if (ImGui::Begin("Settings##qel", nullptr, ImGuiWindowFlags_NoCollapse)) {
    ImGui::SetNextItemWidth(-1);
    ImGui::InputText("##search", search_text_.data(), search_text_.size());
    ImGui::Separator();
    DrawCategories();
    ImGui::SameLine();
    DrawVariables();
    ImGui::Separator();
    if (ImGui::Button("Save to config")) cvar::SaveConfig(config_path_);
    ImGui::SameLine();
    ImGui::TextDisabled("(%s)", path_to_utf8(config_path_.filename()).c_str());
  }
  ImGui::End();
  // The member is emptied before the call, so the action runs only once.
  if (action_after_drawing_) std::exchange(action_after_drawing_, nullptr)();
}

void SettingsDialog::DrawCategories() {
  CatNode root;
  for (const cvar::FlagEntry& flag : cvar::GetRegistry()) {
    CatNode* node = &root;
    for (const auto label : std::views::split(flag.category, '/')) {
      node = &node->children[std::string(label.begin(), label.end())];
      // The path is the category up to the end of this label: "UI/Presenter" gives "UI" for the
      // first node and "UI/Presenter" for the second.
      node->full_path.assign(flag.category.begin(), label.end());
    }
    node->is_category = true;
  }
  // The root's empty path selects everything.
  root.is_category = true;
  ImGui::BeginChild("##cats", {kCategoriesWidth, -kFooterHeight}, ImGuiChildFlags_Borders);
  DrawCategory(path_to_utf8(config_path_.stem()), root);
  ImGui::EndChild();
}

// Draws the node and then, if it is open, its children by recursion. A node that only groups
// others can be opened and closed, but a click on it does not change the selection.
void SettingsDialog::DrawCategory(const std::string& label, const CatNode& node) {
  const bool selected = node.is_category && node.full_path == selected_category_;
  if (node.children.empty()) {
    constexpr float kIndent = 8;
    ImGui::Indent(kIndent);
    if (ImGui::Selectable(label.c_str(), selected)) selected_category_ = node.full_path;
    ImGui::Unindent(kIndent);
    return;
  }
  // With OpenOnArrow, a single click on the label selects the category without folding it.
  const bool open = ImGui::TreeNodeEx(
      label.c_str(), ImGuiTreeNodeFlags_DefaultOpen | ImGuiTreeNodeFlags_OpenOnArrow |
                         (selected ? ImGuiTreeNodeFlags_Selected : 0));
  if (node.is_category && ImGui::IsItemClicked()) selected_category_ = node.full_path;
  // A closed node has pushed nothing, so TreePop would be unbalanced.
  if (!open) return;
  for (const auto& [child_label, child] : node.children) DrawCategory(child_label, child);
  ImGui::TreePop();
}

// Search text takes precedence over the selected category, so a search covers the whole registry.
bool SettingsDialog::PassesFilter(const cvar::FlagEntry& flag) const {
  if (search_text_[0] == '\0') {
    return selected_category_.empty() || IsWithin(flag.category, selected_category_);
  }
  const std::string wanted = string::utf8_lower_ascii(search_text_.data());
  return string::utf8_lower_ascii(flag.name).contains(wanted) || flag.description.contains(wanted);
}

void SettingsDialog::DrawVariables() {
  ImGui::BeginChild("##cvars", {0, -kFooterHeight});
  for (const cvar::FlagEntry& flag : cvar::GetRegistry()) {
    if (!PassesFilter(flag)) continue;
    // The rows use the same labels, such as "##v", and the name keeps their IDs apart.
    ImGui::PushID(flag.name.c_str());
    ImGui::BeginDisabled(!IsEditable(flag));
    if (IsKeyBind(flag)) {
      DrawKeyBindRow(flag);
    } else {
      DrawPlainRow(flag);
    }
    ImGui::EndDisabled();
    ImGui::PopID();
  }
  ImGui::EndChild();
}

void SettingsDialog::DrawKeyBindRow(const cvar::FlagEntry& flag) {
  const std::string key = flag.format();
  ImGui::Text("%-20s", flag.description.c_str());
  ContinueAtEditorColumn();
  // Keys are captured only while this row is drawn, so a filter that hides it suspends the wait.
  if (rebinding_ == flag.name) {
    ImGui::Button("Press any key...##v", {140, 0});
    CaptureKey(flag);
  } else {
    ImGui::Text("%-10s", key.c_str());
    ImGui::SameLine();
    // The button reacts when the mouse is released and capturing starts in the next frame, so this
    // click is not taken for the new key.
    if (ImGui::SmallButton("Rebind##v")) rebinding_ = flag.name;
    ImGui::SameLine();
    if (ImGui::SmallButton("Reset##v")) SetAfterDrawing(flag, flag.default_value);
  }

  // Unbound actions all have an empty text and would count as conflicts with each other.
  if (key.empty()) return;
  const auto conflicts =
      std::ranges::count_if(cvar::GetRegistry(), [&](const cvar::FlagEntry& other) {
        // The variable itself is left out by its address, so flag must be the registry's own entry
        // and not a copy.
        return &other != &flag && IsKeyBind(other) && other.format() == key;
      });
  if (conflicts == 0) return;
  ImGui::SameLine();
  ImGui::TextColored(style().conflict_color, "(!)");
  if (ImGui::IsItemHovered()) {
    ImGui::SetTooltip("Key '%s' is also bound to %td other action(s)", key.c_str(), conflicts);
  }
}

// Without a key press the wait goes on. An empty name ends it and keeps the old key.
void SettingsDialog::CaptureKey(const cvar::FlagEntry& flag) {
  std::optional<std::string> name = GetPressedKeyName();
  if (!name) return;
  rebinding_.clear();
  if (!name->empty()) SetAfterDrawing(flag, *std::move(name));
}

void SettingsDialog::DrawPlainRow(const cvar::FlagEntry& flag) {
  const LifecycleLook look = Describe(flag.lifecycle, style());
  ImGui::AlignTextToFramePadding();
  ImGui::TextColored(look.color, "%-20s", flag.name.c_str());
  // Disabled rows show the tooltip too, which tells why they are read-only.
  if (ImGui::IsItemHovered(ImGuiHoveredFlags_AllowWhenDisabled)) {
    ImGui::SetTooltip("%s%s[%s]", flag.description.c_str(), flag.description.empty() ? "" : "\n",
                      look.text);
  }
  ContinueAtEditorColumn();
  if (flag.type == cvar::FlagType::Command) {
    if (ImGui::Button(flag.name.c_str())) {
      action_after_drawing_ = [name = flag.name] { cvar::InvokeCommand(name, ""); };
    }
    return;
  }
  ImGui::SetNextItemWidth(kEditorWidth);
  if (auto value = DrawValueEditor(flag)) SetAfterDrawing(flag, *std::move(value));
}

// The action holds copies of the name and the value, so it does not depend on the registry entry
// or the row. A later call in the same frame replaces an earlier one.
void SettingsDialog::SetAfterDrawing(const cvar::FlagEntry& flag, std::string value) {
  action_after_drawing_ = [name = flag.name, value = std::move(value)] {
    cvar::SetFlagByName(name, value);
  };
}

}  // namespace qel::ui
