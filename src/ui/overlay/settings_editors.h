#pragma once

#include <qel/cvar.h>

#include <optional>
#include <string>

namespace qel::ui {

// Draws the widget that suits a variable's type. Returns the new value if the user changed it.
std::optional<std::string> DrawValueEditor(const cvar::FlagEntry& flag);

}  // namespace qel::ui
