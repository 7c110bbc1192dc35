/*
 * Finds the game's executable and its optional update in the assets folder, and identifies them by
 * SHA-256. check_game_files compares the executable's digest with the supported one and reports
 * failures as a state with a text for the user. build_input combines the supported digest with
 * that of the update, without reading the executable.
 */
#include "game_files.h"

#include <fmt/format.h>
#include <openssl/evp.h>
#include <openssl/sha.h>

#include <memory>
#include <optional>

#include "error.h"
#include "file.h"
#include "repository.h"
#include "text.h"

namespace orrun {
namespace {

constexpr char kExecutableName[] = "default.xex";
constexpr char kUpdateName[] = "default.xexp";

// In any spelling.
std::optional<fs::path> find_file(const fs::path& folder, const char* name) {
  // The exact spelling wins. Otherwise the first match in the folder's own order is taken, and a
  // folder that cannot be read counts as having none.
  if (is_file(folder / name)) return folder / name;
  try {
    for (const fs::path& path : list_folder(folder)) {
      if (equals_ignoring_ascii_case(path.filename().native(), name) && is_file(path)) return path;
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
  // Two digits for each byte, so 0x0a becomes "0a" and the text has 64 characters, as the
  // comparison with kGameDigest needs.
  return fmt::format("{:02x}", fmt::join(digest, ""));
}

}  // namespace

bool has_executable_name(const fs::path& path) {
  return equals_ignoring_ascii_case(path.filename().native(), kExecutableName);
}

GameCheck check_game_files(const fs::path& repo_root) {
  const std::optional<fs::path> executable = find_file(assets_folder(repo_root), kExecutableName);
  if (!executable) return {GameState::kMissing, "No game files yet. Choose your disc image."};
  try {
    if (sha256_of(*executable) == kGameDigest) {
      // The plus turns the array, whose length is not known here, into a pointer that fmt accepts.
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

std::string build_input(const fs::path& repo_root) {
  const std::optional<fs::path> update = find_file(assets_folder(repo_root), kUpdateName);
  if (!update) return kGameDigest;
  try {
    return std::string(kGameDigest) + '\n' + sha256_of(*update);
  } catch (const Error& error) {
    // The error's text stands in for the digest, so an unreadable update does not look like an
    // absent one.
    return error.what();
  }
}

}  // namespace orrun
