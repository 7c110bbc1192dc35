#pragma once

namespace qel::ui {

// Xlib ends the process for any failed request, but a window can disappear before a request for it
// arrives: SDL wakes the event loop from other threads with an event to a window that the main
// thread may be closing. After this call such requests are ignored.
void IgnoreX11RequestsToClosedWindows();

}  // namespace qel::ui
