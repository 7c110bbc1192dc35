#pragma once

#include <qel/ui/ui_event.h>

#include <functional>
#include <string_view>

// A bind is an action on a key that the user can change: its name is also a configuration variable
// that holds the key's name.

namespace qel::ui {

// The callback runs under the binds' lock, so it must not register or unregister binds.
void RegisterBind(std::string_view name, std::string_view default_key, std::string_view description,
                  std::function<void()> callback);
// Removes the action. The variable stays.
void UnregisterBind(std::string_view name);

// Runs the first bind on the event's key and marks the event handled. Modifiers and repeats are not
// looked at. Call it on the UI thread, where the variables change.
bool ProcessKeyEvent(KeyEvent& event);

}  // namespace qel::ui
