#pragma once

#include <qel/types.h>

#include <string_view>

namespace qel::graphics::video_mode_util {

// Reads the name of a common size, such as "1080p" or "4k", or a size itself, such as "1280x720".
// The outputs change only when it is one.
bool TryParseResolutionPreset(std::string_view text, i32& width, i32& height);

// The configured picture size: that of the preset, else the window's, else the video mode's.
// Returns false when none is valid.
bool ResolveConfiguredSize(i32& width, i32& height);

}  // namespace qel::graphics::video_mode_util
