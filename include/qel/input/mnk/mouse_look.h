#pragma once

namespace qel::input::mnk {

// Whether the mouse may steer the right stick and be captured for it, provided that `mnk_mouse` is
// set. Process-wide and initially false; the application switches it off for its own menus.
void SetMouseLookActive(bool active);
bool IsMouseLookActive();

}  // namespace qel::input::mnk
