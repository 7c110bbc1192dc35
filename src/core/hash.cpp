/*
 * Computes 128-bit XXH3 hashes of memory or of a file as 32 hexadecimal digits, high half first.
 * Both ways give the same text for the same bytes.
 */
#include <fmt/format.h>
#include <qel/filesystem/host_file.h>
#include <qel/hash.h>
#include <xxhash.h>

#include <memory>
#include <vector>

namespace qel {
namespace {

constexpr std::size_t kBlockSize = 256 * 1024;

std::string ToText(XXH128_hash_t hash) {
  return fmt::format("{:016x}{:016x}", hash.high64, hash.low64);
}

}  // namespace

std::string hash_bytes(std::string_view data) {
  return ToText(XXH3_128bits(data.data(), data.size()));
}

// Feeds the file to the hash in blocks, so its size does not matter for memory. The result is
// empty if opening or reading fails, whereas an empty file still has a 32-digit hash.
std::string hash_file(const std::filesystem::path& path) {
  std::unique_ptr<FILE, int (*)(FILE*)> file(filesystem::OpenFile(path, "rb"), std::fclose);
  if (!file) return {};
  std::unique_ptr<XXH3_state_t, XXH_errorcode (*)(XXH3_state_t*)> state(XXH3_createState(),
                                                                        XXH3_freeState);
  if (!state) return {};
  XXH3_128bits_reset(state.get());
  std::vector<char> block(kBlockSize);
  while (std::size_t count = std::fread(block.data(), 1, block.size(), file.get())) {
    XXH3_128bits_update(state.get(), block.data(), count);
  }
  if (std::ferror(file.get())) return {};
  return ToText(XXH3_128bits_digest(state.get()));
}

}  // namespace qel
