#pragma once

#include <qel/logging.h>

#include <atomic>

// For events that recur with every frame: logs this statement's first ten in the process.
#define QEL_LOG_AUDIO_FIRST_TEN(...)                                     \
  do {                                                                   \
    static std::atomic<u64> qel_occurrences_;                            \
    if (qel_occurrences_.fetch_add(1, std::memory_order_relaxed) < 10) { \
      QEL_LOG_DEBUG(::qel::log::apu, __VA_ARGS__);                       \
    }                                                                    \
  } while (false)
