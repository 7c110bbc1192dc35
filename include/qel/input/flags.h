/*
 * Declares the input settings as typed flags for the code that includes it.
 */
#pragma once

#include <qel/cvar.h>

QEL_DECLARE_FLAG(std::string, input_backend);
QEL_DECLARE_FLAG(bool, guide_button);
QEL_DECLARE_FLAG(bool, vibration);
QEL_DECLARE_FLAG(double, left_stick_deadzone_percentage);
QEL_DECLARE_FLAG(double, right_stick_deadzone_percentage);
