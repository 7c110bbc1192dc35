/*
 * Performs the RSA public key operation for the guest, input ^ exponent mod modulus, with
 * OpenSSL's big numbers. Guest words are turned into OpenSSL numbers, and the result is turned
 * back into as many words as the key has.
 */
#include <openssl/bn.h>
#include <qel/ppc/export.h>

#include <algorithm>
#include <memory>
#include <new>
#include <span>
#include <vector>

#include "kernel/xboxkrnl/guest_types.h"

namespace qel::kernel::xboxkrnl {
namespace {

// Large numbers are 64-bit words in guest order, the lowest word first.
struct X_RSA_KEY {
  be_u32 word_count;
  be_u32 public_exponent;
  be_u64 unknown_08;
  be_u64 modulus[];
};

struct Deleter {
  void operator()(BIGNUM* number) const { BN_free(number); }
  void operator()(BN_CTX* context) const { BN_CTX_free(context); }
};
using Number = std::unique_ptr<BIGNUM, Deleter>;

// OpenSSL reads bytes from the highest to the lowest. Each word already has its bytes in that
// order, so reversing the words is enough: {1, 2} becomes 2 * 2^64 + 1.
Number ToNumber(std::span<const be_u64> words) {
  std::vector<be_u64> highest_first(words.rbegin(), words.rend());
  Number number(BN_bin2bn(reinterpret_cast<const u8*>(highest_first.data()),
                          static_cast<int>(words.size_bytes()), nullptr));
  if (!number) throw std::bad_alloc();
  return number;
}

}  // namespace

// Raises `input` to the key's public exponent. 0 when it is no number that the key can take.
u32 XeCryptBnQwNeRsaPubCrypt_entry(MappedPtr<const be_u64> input, MappedPtr<be_u64> output,
                                   MappedPtr<const X_RSA_KEY> key) {
  constexpr u32 kMostWords = 64;
  const u32 count = key->word_count;
  if (count == 0 || count > kMostWords) return 0;
  const Number modulus = ToNumber({key->modulus, count});
  const Number base = ToNumber({input.host_address(), count});
  // RSA works on numbers below the modulus. This also turns away a modulus of 0, as nothing is
  // below it.
  if (BN_cmp(base.get(), modulus.get()) >= 0) return 0;

  const be_u64 exponent_word = u64{key->public_exponent};
  const Number exponent = ToNumber({&exponent_word, 1});
  const Number result(BN_new());
  const std::unique_ptr<BN_CTX, Deleter> context(BN_CTX_new());
  if (!result || !context ||
      !BN_mod_exp(result.get(), base.get(), exponent.get(), modulus.get(), context.get())) {
    return 0;
  }
  // A small result is padded with leading zeros, so all `count` output words are written.
  std::vector<be_u64> highest_first(count);
  BN_bn2binpad(result.get(), reinterpret_cast<u8*>(highest_first.data()),
               static_cast<int>(count * sizeof(u64)));
  std::ranges::reverse_copy(highest_first, output.host_address());
  return 1;
}
QEL_EXPORT(XeCryptBnQwNeRsaPubCrypt)

}  // namespace qel::kernel::xboxkrnl
