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

// A program as it will lie in guest memory, with what the container says of it.
struct GuestProgram {
  u32 base = 0;
  u32 entry_point = 0;
  Bytes image;  // whole units of 64 KB

  std::vector<u32> imports;  // addresses, each of a xex2_import
  std::vector<runtime::xex2_opt_resource_info::Entry> resources;
  std::optional<runtime::xex2_opt_tls_info> tls;
  u32 export_table = 0;
  std::optional<runtime::xex2_opt_exports_by_name> exports_by_name;
};

// Makes a program of a linked ELF file. It takes the sections where they lie, so the linker leaves
// 4 KB free at the start for the header that goes there, and adds:
//   .pdata   the table of functions, unless the program brings one
//   .edata   the exports, from the records that GUEST_EXPORT leaves
//   and one section for each resource, also for those that the program holds in `.resource.NAME`.
// The section .guarded names the functions with exception handlers: the address of each, and the
// length of its prolog in instructions.
// Throws std::runtime_error for what cannot become a program.
GuestProgram MakeProgram(std::span<const u8> elf, const std::vector<ResourceFile>& resources);

}  // namespace qel::mkxex
