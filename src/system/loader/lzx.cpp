#include "system/loader/lzx.h"

#include <mspack.h>
#include <sys/types.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "system/loader/lzx_store.h"

// The library exports its stream decoder but declares it in no header.
extern "C" {
struct lzxd_stream;
lzxd_stream* lzxd_init(mspack_system* system, mspack_file* input, mspack_file* output,
                       int window_bits, int reset_interval, int input_buffer_size,
                       off_t output_length, char is_delta);
int lzxd_decompress(lzxd_stream* stream, off_t size);
void lzxd_free(lzxd_stream* stream);
}

namespace qel::runtime {
namespace {

// A file for the decoder that consists of two consecutive memory ranges.
struct MemoryFile : mspack_file {
  MemoryFile(std::span<u8> first, std::span<u8> second) : parts{first, second} {}

  std::span<u8> parts[2];
};

constexpr std::size_t kFrameSize = 0x8000;

// Copies between the file's next bytes and the buffer.
template <typename Copy>
int Transfer(mspack_file* file, int size, Copy copy) {
  int done = 0;
  for (std::span<u8>& part : static_cast<MemoryFile*>(file)->parts) {
    const std::size_t count = std::min<std::size_t>(size - done, part.size());
    if (count != 0) copy(part.data(), done, count);
    part = part.subspan(count);
    done += count;
  }
  return done;
}

int Read(mspack_file* file, void* buffer, int size) {
  return Transfer(file, size, [&](u8* part, int done, std::size_t count) {
    std::memcpy(static_cast<u8*>(buffer) + done, part, count);
  });
}

int Write(mspack_file* file, void* buffer, int size) {
  return Transfer(file, size, [&](u8* part, int done, std::size_t count) {
    std::memcpy(part, static_cast<u8*>(buffer) + done, count);
  });
}

void DropMessage(mspack_file*, const char*, ...) {}

mspack_system MemorySystem() {
  mspack_system system{};
  system.read = Read;
  system.write = Write;
  system.message = DropMessage;
  system.alloc = [](mspack_system*, std::size_t size) { return std::malloc(size); };
  system.free = std::free;
  system.copy = [](void* source, void* dest, std::size_t size) { std::memcpy(dest, source, size); };
  return system;
}

}  // namespace

bool DecompressLzx(std::span<const u8> stream, u32 window_size, std::span<const u8> reference,
                   std::span<u8> output) {
  if (!std::has_single_bit(window_size)) return false;
  const auto count_frames = [](std::size_t size) { return (size + kFrameSize - 1) / kFrameSize; };
  // The decoder's reset interval. The reference fills the first interval as stored data, so the
  // decoder resets before the stream, keeps its window, and finishes before the next reset.
  std::size_t frames = 0;
  std::vector<u8> before;
  std::vector<u8> stored;
  if (!reference.empty()) {
    frames = std::max(count_frames(reference.size()), count_frames(output.size()) + 1);
    before.resize(frames * kFrameSize);
    std::ranges::copy(reference, before.end() - reference.size());
    stored = StoreAsLzx(before);
  }

  mspack_system system = MemorySystem();
  MemoryFile input(stored, {const_cast<u8*>(stream.data()), stream.size()});
  MemoryFile file(before, output);
  const off_t size = before.size() + output.size();
  const std::unique_ptr<lzxd_stream, decltype(&lzxd_free)> decoder(
      lzxd_init(&system, &input, &file, std::countr_zero(window_size), frames, kFrameSize, size, 0),
      lzxd_free);
  return decoder && lzxd_decompress(decoder.get(), size) == MSPACK_ERR_OK && file.parts[1].empty();
}

}  // namespace qel::runtime
