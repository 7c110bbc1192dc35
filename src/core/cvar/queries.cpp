#include <algorithm>

#include "core/cvar/registry.h"
#include "core/cvar/text_rules.h"

namespace qel::cvar {
namespace {

bool IsChanged(const FlagEntry& flag) { return flag.format() != flag.default_value; }

template <typename Condition>
std::vector<std::string> NamesWhere(Condition condition) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  std::vector<std::string> names;
  for (const FlagEntry& flag : registry.flags) {
    if (condition(flag)) names.push_back(flag.name);
  }
  return names;
}

std::vector<std::string> Sorted(std::vector<std::string> names) {
  std::ranges::sort(names);
  return names;
}

}  // namespace

std::vector<FlagEntry>& GetRegistry() { return GetState().flags; }

const FlagEntry* GetFlagInfo(std::string_view name) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  return registry.Find(name);
}

std::string CopyString(std::string& (*storage)()) {
  std::lock_guard lock(GetState().mutex);
  return storage();
}

std::string GetFlagByName(std::string_view name) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  const FlagEntry* flag = registry.Find(name);
  return flag ? flag->format() : "";
}

Source GetFlagSource(std::string_view name) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  const FlagEntry* flag = registry.Find(name);
  return flag ? flag->source : Source::Default;
}

bool HasNonDefaultValue(std::string_view name) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  const FlagEntry* flag = registry.Find(name);
  return flag && IsChanged(*flag);
}

template <typename T>
T Query(std::string_view name) {
  T value{};
  ParseText(GetFlagByName(name), value);
  return value;
}

// Text after the number is ignored here.
template <>
double Query<double>(std::string_view name) {
  double value = 0;
  ParseDouble(GetFlagByName(name), value);
  return value;
}

template bool Query(std::string_view);
template int32_t Query(std::string_view);
template int64_t Query(std::string_view);
template uint32_t Query(std::string_view);
template uint64_t Query(std::string_view);
template std::string Query(std::string_view);

std::vector<std::string> ListFlags() {
  return Sorted(NamesWhere([](const FlagEntry&) { return true; }));
}

std::vector<std::string> ListFlagsByCategory(std::string_view category) {
  return Sorted(NamesWhere([&](const FlagEntry& flag) { return flag.category == category; }));
}

std::vector<std::string> ListFlagsByLifecycle(Lifecycle lifecycle) {
  return Sorted(NamesWhere([&](const FlagEntry& flag) { return flag.lifecycle == lifecycle; }));
}

std::vector<std::string> ListModifiedFlags() { return NamesWhere(IsChanged); }

std::vector<std::string> GetPendingRestartFlags() {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  return registry.pending_restart;
}

void ClearPendingRestartFlags() {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  registry.pending_restart.clear();
}

bool InvokeCommand(std::string_view name, std::string_view args) {
  Registry& registry = GetState();
  std::function<void(std::string_view)> invoke;
  {
    std::lock_guard lock(registry.mutex);
    const FlagEntry* flag = registry.Find(name);
    if (!flag || flag->type != FlagType::Command) return false;
    invoke = flag->invoke;
  }
  try {
    invoke(args);
  } catch (const std::bad_function_call&) {
    return false;  // The command has no handler.
  }
  return true;
}

void ResetToDefault(std::string_view name) {
  Registry& registry = GetState();
  std::lock_guard lock(registry.mutex);
  const FlagEntry* found = registry.Find(name);
  if (!found) return;
  const FlagEntry flag = *found;
  flag.parse(flag.default_value);
  if (FlagEntry* changed = registry.Find(flag.name)) changed->source = Source::Default;
}

void ResetAllToDefaults() {
  std::lock_guard lock(GetState().mutex);
  for (const std::string& name : NamesWhere([](const FlagEntry&) { return true; })) {
    ResetToDefault(name);
  }
}

namespace testing {

ScopedLifecycleOverride::ScopedLifecycleOverride() { GetState().lifecycle_override = true; }
ScopedLifecycleOverride::~ScopedLifecycleOverride() { GetState().lifecycle_override = false; }

void ResetAllForTesting() {
  ResetAllToDefaults();
  ClearPendingRestartFlags();
  Registry& registry = GetState();
  registry.deferred.clear();
  registry.initialized = false;
  registry.finalized = false;
}

}  // namespace testing
}  // namespace qel::cvar
