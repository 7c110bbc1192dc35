#pragma once

#include <qel/types.h>

#include <bitset>
#include <string_view>
#include <vector>

#include "input/mnk/pad_controls.h"

namespace qel::input::mnk {

// Indexed by ui::VirtualKey; includes the mouse buttons.
using KeyStates = std::bitset<256>;

// The keys that press the pad's controls.
//
// Modifiers must match exactly, so that "Up" and "Shift+Up" can be bound to different controls. One
// that is bound to a control by itself may be held with any key: with "Shift" bound, "W" still
// works while Shift is held, and "Up" does unless "Shift+Up" is bound as well.
class KeyBindings {
 public:
  // `text` has alternatives separated by commas, each a key name with optional modifiers, as in
  // "Shift+Up,Numpad8". Key names ignore case and modifiers do not. Malformed alternatives are
  // never down.
  void Set(size_t control, std::string_view text);

  PadControlSet FindDown(const KeyStates& keys) const;

 private:
  struct Chord {
    size_t control;
    u8 key;
    KeyStates modifiers;
  };

  static Chord ParseChord(size_t control, std::string_view text);
  bool Matches(const Chord& chord, const KeyStates& keys) const;

  std::vector<Chord> chords_;
  KeyStates bound_modifiers_;  // by themselves
};

}  // namespace qel::input::mnk
