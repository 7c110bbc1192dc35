/*
 * Defines the input settings that the drivers' setup and `InputSystem` read.
 */
#include <qel/input/flags.h>

QEL_DEFINE_FLAG(std::string, input_backend, "sdl", "Input", "Input backend: sdl, xinput")
    .allowed({"sdl", "xinput"})
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);
QEL_DEFINE_FLAG(bool, guide_button, false, "Input", "Enable guide button pass-through");
// `InputSystem::ToggleVibration` sets this flag by its name in a string, so the two must match.
QEL_DEFINE_FLAG(bool, vibration, true, "Input", "Enable controller vibration");
// Takes a fraction despite its name: 0.25 is a quarter of the range.
QEL_DEFINE_FLAG(double, left_stick_deadzone_percentage, 0.0, "Input",
                "Deadzone applied to the left stick, as a fraction of its range")
    .range(0, 1);
QEL_DEFINE_FLAG(double, right_stick_deadzone_percentage, 0.0, "Input",
                "Deadzone applied to the right stick, as a fraction of its range")
    .range(0, 1);
