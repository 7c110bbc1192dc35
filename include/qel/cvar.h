#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Configuration variables ("flags"): typed values that the command line, the environment, the
// configuration file and the running program can set by name. The value is stored in the source
// file that defines the variable and read through its accessor, without a lock. Everything else is
// in one process-wide registry.
//
//   QEL_DEFINE_FLAG(int32_t, frame_limit, 60, "GPU", "Frames a second").range(1, 240);
//   ...
//   if (frames > FLAGS_frame_limit_storage_()) ...

namespace qel::cvar {

enum class FlagType : std::uint32_t { Bool, Int32, Int64, UInt32, UInt64, Double, String, Command };

// When a flag may be set by name.
enum class Lifecycle : std::uint32_t {
  InitOnly,         // only until FinalizeInit
  Live,             // always
  RequiresRestart,  // always, and the name is listed for the user
};

// Where a value came from. It replaces one from the same or a lower source only.
enum class Source : std::int32_t { Default, Config, Environment, CommandLine, Runtime };

struct Constraints {
  std::optional<double> min;
  std::optional<double> max;
  std::vector<std::string> allowed_values;
  std::function<bool(std::string_view)> validator;

  bool HasRangeConstraint() const { return min || max; }
  bool HasAllowedValues() const { return !allowed_values.empty(); }
};

struct FlagEntry {
  // Lower-case letters, digits and underscores: it is also a TOML key and a command-line option.
  std::string name;
  FlagType type = FlagType::Bool;
  // "/" separates levels: "Input/Keybinds".
  std::string category;
  std::string description;
  // Parses the text and stores the value. Returns false, and stores nothing, for an invalid text.
  std::function<bool(std::string_view)> parse;
  std::function<std::string()> format;
  // Runs a command; does nothing for values.
  std::function<void(std::string_view)> invoke;
  Lifecycle lifecycle = Lifecycle::Live;
  Constraints constraints;
  // As `format` writes it, so that equal texts mean an unchanged flag.
  std::string default_value;
  bool debug_only = false;
  Source source = Source::Default;
};

// Owns the registration of one flag. The modifiers are for the definition:
// QEL_DEFINE_FLAG(...).range(0, 60).lifecycle(Lifecycle::InitOnly);
class FlagRegistrar {
 public:
  explicit FlagRegistrar(FlagEntry entry);
  ~FlagRegistrar();
  FlagRegistrar(FlagRegistrar&& other) noexcept;
  FlagRegistrar& operator=(FlagRegistrar&&) = delete;

  FlagRegistrar&& allowed(std::initializer_list<std::string> values) &&;
  FlagRegistrar&& range(double min, double max) &&;
  FlagRegistrar&& lifecycle(Lifecycle lifecycle) &&;
  FlagRegistrar&& debug_only() &&;

 private:
  void apply_(const std::function<void(FlagEntry&)>& change);

  // Empty when there is nothing to unregister.
  std::string name_;
};

// Gives the flag's position, or nothing when the name is taken. A flag that registers after Init
// takes the values that the sources hold for it at once.
std::optional<std::size_t> RegisterFlag(FlagEntry entry);
void UnregisterFlag(std::string_view name);

// Sets a flag as the running program does. False when the value was refused.
bool SetFlagByName(std::string_view name, std::string_view value);
// The same for a program with a command line of its own. Also returns true when a higher source
// takes precedence.
bool SetFlagFromCommandLine(std::string_view name, std::string_view value);

// The callback runs after every successful set by name, with the registry locked; it may use the
// registry, but not wait for another thread that does. The flag need not exist yet.
void RegisterChangeCallback(
    std::string_view name,
    std::function<void(std::string_view name, std::string_view value)> callback);
void UnregisterChangeCallbacks(std::string_view name);

bool ParseDouble(std::string_view text, double& out);

// Start-up, in this order and before other threads use the registry. Init returns the arguments
// that are not options. With --help it prints the options and ends the program.
std::vector<std::string> Init(int argc, char** argv);
void LoadConfig(const std::filesystem::path& path);
void ApplyEnvironment();
void FinalizeInit();
bool IsFinalized();

// The changed flags as lines of TOML, of all categories or of exactly one.
std::string SerializeToTOML();
std::string SerializeToTOML(std::string_view category);
// Writes the changed flags to the file. If the old file contains more, such as comments, a copy is
// kept as NAME.bak; one that LoadConfig could not parse is kept as NAME.bad.
void SaveConfig(const std::filesystem::path& path);

// References into the registry are valid until a flag registers or unregisters.
std::vector<FlagEntry>& GetRegistry();
const FlagEntry* GetFlagInfo(std::string_view name);

// Copies a string variable under the registry's lock, for threads other than the main one, which
// may be replacing the text: CopyString(FLAGS_resolution_storage_).
std::string CopyString(std::string& (*storage)());
// An unknown name returns an empty or default value.
std::string GetFlagByName(std::string_view name);
Source GetFlagSource(std::string_view name);
bool HasNonDefaultValue(std::string_view name);
// Reads any flag's text as a T: bool, a 32 or 64 bit integer, double or std::string.
template <typename T>
T Query(std::string_view name);

std::vector<std::string> ListFlags();
std::vector<std::string> ListFlagsByCategory(std::string_view category);
std::vector<std::string> ListFlagsByLifecycle(Lifecycle lifecycle);
std::vector<std::string> ListModifiedFlags();
std::vector<std::string> GetPendingRestartFlags();
void ClearPendingRestartFlags();

// False when there is no such command. It runs without the registry's lock.
bool InvokeCommand(std::string_view name, std::string_view args);

void ResetToDefault(std::string_view name);
void ResetAllToDefaults();

namespace testing {

// Lets InitOnly flags be set while it exists. Does not nest.
class ScopedLifecycleOverride {
 public:
  ScopedLifecycleOverride();
  ~ScopedLifecycleOverride();
  ScopedLifecycleOverride(const ScopedLifecycleOverride&) = delete;
  ScopedLifecycleOverride& operator=(const ScopedLifecycleOverride&) = delete;
};

// Back to the state before Init; flags and callbacks stay.
void ResetAllForTesting();

}  // namespace testing

namespace detail {

// T is one of the value types, or the function type of a command.
template <typename T>
FlagEntry MakeFlagEntry(const char* name, T& (*storage)(), const char* category,
                        const char* description);

}  // namespace detail
}  // namespace qel::cvar

// At global scope of a source file. The type is bool, int32_t, int64_t, uint32_t, uint64_t, double
// or std::string.
#define QEL_DEFINE_FLAG(type, name, default_value, category, description)                         \
  type& FLAGS_##name##_storage_() {                                                               \
    static type value = default_value;                                                            \
    return value;                                                                                 \
  }                                                                                               \
  static const ::qel::cvar::FlagRegistrar FLAGS_##name##_registrar_ = ::qel::cvar::FlagRegistrar( \
      ::qel::cvar::detail::MakeFlagEntry(#name, &FLAGS_##name##_storage_, category, description))

// An action that the console runs by name. The handler receives the rest of the line.
#define QEL_DEFINE_COMMAND(name, category, description, handler) \
  QEL_DEFINE_FLAG(::std::function<void(::std::string_view)>, name, handler, category, description)

// Makes a flag that another file defines readable here.
#define QEL_DECLARE_FLAG(type, name) type& FLAGS_##name##_storage_()
