#pragma once

namespace qel::ui {

// Xlib ends the process for any failed request, but a window can disappear before a request for it
// arrives: SDL wakes the event loop from other threads with an event to a window that the main
// thread may be closing. After this call such requests are ignored. If the X server goes away, the
// process still ends, but the game may finish its saves first.
void SetX11ErrorHandlers();

}  // namespace qel::ui
