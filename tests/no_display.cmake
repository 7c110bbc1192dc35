# Read by ctest before it starts any test: none may open a window on the user's display. VirtualDisplay undoes this for
# the programs that it starts.
set(ENV{QEL_HEADLESS} true)
unset(ENV{DISPLAY})
unset(ENV{WAYLAND_DISPLAY})
# Nor reach the user's session bus. Without an address, libdbus would try to launch one, and leak.
set(ENV{DBUS_SESSION_BUS_ADDRESS} disabled:)
# Nor may any play sound on the user's device, or need one.
set(ENV{SDL_AUDIO_DRIVER} dummy)
