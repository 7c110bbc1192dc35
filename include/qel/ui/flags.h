/*
 * Declares the configuration variables for headless running, window size and placement, video
 * driver and display mode, for use by code that does not define them.
 */
#pragma once

#include <qel/cvar.h>
#include <qel/types.h>

#include <string>

QEL_DECLARE_FLAG(bool, headless);

QEL_DECLARE_FLAG(i32, window_width);
QEL_DECLARE_FLAG(i32, window_height);
QEL_DECLARE_FLAG(bool, fullscreen);
QEL_DECLARE_FLAG(bool, fullscreen_exclusive);
QEL_DECLARE_FLAG(i32, monitor);
QEL_DECLARE_FLAG(std::string, video_driver);

QEL_DECLARE_FLAG(i32, video_mode_width);
QEL_DECLARE_FLAG(i32, video_mode_height);
QEL_DECLARE_FLAG(std::string, resolution);
QEL_DECLARE_FLAG(double, video_mode_refresh_rate);
