#pragma once

#include <qel/memory/byte_order.h>

#include <array>
#include <cstddef>

namespace qel::oracle {

// A vector register as the guest numbers it: byte 0 and element 0 are the most significant.
struct GuestVector {
  std::array<u8, 16> bytes;

  template <typename T>
  T Get(int element) const {
    return memory::load_and_swap<T>(&bytes[element * sizeof(T)]);
  }
  template <typename T>
  void Set(int element, T value) {
    memory::store_and_swap<T>(&bytes[element * sizeof(T)], value);
  }

  bool operator==(const GuestVector&) const = default;
};

// The guest address of GuestState. r1 always contains it, so no instruction uses r1.
inline constexpr u32 kStateAddress = 0x10000000;

// The registers of a guest thread and a little memory, in the guest's layout. runner.S depends on
// it.
struct GuestState {
  std::array<u8, 128> memory;
  std::array<be_u64, 32> r;
  std::array<be_u64, 32> f;
  std::array<GuestVector, 128> v;
  be_u64 lr;
  be_u64 ctr;
  be_u64 fpscr;  // The lowest two bits, the direction of rounding.
  be_u32 cr;
  be_u32 xer;
};
static_assert(offsetof(GuestState, f) == 384 && offsetof(GuestState, v) == 640 &&
              offsetof(GuestState, lr) == 2688 && sizeof(GuestState) == 2720);

// What the runner reads, and writes back when it has executed the instructions.
struct GuestCase {
  GuestState state;
  std::array<be_u32, 4> words;
};
static_assert(sizeof(GuestCase) == 2736);

}  // namespace qel::oracle
