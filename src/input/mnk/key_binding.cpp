/*
 * Parses one control's key text into a list of chords and tests them against the held keys. The
 * constructor splits at commas and trims each piece; ParseChord strips modifier prefixes until the
 * rest has to be a key name. IsDown then only compares bits, so the text is never parsed again.
 */
#include "input/mnk/key_binding.h"

#include <qel/string/utf8.h>
#include <qel/ui/virtual_key.h>

#include <algorithm>
#include <ranges>

namespace qel::input::mnk {
namespace {

using ui::VirtualKey;

std::string_view TrimSpaces(std::string_view text) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with(' ')) text.remove_suffix(1);
  return text;
}

bool ConsumePrefix(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

VirtualKey FindKey(std::string_view name) {
  for (const auto& entry : ui::GetVirtualKeyNames()) {
    if (string::utf8_equal_case(entry.name, name)) return entry.key;
  }
  return VirtualKey::kNone;
}

}  // namespace

KeyBinding::KeyBinding(std::string_view text) {
  for (const auto alternative : std::views::split(text, ',')) {
    const Chord chord = ParseChord(TrimSpaces(std::string_view(alternative)));
    // An unknown key name leaves the key at 0, and dropping it here means that IsDown never looks
    // up keys[0].
    if (chord.key) alternatives_.push_back(chord);
  }
}

KeyBinding::Chord KeyBinding::ParseChord(std::string_view text) {
  Chord chord;
  while (true) {
    if (ConsumePrefix(text, "Shift+")) {
      chord.shift = true;
    } else if (ConsumePrefix(text, "Ctrl+") || ConsumePrefix(text, "Control+")) {
      chord.control = true;
    } else if (ConsumePrefix(text, "Alt+")) {
      chord.alt = true;
    } else {
      chord.key = static_cast<u8>(FindKey(text));
      return chord;
    }
  }
}

bool KeyBinding::IsDown(const KeyStates& keys) const {
  const auto held = [&](VirtualKey key) { return keys[static_cast<size_t>(key)]; };
  return std::ranges::any_of(alternatives_, [&](const Chord& chord) {
    // Modifiers are compared for equality in both directions: with Shift and Up held, "Up" fails
    // because its shift is false, and "Shift+Up" passes.
    return keys[chord.key] && chord.shift == held(VirtualKey::kShift) &&
           chord.control == held(VirtualKey::kControl) && chord.alt == held(VirtualKey::kAlt);
  });
}

}  // namespace qel::input::mnk
