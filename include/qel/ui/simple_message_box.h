#pragma once

#include <string_view>

namespace qel {

enum class SimpleMessageBoxType { kInformation, kWarning, kError };

// Shows the message (UTF-8) in a window of its own, and returns when the user has closed that. To
// be called on the main thread. With `headless`, or without a display, the message is logged
// instead.
void ShowSimpleMessageBox(SimpleMessageBoxType type, std::string_view message);

}  // namespace qel
