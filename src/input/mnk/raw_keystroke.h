#pragma once

#include <qel/input/input.h>
#include <qel/ui/ui_event.h>

namespace qel::input::mnk {

// What a USB keyboard on the console would report for the event. The character is not known yet.
X_INPUT_KEYSTROKE MakeRawKeystroke(const ui::KeyEvent& event, bool down);

}  // namespace qel::input::mnk
