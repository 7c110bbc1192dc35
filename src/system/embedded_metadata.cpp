/*
 * Keeps one table for the whole process that maps relative paths to assets built into the program.
 * Registration and look-up turn the path into a key in the same way and hold the same mutex, so
 * either slash finds the asset.
 */
#include <qel/path.h>
#include <qel/runtime.h>

#include <algorithm>
#include <mutex>
#include <unordered_map>

namespace qel {
namespace {

struct Assets {
  std::mutex mutex;
  std::unordered_map<std::string, EmbeddedMetadataAsset> by_path;  // guarded by mutex
};

// Games register their assets before main.
Assets& GetAssets() {
  // Built on the first call, so it exists for callers that run during static initialization, in
  // whatever order that happens.
  static Assets assets;
  return assets;
}

std::string ToKey(std::string path) {
  std::ranges::replace(path, '\\', '/');
  // "\media\a.png" becomes "media/a.png". For a path with nothing but slashes the search gives
  // npos, which min() turns into the size, so the key is empty and substr() does not throw.
  return path.substr(std::min(path.find_first_not_of('/'), path.size()));
}

}  // namespace

bool RegisterEmbeddedMetadataAsset(std::string_view relative_path, const u8* data, size_t size) {
  std::string key = ToKey(std::string(relative_path));
  if (!data || size == 0 || key.empty()) return false;
  Assets& assets = GetAssets();
  const std::lock_guard lock(assets.mutex);
  // A later asset under the same key replaces the earlier one.
  assets.by_path.insert_or_assign(std::move(key), EmbeddedMetadataAsset{data, size});
  return true;
}

std::optional<EmbeddedMetadataAsset> FindEmbeddedMetadataAsset(
    const std::filesystem::path& relative_path) {
  Assets& assets = GetAssets();
  const std::lock_guard lock(assets.mutex);
  const auto found = assets.by_path.find(ToKey(path_to_utf8(relative_path)));
  if (found == assets.by_path.end()) return std::nullopt;
  return found->second;
}

}  // namespace qel
