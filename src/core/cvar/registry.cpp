/*
 * Keeps the process-wide table of flags and applies the rules for changing them by name.
 * RegisterFlag appends a record to `flags` and notes its index in `positions`; once the registry
 * is initialized, it also fetches values that were waiting for that name. Later changes go through
 * SetFlagFromSource, which checks priority, lifecycle and limits before it parses, or through
 * StoreValue, which checks priority alone. Parsers and callbacks run under the recursive lock and
 * may alter the table, so both setters work on a copy of the record and look the flag up again
 * afterwards. FlagRegistrar ties a registration to the lifetime of an object.
 */
#include "core/cvar/registry.h"

#include <qel/logging.h>
#include <qel/platform/env.h>

#include <algorithm>
#include <utility>

#include "core/cvar/text_rules.h"

namespace qel::cvar {
namespace {

// Flags of other types than Double are read as whole numbers, so "10.9" is compared as 10 and
// passes a maximum of 10. Text without a leading number, or a number beyond 64 bits, fails.
bool ReadNumber(FlagType type, std::string_view text, double& out) {
  if (type == FlagType::Double) return ParseText(text, out);
  int64_t number = 0;
  if (!ParseText(text, number)) return false;
  out = static_cast<double>(number);
  return true;
}

bool Contains(const std::vector<std::string>& texts, std::string_view text) {
  return std::ranges::find(texts, text) != texts.end();
}

bool ValidateConstraints(const FlagEntry& flag, std::string_view value) {
  static const std::vector<std::string> kSwitchTexts = {"true", "yes", "1", "false",
                                                        "no",   "off", "0", ""};
  // An unlisted text such as "on" is not refused: ParseText turns it into false, and this only
  // warns about it.
  if (flag.type == FlagType::Bool && !Contains(kSwitchTexts, value)) {
    QEL_LOG_WARN(log::core, "Flag '{}': '{}' counts as false", flag.name, value);
  }
  const auto& [min, max, allowed_values, validator] = flag.constraints;
  if (flag.constraints.HasRangeConstraint()) {
    double number = 0;
    if (!ReadNumber(flag.type, value, number)) return false;
    // Both limits are inclusive, and either may be absent.
    if (min && *min > number) {
      QEL_LOG_WARN(log::core, "Flag '{}': value {} below min ({})", flag.name, value, *min);
      return false;
    }
    if (max && number > *max) {
      QEL_LOG_WARN(log::core, "Flag '{}': value {} exceeds max ({})", flag.name, value, *max);
      return false;
    }
  }
  // Compared as text, not by value: "01" does not match an allowed "1".
  if (flag.constraints.HasAllowedValues() && !Contains(allowed_values, value)) {
    QEL_LOG_WARN(log::core, "Flag '{}': '{}' not in allowed values", flag.name, value);
    return false;
  }
  if (validator && !validator(value)) {
    QEL_LOG_WARN(log::core, "Flag '{}': custom validation failed for '{}'", flag.name, value);
    return false;
  }
  return true;
}

// Gives a flag that registers late what the sources hold for it.
void ApplyWaitingValues(Registry& registry, const std::string& name) {
  // Extracting removes the entry, so FinalizeInit does not report the name as unknown.
  const auto deferred = registry.deferred.extract(name);
  const DeferredValue values = deferred ? deferred.mapped() : DeferredValue();
  const auto environment = platform::env::get(EnvironmentName(name));
  const auto apply = [&](const std::optional<std::string>& text, Source source) {
    if (text && StoreValue(name, *text, source) == SetResult::Error) {
      QEL_LOG_WARN(log::core, "Config: invalid value for cvar '{}'", name);
    }
  };
  // The order matters: StoreValue accepts a source equal to or above the current one, so a later
  // call here replaces what an earlier one stored.
  apply(values.config, Source::Config);
  apply(environment, Source::Environment);
  apply(values.command_line, Source::CommandLine);
}

}  // namespace

FlagEntry* Registry::Find(std::string_view name) {
  const auto position = positions.find(name);
  return position == positions.end() ? nullptr : &flags[position->second];
}

Registry& GetState() {
  static Registry& registry = *new Registry;
  return registry;
}

std::optional<std::size_t> RegisterFlag(FlagEntry entry) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  const std::string name = entry.name;
  const std::size_t position = registry.flags.size();
  // The name is claimed before the record is appended, so a duplicate leaves `flags` untouched.
  if (!registry.positions.try_emplace(name, position).second) {
    QEL_LOG_ERROR(log::core, "cvar: duplicate registration of '{}'; second registration ignored",
                  name);
    return {};
  }
  registry.flags.push_back(std::move(entry));
  if (registry.initialized) ApplyWaitingValues(registry, name);
  // The index holds only until a flag before it is unregistered, because UnregisterFlag closes the
  // gap.
  return position;
}

void UnregisterFlag(std::string_view name) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  const auto found = registry.positions.find(name);
  if (found == registry.positions.end()) return;
  const std::size_t removed = found->second;
  // `name` may refer to text in the record, so the record is destroyed last.
  const FlagEntry flag = std::move(registry.flags[removed]);
  registry.positions.erase(found);
  registry.flags.erase(registry.flags.begin() + removed);
  // Indices above the gap move down with their records: after removing 1 from 0, 1, 2, 3, the
  // flags at 2 and 3 are found at 1 and 2.
  for (auto& [other, position] : registry.positions) {
    if (position > removed) --position;
  }
  registry.callbacks.erase(flag.name);
  std::erase(registry.pending_restart, flag.name);
}

SetResult SetFlagFromSource(std::string_view name, std::string_view value, Source source) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  const FlagEntry* found = registry.Find(name);
  if (!found) return SetResult::Error;
  // An equal source may replace its own earlier value.
  if (source < found->source) return SetResult::Ignored;
  const FlagEntry flag = *found;
  if (flag.lifecycle == Lifecycle::InitOnly && registry.finalized && !registry.lifecycle_override) {
    QEL_LOG_WARN(log::core, "Cannot modify init-only flag '{}' after initialization", flag.name);
    return SetResult::Error;
  }
  // Validation comes first, because parsing stores the value: a refused text must leave the flag
  // as it was.
  if (!ValidateConstraints(flag, value) || !flag.parse(value)) return SetResult::Error;
  // The parser may have registered or removed flags, which makes `found` invalid.
  if (FlagEntry* changed = registry.Find(flag.name)) changed->source = source;
  // The new value is already stored; the list only records, once for each name, that a restart is
  // due.
  if (flag.lifecycle == Lifecycle::RequiresRestart &&
      !Contains(registry.pending_restart, flag.name)) {
    registry.pending_restart.push_back(flag.name);
  }
  if (const auto list = registry.callbacks.find(flag.name); list != registry.callbacks.end()) {
    // Copied, because a callback may add or remove callbacks while the loop runs.
    const std::vector<ChangeCallback> callbacks = list->second;
    for (const ChangeCallback& callback : callbacks) callback(flag.name, value);
  }
  return SetResult::Applied;
}

SetResult StoreValue(std::string_view name, std::string_view value, Source source) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  const FlagEntry* found = registry.Find(name);
  if (!found) return SetResult::Error;
  if (source < found->source) return SetResult::Ignored;
  // Neither lifecycle nor callbacks are considered here, so an init-only flag that registers after
  // FinalizeInit still gets its waiting values.
  const FlagEntry flag = *found;
  if (!flag.parse(value)) return SetResult::Error;
  ValidateConstraints(flag, value);  // for its warnings
  if (FlagEntry* changed = registry.Find(flag.name)) changed->source = source;
  return SetResult::Applied;
}

bool SetFlagByName(std::string_view name, std::string_view value) {
  // A value that loses to a higher source counts as a failure here, but not in
  // SetFlagFromCommandLine.
  return SetFlagFromSource(name, value, Source::Runtime) == SetResult::Applied;
}

bool SetFlagFromCommandLine(std::string_view name, std::string_view value) {
  return SetFlagFromSource(name, value, Source::CommandLine) != SetResult::Error;
}

void FinalizeInit() {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  registry.finalized = true;
  // What is left was claimed by no flag so far. The entries stay, so a flag that registers later
  // still receives its value.
  for (const auto& [name, value] : registry.deferred) {
    QEL_LOG_WARN(log::core, "Config: unknown cvar '{}'", name);
  }
  QEL_LOG_DEBUG(log::core, "cvar: initialization finalized");
}

bool IsFinalized() { return GetState().finalized; }

void RegisterChangeCallback(std::string_view name, ChangeCallback callback) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  registry.callbacks[std::string(name)].push_back(std::move(callback));
}

void UnregisterChangeCallbacks(std::string_view name) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  registry.callbacks.erase(std::string(name));
}

FlagRegistrar::FlagRegistrar(FlagEntry entry) {
  std::string name = entry.name;
  // After a refused duplicate `name_` stays empty, which keeps the destructor from removing the
  // flag that registered first.
  if (RegisterFlag(std::move(entry))) name_ = std::move(name);
}

FlagRegistrar::~FlagRegistrar() {
  if (!name_.empty()) UnregisterFlag(name_);
}

// The source must end up with an empty name. The chained setters hand the registrar on by move,
// and the temporary's destructor would otherwise unregister the flag.
FlagRegistrar::FlagRegistrar(FlagRegistrar&& other) noexcept
    : name_(std::exchange(other.name_, {})) {}

// Runs `change` on the record under the lock, then checks the current value again if it came from
// the configuration. A configured 20 thus falls back to the default once range(0, 10) is applied;
// values from other sources are kept.
void FlagRegistrar::apply_(const std::function<void(FlagEntry&)>& change) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  FlagEntry* const flag = registry.Find(name_);
  if (!flag) return;
  change(*flag);
  // A plug-in's flag takes its value from the configuration file before it gets its limits.
  if (flag->source == Source::Config && !ValidateConstraints(*flag, flag->format())) {
    ResetToDefault(name_);
  }
}

FlagRegistrar&& FlagRegistrar::allowed(std::initializer_list<std::string> values) && {
  apply_([&](FlagEntry& flag) { flag.constraints.allowed_values = values; });
  return std::move(*this);
}

FlagRegistrar&& FlagRegistrar::range(double min, double max) && {
  apply_([&](FlagEntry& flag) {
    flag.constraints.min = min;
    flag.constraints.max = max;
  });
  return std::move(*this);
}

FlagRegistrar&& FlagRegistrar::lifecycle(Lifecycle lifecycle) && {
  apply_([&](FlagEntry& flag) { flag.lifecycle = lifecycle; });
  return std::move(*this);
}

FlagRegistrar&& FlagRegistrar::debug_only() && {
  apply_([](FlagEntry& flag) { flag.debug_only = true; });
  return std::move(*this);
}

}  // namespace qel::cvar
