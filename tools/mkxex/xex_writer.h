#pragma once

#include <qel/system/xex_format.h>
#include <qel/types.h>

#include <map>
#include <optional>
#include <span>
#include <vector>

#include "guest_program.h"
#include "system/loader/image_cipher.h"

namespace qel::mkxex {

struct XexOptions {
  u32 module_flags = runtime::kXexTitle;
  runtime::xex2_compression compression = runtime::xex2_compression::kNone;
  // Encrypts the image. It is the key that the loader will have to know.
  std::optional<runtime::ImageKey> console_key;
  // Records for the header beyond those that follow from the program.
  std::map<runtime::xex2_header_keys, Bytes> records;
};

// Packs a program into the console's container. Nothing is signed.
Bytes WriteXex(const GuestProgram& program, const XexOptions& options);

// The container itself: the header with its records, and the data behind it.
Bytes WriteContainer(const std::map<runtime::xex2_header_keys, Bytes>& records, u32 module_flags,
                     const runtime::xex2_security_info& security, std::span<const u8> data);

}  // namespace qel::mkxex
