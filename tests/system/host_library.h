#pragma once

#include <qel/types.h>

#include <string>

namespace qel::test {

// The library exports one as `library_entry_point`.
struct EntryPoint {
  u32 answer;  // 0: the library refuses to be loaded
  std::string calls;
};

}  // namespace qel::test
