#pragma once

#include <qel/cvar.h>

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace qel::cvar {

using ChangeCallback = std::function<void(std::string_view name, std::string_view value)>;

struct NameHash {
  using is_transparent = void;
  std::size_t operator()(std::string_view name) const {
    return std::hash<std::string_view>()(name);
  }
};
template <typename T>
using NameMap = std::unordered_map<std::string, T, NameHash, std::equal_to<>>;

// Values given for a name that no flag had at the time.
struct DeferredValue {
  std::optional<std::string> command_line;
  std::optional<std::string> config;
};

struct Registry {
  // Guards all but the three switches. Recursive, because a flag's functions and the change
  // callbacks run while it is held and may use the registry, and even register flags: hold no
  // reference into `flags` across such a call.
  std::recursive_mutex mutex;
  std::vector<FlagEntry> flags;
  NameMap<std::size_t> positions;
  NameMap<std::vector<ChangeCallback>> callbacks;
  std::vector<std::string> pending_restart;
  std::map<std::string, DeferredValue, std::less<>> deferred;

  std::atomic<bool> initialized = false;  // Init has run.
  std::atomic<bool> finalized = false;
  std::atomic<bool> lifecycle_override = false;

  // Null for an unknown name. Called with the lock held.
  FlagEntry* Find(std::string_view name);
};

// Made by the first flag that registers and never destroyed, so that it serves every static object.
Registry& GetState();

enum class SetResult { Applied, Ignored, Error };

// The one way by which values are set by name: with priority, lifecycle, limits and callbacks.
SetResult SetFlagFromSource(std::string_view name, std::string_view value, Source source);

// For the command line and the environment, which apply before anyone watches: priority alone
// decides, and a value beyond the flag's limits only causes a warning.
SetResult StoreValue(std::string_view name, std::string_view value, Source source);

// The variable that sets the flag: QEL_LOG_LEVEL for log_level.
std::string EnvironmentName(std::string_view flag);

}  // namespace qel::cvar
