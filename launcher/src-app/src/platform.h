#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

// What the launcher knows about this platform: names of tools and folders, and where the user's
// data goes.

namespace orrun {

namespace fs = std::filesystem;

inline constexpr char kLauncherVersion[] = "0.1.2";
inline constexpr char kApplicationId[] = "net.nembrel.orrun-launcher";

inline constexpr char kBuildPreset[] = "linux-amd64-relwithdebinfo";
inline constexpr char kGameProgram[] = "orrun";
inline constexpr char kFileBrowser[] = "xdg-open";
inline constexpr char kScriptInterpreter[] = "bash";
// Follows the build pack's own folders in the PATH of its tools.
inline constexpr char kSystemPath[] = "/usr/bin:/bin";

// Relative to a repository.
inline constexpr char kSetupScript[] = "tools/setup.sh";
inline constexpr char kPatchScript[] = "tools/patch-sdk.sh";
inline constexpr char kBuildScript[] = "tools/build.sh";

// Relative to a build pack.
inline constexpr char kPackCompiler[] = "llvm/bin/clang++";
inline constexpr char kPackCMake[] = "cmake/bin/cmake";
inline constexpr char kPackSdk[] = "qelvane-sdk/linux-amd64";
inline constexpr char kPackRecompiler[] = "codegen/qelvanerd";
inline constexpr char kPackFetcher[] = "xwin/xwin";

// Relative to the launcher's executable.
inline constexpr char kBundledSource[] = "resources/source.zip";
inline constexpr char kBundledPack[] = "resources/pack";

std::optional<fs::path> executable_folder();
// The launcher's own folders below the user's configuration and data folders.
fs::path config_folder();
fs::path data_folder();

// The path in an environment variable, made absolute because tools run in other working folders.
// An empty variable counts as unset.
std::optional<fs::path> path_from_environment(const char* name);

std::uint64_t unix_time_seconds();

}  // namespace orrun
