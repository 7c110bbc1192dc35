/*
 * Encrypts or decrypts an image in place with AES-128 in CBC mode. Both directions share one
 * routine and the same start block, so each undoes the other under the same key.
 */
#include "system/image_cipher.h"

#include <openssl/evp.h>

#include <algorithm>
#include <memory>
#include <new>

namespace qel::runtime {
namespace {

void RunCipher(const ImageKey& key, std::span<u8> data, bool encrypt) {
  constexpr std::size_t kBlockSize = 16;
  // A multiple of the block size, so each part ends on a whole block and the context carries the
  // chain into the next part.
  constexpr std::size_t kStep = 1 << 30;  // the library counts in int
  constexpr u8 kStart[kBlockSize] = {};
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(
      EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  if (!context ||
      !EVP_CipherInit_ex(context.get(), EVP_aes_128_cbc(), nullptr, key.data(), kStart, encrypt)) {
    throw std::bad_alloc();
  }
  // With padding on, decryption would hold back the last block until a final call.
  EVP_CIPHER_CTX_set_padding(context.get(), 0);
  // Bytes after the last whole block stay as they are: of 100 bytes, 96 are processed.
  data = data.first(data.size() / kBlockSize * kBlockSize);
  while (!data.empty()) {
    const std::span<u8> part = data.first(std::min(data.size(), kStep));
    int written;
    EVP_CipherUpdate(context.get(), part.data(), &written, part.data(), part.size());
    data = data.subspan(part.size());
  }
}

}  // namespace

void EncryptImage(const ImageKey& key, std::span<u8> data) { RunCipher(key, data, true); }

void DecryptImage(const ImageKey& key, std::span<u8> data) { RunCipher(key, data, false); }

}  // namespace qel::runtime
