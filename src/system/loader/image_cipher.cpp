/*
 * Encrypts and decrypts image data in place through OpenSSL, and turns key text into key bytes.
 * Both directions share one routine and differ only in a flag.
 */
#include "system/loader/image_cipher.h"

#include <openssl/evp.h>

#include <algorithm>
#include <charconv>
#include <memory>
#include <new>

namespace qel::runtime {
namespace {

void RunCipher(const ImageKey& key, std::span<u8> data, bool encrypt) {
  constexpr std::size_t kBlockSize = 16;
  constexpr std::size_t kStep = 1 << 30;  // the library counts in int
  constexpr u8 kStart[kBlockSize] = {};
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(
      EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  if (!context ||
      !EVP_CipherInit_ex(context.get(), EVP_aes_128_cbc(), nullptr, key.data(), kStart, encrypt)) {
    throw std::bad_alloc();
  }
  // With padding on, decryption would hold back the last block until a final call, which is not
  // made here.
  EVP_CIPHER_CTX_set_padding(context.get(), 0);
  // Of 40 bytes, the first 32 are processed and the last 8 stay as they are.
  data = data.first(data.size() / kBlockSize * kBlockSize);
  // The context carries the chaining from one step to the next, and a step is a multiple of the
  // block size, so the result is the same as from a single pass.
  while (!data.empty()) {
    const std::span<u8> part = data.first(std::min(data.size(), kStep));
    int written;
    EVP_CipherUpdate(context.get(), part.data(), &written, part.data(), part.size());
    data = data.subspan(part.size());
  }
}

}  // namespace

std::optional<ImageKey> ParseImageKey(std::string_view text) {
  ImageKey key;
  // The exact length keeps the two-digit reads below within the text.
  if (text.size() != 2 * key.size()) return std::nullopt;
  for (std::size_t i = 0; i < key.size(); ++i) {
    const char* digits = text.data() + 2 * i;
    const auto [end, error] = std::from_chars(digits, digits + 2, key[i], 16);
    // A pair such as 1g parses without an error but stops after one digit, so the end is compared
    // too.
    if (error != std::errc() || end != digits + 2) return std::nullopt;
  }
  return key;
}

void EncryptImage(const ImageKey& key, std::span<u8> data) { RunCipher(key, data, true); }

void DecryptImage(const ImageKey& key, std::span<u8> data) { RunCipher(key, data, false); }

}  // namespace qel::runtime
