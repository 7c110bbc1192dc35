#include "game_files.h"

#include <fmt/format.h>
#include <openssl/evp.h>
#include <openssl/sha.h>

#include <memory>

#include "error.h"
#include "repository.h"
#include "text.h"

namespace orrun {
namespace {

constexpr char kExecutableName[] = "default.xex";

// File names on a disc are case-insensitive.
bool has_executable_name(const fs::path& path) {
  return equals_ignoring_ascii_case(path.filename().native(), kExecutableName);
}

std::optional<fs::path> find_executable(const fs::path& folder) {
  if (is_file(folder / kExecutableName)) return folder / kExecutableName;
  try {
    for (const fs::path& path : list_folder(folder)) {
      if (has_executable_name(path) && is_file(path)) return path;
    }
  } catch (const Error&) {
  }
  return std::nullopt;
}

std::string sha256_of(const fs::path& path) {
  File file = File::open(path);
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(),
                                                                        EVP_MD_CTX_free);
  if (!context || !EVP_DigestInit(context.get(), EVP_sha256())) {
    throw Error("SHA-256 is not available");
  }
  char buffer[8 << 10];
  while (const std::size_t count = file.read_some(buffer)) {
    EVP_DigestUpdate(context.get(), buffer, count);
  }
  unsigned char digest[SHA256_DIGEST_LENGTH] = {};
  EVP_DigestFinal(context.get(), digest, nullptr);
  return fmt::format("{:02x}", fmt::join(digest, ""));
}

}  // namespace

GameCheck check_game_files(const fs::path& repo_root) {
  const std::optional<fs::path> executable = find_executable(assets_folder(repo_root));
  if (!executable) return {GameState::kMissing, "No game files yet. Choose your disc image."};
  try {
    if (sha256_of(*executable) == kGameDigest) {
      return {GameState::kOk, fmt::format("Verified (title {}).", +kTitleId)};
    }
  } catch (const Error& error) {
    return {GameState::kWrong, fmt::format("Could not read default.xex: {}", error.what())};
  }
  return {
      GameState::kWrong,
      fmt::format("default.xex is not the supported version. Orrun: Velkadia title {} is required.",
                  +kTitleId)};
}

fs::path GameDestination::path_for_writing(const fs::path& target) {
  if (!has_executable_name(target) || target != folder_ / target.filename()) return target;
  // An existing file is replaced whatever its spelling, so that there are never two.
  executable_.emplace(find_executable(folder_).value_or(target));
  return executable_->temporary();
}

void GameDestination::finish() {
  if (!executable_) return;
  with_error_prefix("Could not write " + executable_->target().string() + ": ",
                    [&] { executable_->commit(); });
}

}  // namespace orrun
