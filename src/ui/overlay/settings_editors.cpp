/*
 * Draws one input widget for a configuration variable and hands an edit back as text. The current
 * value is formatted as a string, parsed by the editor for its type and shown; a changed number is
 * clamped to its limits before it becomes a string again. Nothing is written to the variable here:
 * the caller has to store the result, and an empty optional means that there was no edit in this
 * frame.
 */
#include "ui/overlay/settings_editors.h"

#include <fmt/format.h>
#include <imgui.h>
#include <qel/types.h>

#include <algorithm>
#include <charconv>

namespace qel::ui {
namespace {

using Edit = std::optional<std::string>;

// The editors share this invisible label, so the caller must push an ID for each variable.
constexpr const char* kLabel = "##v";

// Compares as doubles, so a limit beyond the range of T is never converted to it.
template <typename T>
T Clamp(T value, const cvar::Constraints& limits) {
  if (limits.min && static_cast<double>(value) < *limits.min) return static_cast<T>(*limits.min);
  if (limits.max && static_cast<double>(value) > *limits.max) return static_cast<T>(*limits.max);
  return value;
}

Edit EditBool(const std::string& text) {
  bool value = text == "true" || text == "1" || text == "yes";
  if (!ImGui::Checkbox(kLabel, &value)) return std::nullopt;
  return value ? "true" : "false";
}

// T and type must name the same type, because InputScalar accesses the value and the steps through
// untyped pointers.
template <typename T>
Edit EditInteger(const std::string& text, const cvar::Constraints& limits, ImGuiDataType type) {
  static constexpr T kStep = 1;
  static constexpr T kFastStep = 100;
  T value = 0;
  // If the text does not parse, the value stays 0.
  std::from_chars(text.data(), text.data() + text.size(), value);
  if (!ImGui::InputScalar(kLabel, type, &value, &kStep, &kFastStep)) return std::nullopt;
  return std::to_string(Clamp(value, limits));
}

Edit EditDouble(const std::string& text, const cvar::Constraints& limits) {
  double value = 0;
  cvar::ParseDouble(text, value);
  if (!ImGui::InputDouble(kLabel, &value, 0, 0, "%.4f")) return std::nullopt;
  // The field shows four decimals, but the result carries six: 0.5 is returned as 0.500000.
  return fmt::format("{:.6f}", Clamp(value, limits));
}

Edit EditChoice(const std::string& text, const std::vector<std::string>& choices) {
  const auto found = std::ranges::find(choices, text);
  // The choices must not be empty. A value that is not among them shows as the first choice, but
  // the variable keeps it until the user picks one. As current refers into the list, the
  // comparisons of addresses below mark exactly one item.
  const std::string& current = found == choices.end() ? choices.front() : *found;
  if (!ImGui::BeginCombo(kLabel, current.c_str())) return std::nullopt;
  Edit chosen;
  for (const std::string& choice : choices) {
    if (ImGui::Selectable(choice.c_str(), &choice == &current)) chosen = choice;
    if (&choice == &current) ImGui::SetItemDefaultFocus();
  }
  ImGui::EndCombo();
  return chosen;
}

// The copy serves as the buffer for this frame, while ImGui keeps an edit in progress in its own
// state. The text is returned only on Enter.
Edit EditText(std::string text) {
  const auto resize = [](ImGuiInputTextCallbackData* data) {
    auto& buffer = *static_cast<std::string*>(data->UserData);
    buffer.resize(static_cast<size_t>(data->BufTextLen));
    // Resizing may move the string, so ImGui needs the new address.
    data->Buf = buffer.data();
    return 0;
  };
  if (!ImGui::InputText(kLabel, text.data(), text.size() + 1,
                        ImGuiInputTextFlags_EnterReturnsTrue | ImGuiInputTextFlags_CallbackResize,
                        resize, &text)) {
    return std::nullopt;
  }
  return text;
}

}  // namespace

Edit DrawValueEditor(const cvar::FlagEntry& flag) {
  const std::string text = flag.format();
  const cvar::Constraints& limits = flag.constraints;
  switch (flag.type) {
    case cvar::FlagType::Bool:
      return EditBool(text);
    case cvar::FlagType::Int32:
      return EditInteger<i32>(text, limits, ImGuiDataType_S32);
    case cvar::FlagType::Int64:
      return EditInteger<i64>(text, limits, ImGuiDataType_S64);
    case cvar::FlagType::UInt32:
      return EditInteger<u32>(text, limits, ImGuiDataType_U32);
    case cvar::FlagType::UInt64:
      return EditInteger<u64>(text, limits, ImGuiDataType_U64);
    case cvar::FlagType::Double:
      return EditDouble(text, limits);
    default:
      return limits.HasAllowedValues() ? EditChoice(text, limits.allowed_values) : EditText(text);
  }
}

}  // namespace qel::ui
