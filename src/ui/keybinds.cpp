#include <qel/cvar.h>
#include <qel/ui/keybinds.h>

#include <algorithm>
#include <deque>
#include <mutex>
#include <string>
#include <utility>

namespace qel::ui {
namespace {

struct BindEntry {
  std::string name;
  std::string key;
  std::function<void()> callback;
};

struct Binds {
  std::mutex mutex;
  // Entries never move, because their variables point into them.
  std::deque<BindEntry> entries;
};

Binds& binds() {
  static Binds instance;
  return instance;
}

}  // namespace

void RegisterBind(std::string_view name, std::string_view default_key, std::string_view description,
                  std::function<void()> callback) {
  const std::lock_guard lock(binds().mutex);
  BindEntry& bind = binds().entries.emplace_back(std::string(name), std::string(default_key),
                                                 std::move(callback));
  // The registry may call `parse` right now, so it must not take the lock.
  cvar::RegisterFlag({
      .name = bind.name,
      .type = cvar::FlagType::String,
      .category = "Input/Keybinds/System",
      .description = std::string(description),
      .parse =
          [&bind](std::string_view text) {
            if (!text.empty() && ParseVirtualKey(text) == VirtualKey::kNone) {
              WarnOfUnknownKey(bind.name, text);
            }
            bind.key = text;
            return true;
          },
      .format = [&bind] { return bind.key; },
      .default_value = std::string(default_key),
  });
}

void UnregisterBind(std::string_view name) {
  const std::lock_guard lock(binds().mutex);
  // Entries that were unregistered earlier stay in the list and must not hide a live one.
  const auto found = std::ranges::find_if(
      binds().entries, [&](const BindEntry& bind) { return bind.name == name && bind.callback; });
  if (found != binds().entries.end()) found->callback = nullptr;
}

bool ProcessKeyEvent(KeyEvent& event) {
  if (event.virtual_key() == VirtualKey::kNone) return false;
  const std::lock_guard lock(binds().mutex);
  for (const BindEntry& bind : binds().entries) {
    if (!bind.callback || ParseVirtualKey(bind.key) != event.virtual_key()) continue;
    bind.callback();
    event.set_handled(true);
    return true;
  }
  return false;
}

}  // namespace qel::ui
