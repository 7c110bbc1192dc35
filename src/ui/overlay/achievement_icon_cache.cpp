/*
 * Finds the picture of an achievement, decodes it and keeps the texture under the pair of icon
 * path and image id. The sources are tried in a fixed order until one gives a texture: the
 * achievement's own path, a PNG named after the image id, and the image in the running title's
 * XDBF data.
 */
#include <fmt/format.h>
#include <qel/filesystem/host_file.h>
#include <qel/path.h>
#include <qel/runtime.h>
#include <qel/system/kernel_state.h>
#include <qel/system/util/xdbf.h>
#include <qel/ui/overlay/achievement_icon_cache.h>

namespace qel::ui {

ImmediateTexture* AchievementIconCache::GetIcon(const system::AchievementInfo& achievement) {
  // The entry is made before loading and stays null if the load fails, so a missing icon is not
  // searched for again on every frame.
  const auto [entry, is_new] = textures_.try_emplace({achievement.icon_path, achievement.image_id});
  if (is_new && drawer_ && runtime_) entry->second = Load(achievement);
  return entry->second.get();
}

AchievementIconCache::Texture AchievementIconCache::Load(
    const system::AchievementInfo& achievement) const {
  Texture texture;
  if (!achievement.icon_path.empty()) texture = LoadMetadataTexture(to_path(achievement.icon_path));
  // An image id of 0 rules out both remaining sources. For id 7 the next one is "icons/7.png".
  if (texture || achievement.image_id == 0) return texture;
  texture = LoadMetadataTexture(fmt::format("icons/{}.png", achievement.image_id));
  return texture ? std::move(texture) : LoadXdbfTexture(achievement.image_id);
}

// A file on the host goes before the embedded asset. If it is missing, unreadable or empty, the
// asset is used, but a file with contents that do not decode gives null without a look at the
// asset.
AchievementIconCache::Texture AchievementIconCache::LoadMetadataTexture(
    const std::filesystem::path& path) const {
  std::error_code ignored;
  if (const auto file = runtime_->FindMetadataPath(path); file && is_regular_file(*file, ignored)) {
    const auto bytes = filesystem::ReadFileBytes(*file);
    if (bytes && !bytes->empty()) {
      return CreateTexture({reinterpret_cast<const u8*>(bytes->data()), bytes->size()});
    }
  }
  const auto asset = runtime_->FindEmbeddedMetadata(path);
  return asset ? CreateTexture({asset->data, asset->size}) : nullptr;
}

AchievementIconCache::Texture AchievementIconCache::LoadXdbfTexture(u32 image_id) const {
  if (!runtime_->kernel_state()) return nullptr;
  const system::util::XdbfGameData title = runtime_->kernel_state()->title_xdbf();
  if (!title.is_valid()) return nullptr;
  const system::util::XdbfBlock image = title.GetEntry(system::util::XdbfSection::kImage, image_id);
  return CreateTexture({image.data, image.size});
}

AchievementIconCache::Texture AchievementIconCache::CreateTexture(
    std::span<const u8> image_file) const {
  int width, height;
  const std::vector<u8> pixels =
      DecodeImageRGBA(image_file.data(), image_file.size(), width, height);
  // The width and height are used only once there are pixels.
  if (pixels.empty()) return nullptr;
  return drawer_->CreateTexture(static_cast<u32>(width), static_cast<u32>(height),
                                ImmediateTextureFilter::kLinear, false, pixels.data());
}

}  // namespace qel::ui
