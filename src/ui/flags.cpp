/*
 * Defines the settings for running without a UI, for the host window and for the guest's video
 * mode, with their defaults and limits. The definitions only hold values; the code that reads a
 * setting gives it its effect.
 */
#include <qel/ui/flags.h>

using qel::cvar::Lifecycle;

QEL_DEFINE_FLAG(bool, headless, false, "Kernel",
                "Don't display any UI, using defaults for prompts as needed");

// Zero has to stay inside the range, since it is the default and means that no size was chosen.
QEL_DEFINE_FLAG(i32, window_width, 0, "UI/Window",
                "Window width in logical pixels (0 = use app default)")
    .range(0, 8192);
QEL_DEFINE_FLAG(i32, window_height, 0, "UI/Window",
                "Window height in logical pixels (0 = use app default)")
    .range(0, 8192);
QEL_DEFINE_FLAG(bool, fullscreen, true, "UI/Window", "Start the window in fullscreen mode");
QEL_DEFINE_FLAG(
    bool, fullscreen_exclusive, false, "UI/Window",
    "Switch the display mode in fullscreen instead of going borderless at the desktop mode");
QEL_DEFINE_FLAG(i32, monitor, 0, "UI/Window",
                "Monitor index to display on (0 = default, 1 = primary, 2 = second monitor, etc.)")
    .range(0, 16);
QEL_DEFINE_FLAG(std::string, video_driver, "", "UI/Window",
                "SDL video driver to use, such as \"wayland\" or \"x11\". Empty picks SDL's "
                "default for the session")
    .lifecycle(Lifecycle::RequiresRestart);

// Width and height are limited separately, so a mode such as 640x4095 passes and readers cannot
// rely on a 16:9 shape.
QEL_DEFINE_FLAG(i32, video_mode_width, 1280, "Display", "Guest video mode width in pixels")
    .range(640, 4095)
    .lifecycle(Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(i32, video_mode_height, 720, "Display", "Guest video mode height in pixels")
    .range(480, 4095)
    .lifecycle(Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(std::string, resolution, "", "Display",
                "Common resolution preset for both guest video mode and window (for example: 720p, "
                "1080p, 1440p, 4k, 1280x720)");
// The lower limit keeps the vblank period finite: the range corresponds to about 41.7 ms down to
// 4.2 ms.
QEL_DEFINE_FLAG(double, video_mode_refresh_rate, 60, "Display",
                "Guest video mode refresh rate in Hz (the vblank timer follows changes)")
    .range(24, 240);
