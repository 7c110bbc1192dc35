/*
 * Decodes an image in memory to tightly packed 8-bit RGBA, using a copy of stb_image that is
 * private to this source file.
 */
#include <qel/ui/immediate_drawer.h>

#include <climits>
#include <memory>

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_NO_STDIO
#include <stb/stb_image.h>

namespace qel::ui {

std::vector<u8> DecodeImageRGBA(const u8* data, u64 size, int& width, int& height) {
  constexpr int kChannels = 4;
  // The decoder takes the length as an int, so larger input is refused instead of being truncated.
  if (data && size > 0 && size <= INT_MAX) {
    const std::unique_ptr<u8, void (*)(void*)> pixels(
        stbi_load_from_memory(data, static_cast<int>(size), &width, &height, nullptr, kChannels),
        stbi_image_free);
    if (pixels) return {pixels.get(), pixels.get() + size_t{kChannels} * width * height};
  }
  width = height = 0;
  return {};
}

}  // namespace qel::ui
