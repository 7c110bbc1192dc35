#pragma once

#include <qel/types.h>

#include <bitset>
#include <string_view>
#include <vector>

namespace qel::input::mnk {

// Indexed by ui::VirtualKey; includes the mouse buttons.
using KeyStates = std::bitset<256>;

// The keys that press one pad control: alternatives separated by commas, each a key name with
// optional modifiers, as in "Shift+Up,Numpad8". Key names ignore case and modifiers do not.
// Malformed alternatives are never down.
class KeyBinding {
 public:
  KeyBinding() = default;
  explicit KeyBinding(std::string_view text);

  // Modifiers must match exactly, so that "Up" and "Shift+Up" can be bound to different controls.
  bool IsDown(const KeyStates& keys) const;

 private:
  struct Chord {
    u8 key = 0;
    bool shift = false;
    bool control = false;
    bool alt = false;
  };

  static Chord ParseChord(std::string_view text);

  std::vector<Chord> alternatives_;
};

}  // namespace qel::input::mnk
