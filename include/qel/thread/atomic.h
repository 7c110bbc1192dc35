#pragma once

#include <qel/types.h>

// Atomic operations on plain words, such as those in guest memory.
namespace qel::thread {

inline i32 atomic_inc(volatile i32* value) {
  return __atomic_add_fetch(value, 1, __ATOMIC_SEQ_CST);
}
inline i32 atomic_dec(volatile i32* value) {
  return __atomic_sub_fetch(value, 1, __ATOMIC_SEQ_CST);
}

// These return the previous value.
inline i32 atomic_exchange(i32 new_value, volatile i32* value) {
  return __atomic_exchange_n(value, new_value, __ATOMIC_SEQ_CST);
}
inline i64 atomic_exchange(i64 new_value, volatile i64* value) {
  return __atomic_exchange_n(value, new_value, __ATOMIC_SEQ_CST);
}
inline i32 atomic_exchange_add(i32 amount, volatile i32* value) {
  return __atomic_fetch_add(value, amount, __ATOMIC_SEQ_CST);
}
inline i64 atomic_exchange_add(i64 amount, volatile i64* value) {
  return __atomic_fetch_add(value, amount, __ATOMIC_SEQ_CST);
}

// True when the value was `old_value` and is now `new_value`.
inline bool atomic_cas(i32 old_value, i32 new_value, volatile i32* value) {
  return __atomic_compare_exchange_n(value, &old_value, new_value, false, __ATOMIC_SEQ_CST,
                                     __ATOMIC_SEQ_CST);
}
inline bool atomic_cas(i64 old_value, i64 new_value, volatile i64* value) {
  return __atomic_compare_exchange_n(value, &old_value, new_value, false, __ATOMIC_SEQ_CST,
                                     __ATOMIC_SEQ_CST);
}

inline void atomic_store_release(i32 new_value, volatile i32* value) {
  __atomic_store_n(value, new_value, __ATOMIC_RELEASE);
}

}  // namespace qel::thread
