#include "system/loader/lzx_store.h"

#include <qel/memory/byte_order.h>

#include <algorithm>

namespace qel::runtime {

std::vector<u8> StoreAsLzx(std::span<const u8> data) {
  constexpr u32 kStored = 3;
  constexpr std::size_t kLongestBlock = 0xFF8000;
  struct Head {
    le_u16 words[2];
    le_u32 match_offsets[3];
  };

  std::vector<u8> stream;
  for (std::size_t start = 0; start < data.size(); start += kLongestBlock) {
    const auto block = data.subspan(start, std::min(kLongestBlock, data.size() - start));
    // The stream is read in 16-bit words, most significant bit first. The first block is preceded
    // by a bit that is 0 when call instructions were not translated. Stored data is aligned to a
    // word.
    const u32 unused_bits = start == 0 ? 4 : 5;
    const u32 kind_and_size = (kStored << 24 | u32(block.size())) << unused_bits;
    const Head head = {{u16(kind_and_size >> 16), u16(kind_and_size)}, {1, 1, 1}};
    const auto* bytes = reinterpret_cast<const u8*>(&head);
    stream.insert(stream.end(), bytes, bytes + sizeof(head));
    stream.insert(stream.end(), block.begin(), block.end());
    if (block.size() % 2 != 0) stream.push_back(0);
  }
  return stream;
}

}  // namespace qel::runtime
