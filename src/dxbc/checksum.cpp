// The checksum is MD5 with a padding of its own, so it needs the raw state that only the library's
// deprecated interface exposes.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/md5.h>

#include <cstddef>
#include <cstring>

#include "dxbc/chunk_layout.h"
#include "dxbc/container.h"

namespace qel::graphics::dxbc {

void CalculateContainerChecksum(const void* container, u32 size, u8 digest[16]) {
  constexpr u32 kSkipped = offsetof(ContainerHeader, version);
  const u8* data = static_cast<const u8*>(container) + kSkipped;
  const u32 length = size - kSkipped;
  const u32 rest = length % MD5_CBLOCK;
  const u32 first_word = length * 8;
  const u32 last_word = first_word >> 2 | 1;

  // The last block starts and ends with those two words. The remaining bytes and the 0x80 marker
  // go between them when they fit, and otherwise into a block before it.
  const bool fits = rest < MD5_CBLOCK - 2 * sizeof(u32);
  u8 tail[2 * MD5_CBLOCK] = {};
  u8* const last_block = fits ? tail : tail + MD5_CBLOCK;
  u8* const remainder = fits ? tail + sizeof(u32) : tail;
  std::memcpy(remainder, data + length - rest, rest);
  remainder[rest] = 0x80;
  std::memcpy(last_block, &first_word, sizeof(u32));
  std::memcpy(last_block + MD5_CBLOCK - sizeof(u32), &last_word, sizeof(u32));

  MD5_CTX md5;
  MD5_Init(&md5);
  MD5_Update(&md5, data, length - rest);
  MD5_Update(&md5, tail, last_block + MD5_CBLOCK - tail);
  const u32 state[] = {md5.A, md5.B, md5.C, md5.D};
  std::memcpy(digest, state, sizeof(state));
}

}  // namespace qel::graphics::dxbc
