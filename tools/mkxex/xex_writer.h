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
  // The key that encrypts the image. The loader must be given the same one.
  std::optional<runtime::ImageKey> console_key;
  // Additional header records, besides those derived from the program.
  std::map<runtime::xex2_header_keys, Bytes> records;
};

// Packs a program into the console's container. Nothing is signed.
Bytes WriteXex(const GuestProgram& program, const XexOptions& options);

// The container: the header with its records, followed by the data.
Bytes WriteContainer(const std::map<runtime::xex2_header_keys, Bytes>& records, u32 module_flags,
                     const runtime::xex2_security_info& security, std::span<const u8> data);

}  // namespace qel::mkxex
