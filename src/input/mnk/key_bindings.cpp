/*
 * Keeps the chords of all controls in one list and finds the controls that the held keys press.
 * Set replaces the chords of one control and then recomputes the modifiers that are bound by
 * themselves, which Matches tolerates beside other chords. The result for one control thus depends
 * on the bindings of the others, and FindDown also drops a chord when a more specific one with the
 * same key matches.
 */
#include "input/mnk/key_bindings.h"

#include <qel/string/utf8.h>
#include <qel/ui/virtual_key.h>

#include <algorithm>
#include <initializer_list>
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

KeyStates KeySet(std::initializer_list<VirtualKey> keys) {
  KeyStates set;
  for (const VirtualKey key : keys) set.set(static_cast<size_t>(key));
  return set;
}

const KeyStates kModifiers = KeySet({VirtualKey::kShift, VirtualKey::kControl, VirtualKey::kAlt});

bool IsSubset(const KeyStates& part, const KeyStates& whole) { return (part & ~whole).none(); }

}  // namespace

void KeyBindings::Set(size_t control, std::string_view text) {
  std::erase_if(chords_, [&](const Chord& chord) { return chord.control == control; });
  for (const auto alternative : std::views::split(text, ',')) {
    const std::string_view keys = TrimSpaces(std::string_view(alternative));
    // Empty text leaves the control without chords, and gives no warning because it names no
    // unknown key.
    if (keys.empty()) continue;
    if (const Chord chord = ParseChord(control, keys); chord.key) {
      chords_.push_back(chord);
    } else {
      ui::WarnOfUnknownKey(kPadControls[control].variable, keys);
    }
  }
  // Rebuilt from the whole list, because the erased chords may have bound a modifier that another
  // control still binds.
  bound_modifiers_.reset();
  for (const Chord& chord : chords_) {
    if (chord.modifiers.none() && kModifiers[chord.key]) bound_modifiers_.set(chord.key);
  }
}

KeyBindings::Chord KeyBindings::ParseChord(size_t control, std::string_view text) {
  Chord chord = {.control = control};
  while (true) {
    if (ConsumePrefix(text, "Shift+")) {
      chord.modifiers |= KeySet({VirtualKey::kShift});
    } else if (ConsumePrefix(text, "Ctrl+") || ConsumePrefix(text, "Control+")) {
      chord.modifiers |= KeySet({VirtualKey::kControl});
    } else if (ConsumePrefix(text, "Alt+")) {
      chord.modifiers |= KeySet({VirtualKey::kAlt});
    } else {
      chord.key = static_cast<u8>(FindKey(text));
      return chord;
    }
  }
}

PadControlSet KeyBindings::FindDown(const KeyStates& keys) const {
  PadControlSet down;
  for (const Chord& chord : chords_) {
    if (!Matches(chord, keys)) continue;
    // With "Shift" bound to some control, holding Shift and Up matches both "Up" and "Shift+Up".
    // The empty modifier set is a subset of {Shift}, so "Up" gives way. Chords with equal
    // modifiers do not outdo each other, so one key can press two controls.
    const bool is_outdone = std::ranges::any_of(chords_, [&](const Chord& other) {
      return other.key == chord.key && other.modifiers != chord.modifiers &&
             IsSubset(chord.modifiers, other.modifiers) && Matches(other, keys);
    });
    if (!is_outdone) down.set(chord.control);
  }
  return down;
}

bool KeyBindings::Matches(const Chord& chord, const KeyStates& keys) const {
  KeyStates allowed = chord.modifiers | bound_modifiers_;
  allowed.set(chord.key);  // which may be a modifier, as in "Ctrl+Shift"
  // With only "Shift" bound by itself, "W" passes while Shift is held, but fails while Ctrl is
  // held, which is not in the allowed set.
  return keys[chord.key] && IsSubset(chord.modifiers, keys) && IsSubset(keys & kModifiers, allowed);
}

}  // namespace qel::input::mnk
