#pragma once

#include <qel/system/xex_format.h>

#include <string>
#include <vector>

#include "mkxex/xex_writer.h"

namespace qel::test {

using mkxex::Bytes;

// The linked program of tests/system/guest/library.c.
Bytes ReadLibrary();

struct Change {
  u32 old_offset;
  u32 new_offset;
  u16 size;
  // How the new bytes come about: kZeros, kCopy, or a compressed stream of them.
  u16 kind;
  Bytes stream;
};

// An update whose header replaces the old one, and which makes these changes to the image.
Bytes WritePatch(const Bytes& new_file, const std::vector<Change>& changes);

}  // namespace qel::test
