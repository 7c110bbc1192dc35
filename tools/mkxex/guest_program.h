#pragma once

#include <qel/system/xex_format.h>
#include <qel/types.h>

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "bytes.h"

namespace qel::mkxex {

struct ResourceFile {
  std::string name;
  Bytes data;
};

// A program as it is loaded into guest memory, and its properties in the container.
struct GuestProgram {
  u32 base = 0;
  u32 entry_point = 0;
  Bytes image;  // whole pages of the memory that it is made for

  std::vector<u32> imports;  // addresses, each of a xex2_import
  std::vector<runtime::xex2_opt_resource_info::Entry> resources;
  std::optional<runtime::xex2_opt_tls_info> tls;
  u32 export_table = 0;
  std::optional<runtime::xex2_opt_exports_by_name> exports_by_name;
};

// Converts a linked ELF file. Sections keep their addresses, so the linker must leave 4 KB at the
// start for the program header. It adds:
//   .pdata   the function table, unless the program contains one; as on the console, it lists only
//            functions that need unwinding
//   .edata   the exports, from the records of GUEST_EXPORT
// and a section for each resource, including those that the program contains in `.resource.NAME`.
// The section .guarded lists the functions with exception handlers: the address of each, and the
// length of its prolog in instructions.
// Throws std::runtime_error for a file that cannot be converted.
GuestProgram MakeProgram(std::span<const u8> elf, const std::vector<ResourceFile>& resources);

}  // namespace qel::mkxex
