/*
 * Loads one executable image without running it and prints its address range, link date, entry
 * point, sections, imports and some optional header records. The command maps the file, sets up
 * guest memory and a resolver that knows three export tables, and loads the module from the mapped
 * bytes. The print functions then read from the loaded module, and the resolver turns import
 * ordinals into names. Bad arguments, an unreadable file or failed memory setup throw, while a
 * failed load returns 1.
 */
#include <fmt/chrono.h>
#include <fmt/core.h>
#include <qel/kernel/export_tables.h>
#include <qel/memory/mapped_memory.h>
#include <qel/path.h>
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/xex_module.h>
#include <qel/system/xmemory.h>

#include <cstring>
#include <stdexcept>

#include "command.h"

namespace qel::probe {
namespace {

using namespace runtime;

void PrintImports(const XexModule& module, const ExportResolver& resolver) {
  for (const BinarySymbol& import : module.binary_symbols()) {
    // A symbol name holds the library, an '@' and the ordinal in decimal, so "lib@407" looks up
    // ordinal 407 in "lib".
    const std::size_t at = import.name.find('@');
    const u16 ordinal = u16(std::stoul(import.name.substr(at + 1)));
    const Export* found = resolver.GetExportByOrdinal(import.name.substr(0, at), ordinal);
    fmt::print("import       {:08X}  {}  {}\n", import.address, import.name,
               found ? found->name : "(unknown)");
  }
}

void PrintRecords(const XexModule& module) {
  if (const xex2_opt_tls_info * tls; module.GetOptHeader(xex2_header_keys::kTlsInfo, &tls)) {
    fmt::print("thread data  {:08X}  size {:X}, of which {:X} are in the image; {} slots\n",
               tls->raw_data_address.get(), tls->data_size.get(), tls->raw_data_size.get(),
               tls->slot_count.get());
  }
  if (const xex2_opt_execution_info * execution;
      module.GetOptHeader(xex2_header_keys::kExecutionInfo, &execution)) {
    fmt::print("title        {:08X}  version {:08X}\n", execution->title_id.get(),
               execution->version.get());
  }
  if (const xex2_opt_resource_info * resources;
      module.GetOptHeader(xex2_header_keys::kResourceInfo, &resources)) {
    // The entries follow the fixed header directly. The size counts the header as well, so it is
    // subtracted first, and a remainder shorter than one entry is ignored.
    const auto* entry = reinterpret_cast<const xex2_opt_resource_info::Entry*>(resources + 1);
    for (u32 left = resources->size - sizeof(*resources); left >= sizeof(*entry);
         left -= sizeof(*entry), ++entry) {
      // A name may fill its whole array without a terminating zero, so the length is bounded by
      // the array.
      fmt::print("resource     {:08X}  size {:X}  {}\n", entry->address.get(), entry->size.get(),
                 std::string_view(entry->name, ::strnlen(entry->name, sizeof(entry->name))));
    }
  }
}

void Print(const XexModule& module, const ExportResolver& resolver) {
  // One past the last byte; the range is printed inclusively. A base of 82000000 and a size of
  // 10000 give 82000000-8200FFFF.
  const u32 end = module.base_address() + module.image_size();
  fmt::print("image        {:08X}-{:08X}  linked {:%Y-%m-%d}\n", module.base_address(), end - 1,
             fmt::gmtime(module.pe_time_stamp()));
  fmt::print("entry point  {:08X}\n", module.entry_point());
  for (const BinarySection& section : module.binary_sections()) {
    fmt::print("section      {:08X}  size {:<6X}  {}{}\n", section.address, section.size,
               section.name, section.executable ? "  code" : "");
  }
  PrintImports(module, resolver);
  PrintRecords(module);
}

}  // namespace

int xex(const Arguments& arguments) {
  if (arguments.plain.size() != 1) throw std::runtime_error("xex needs an image");
  const std::string& path = arguments.plain[0];
  const auto file = memory::MappedMemory::Open(to_path(path), memory::MappedMemory::Mode::kRead);
  if (!file) throw std::runtime_error("cannot read " + path);

  memory::Memory memory;
  if (!memory.Initialize()) throw std::runtime_error("guest memory cannot be set up");
  ExportResolver resolver;
  kernel::xboxkrnl::RegisterExportTable(&resolver);
  kernel::xam::RegisterExportTable(&resolver);
  kernel::xbdm::RegisterExportTable(&resolver);
  FunctionDispatcher dispatcher(&memory, &resolver);
  // Declared last, so it is destroyed before the dispatcher, resolver, memory and file mapping
  // that it was given.
  XexModule module(&dispatcher);
  if (!module.Load(path, path, file->data(), file->size()) || !module.LoadContinue()) return 1;
  Print(module, resolver);
  return 0;
}

}  // namespace qel::probe
