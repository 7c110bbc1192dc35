#pragma once

#include <imgui.h>
#include <qel/ui/virtual_key.h>

#include <optional>

namespace qel::ui {

std::optional<ImGuiKey> VirtualKeyToImGuiKey(VirtualKey key);
// Returns VirtualKey::kNone for a key without a code.
VirtualKey ImGuiKeyToVirtualKey(ImGuiKey key);

}  // namespace qel::ui
