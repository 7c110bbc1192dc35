#pragma once

#include <qel/system/achievement_manager.h>
#include <qel/ui/immediate_drawer.h>

#include <filesystem>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <utility>

namespace qel {
class Runtime;
}

namespace qel::ui {

// Loads each achievement's icon once: from its icon_path, else from "icons/IMAGE_ID.png" among the
// game's metadata, else from the title's own data. UI thread only.
class AchievementIconCache {
 public:
  // Without a drawer or a runtime there are no icons.
  AchievementIconCache(ImmediateDrawer* drawer, Runtime* runtime)
      : drawer_(drawer), runtime_(runtime) {}

  // Returns null if there is no icon. The texture lives as long as the cache.
  ImmediateTexture* GetIcon(const system::AchievementInfo& achievement);

 private:
  using Texture = std::unique_ptr<ImmediateTexture>;

  Texture Load(const system::AchievementInfo& achievement) const;
  Texture LoadMetadataTexture(const std::filesystem::path& path) const;
  Texture LoadXdbfTexture(u32 image_id) const;
  Texture CreateTexture(std::span<const u8> image_file) const;

  ImmediateDrawer* const drawer_;
  Runtime* const runtime_;
  // By icon path and image id. Null records that there is no icon.
  std::map<std::pair<std::string, u32>, Texture> textures_;
};

}  // namespace qel::ui
