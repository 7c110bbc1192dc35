#include <fmt/format.h>
#include <qel/cvar.h>

#include <clocale>
#include <cstdlib>

#include "core/cvar/text_rules.h"

namespace qel::cvar {
namespace {

using Command = std::function<void(std::string_view)>;

template <typename T>
constexpr FlagType kTypeOf = FlagType::Command;
template <>
constexpr FlagType kTypeOf<bool> = FlagType::Bool;
template <>
constexpr FlagType kTypeOf<int32_t> = FlagType::Int32;
template <>
constexpr FlagType kTypeOf<int64_t> = FlagType::Int64;
template <>
constexpr FlagType kTypeOf<uint32_t> = FlagType::UInt32;
template <>
constexpr FlagType kTypeOf<uint64_t> = FlagType::UInt64;
template <>
constexpr FlagType kTypeOf<double> = FlagType::Double;
template <>
constexpr FlagType kTypeOf<std::string> = FlagType::String;

bool ParseText(std::string_view, Command&) { return false; }

template <typename T>
std::string FormatText(const T& value) {
  return fmt::format("{}", value);
}
std::string FormatText(double value) { return fmt::format("{:f}", value); }
std::string FormatText(const Command&) { return "<command>"; }

template <typename T>
void Invoke(const T&, std::string_view) {}
// Calls a copy, because the command may replace itself.
void Invoke(Command command, std::string_view args) { command(args); }

}  // namespace

bool ParseDouble(std::string_view text, double& out) {
  if (text.empty()) return false;
  // The host's language must not decide what a decimal point is.
  static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
  const std::string terminated(text);
  char* end = nullptr;
  out = strtod_l(terminated.c_str(), &end, locale);
  return end != terminated.c_str() && end == terminated.c_str() + terminated.size();
}

namespace detail {

template <typename T>
FlagEntry MakeFlagEntry(const char* name, T& (*storage)(), const char* category,
                        const char* description) {
  return {
      .name = name,
      .type = kTypeOf<T>,
      .category = category,
      .description = description,
      .parse = [storage](std::string_view text) { return ParseText(text, storage()); },
      .format = [storage] { return FormatText(storage()); },
      .invoke = [storage](std::string_view args) { Invoke(storage(), args); },
      .default_value = FormatText(storage()),
  };
}

template FlagEntry MakeFlagEntry(const char*, bool& (*)(), const char*, const char*);
template FlagEntry MakeFlagEntry(const char*, int32_t& (*)(), const char*, const char*);
template FlagEntry MakeFlagEntry(const char*, int64_t& (*)(), const char*, const char*);
template FlagEntry MakeFlagEntry(const char*, uint32_t& (*)(), const char*, const char*);
template FlagEntry MakeFlagEntry(const char*, uint64_t& (*)(), const char*, const char*);
template FlagEntry MakeFlagEntry(const char*, double& (*)(), const char*, const char*);
template FlagEntry MakeFlagEntry(const char*, std::string& (*)(), const char*, const char*);
template FlagEntry MakeFlagEntry(const char*, Command& (*)(), const char*, const char*);

}  // namespace detail
}  // namespace qel::cvar
