#include <fmt/format.h>
#include <qel/logging.h>
#include <qel/memory/byte_order.h>
#include <qel/system/export_resolver.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <iterator>
#include <map>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "codegen/analysis/codegen_context.h"
#include "codegen/analysis/phases/exception_data.h"
#include "codegen/analysis/phases/phases.h"
#include "codegen/log.h"

namespace qel::codegen::phases {
namespace {

constexpr u32 kBlr = 0x4E800020;

// A routine of the guest's compiler that saves or restores a range of registers. It has an entry
// point for each register and continues to the last one, so every entry point is a function.
struct Helper {
  u32 SaveRestoreHelpers::* address;
  std::string_view name;  // The register's number follows.
  u32 first_register;
  u32 last_register;
  u32 step;  // Bytes from one entry to the next.
  u32 size;
  std::array<u32, 2> code;  // How it begins: its first word, or both when the second is not 0.
};

constexpr Helper kHelpers[] = {
    {&SaveRestoreHelpers::restgprlr_14, "__restgprlr_", 14, 31, 4, 84, {0xE9C1FF68}},
    {&SaveRestoreHelpers::savegprlr_14, "__savegprlr_", 14, 31, 4, 80, {0xF9C1FF68}},
    {&SaveRestoreHelpers::restfpr_14, "__restfpr_", 14, 31, 4, 76, {0xC9CCFF70}},
    {&SaveRestoreHelpers::savefpr_14, "__savefpr_", 14, 31, 4, 76, {0xD9CCFF70}},
    {&SaveRestoreHelpers::restvmx_14, "__restvmx_", 14, 31, 8, 148, {0x3960FEE0, 0x7DCB60CE}},
    {&SaveRestoreHelpers::savevmx_14, "__savevmx_", 14, 31, 8, 148, {0x3960FEE0, 0x7DCB61CE}},
    {&SaveRestoreHelpers::restvmx_64, "__restvmx_", 64, 127, 8, 516, {0x3960FC00, 0x100B60CB}},
    {&SaveRestoreHelpers::savevmx_64, "__savevmx_", 64, 127, 8, 516, {0x3960FC00, 0x100B61CB}},
};

// Whether the routine at the address ends where it should. A function that saves or restores the
// registers by itself begins in the same way.
bool HasItsSize(const BinaryView& view, u32 address, const Helper& helper) {
  const u32 last = address + helper.size - 4;
  while (address < last && view.readWord(address) != kBlr) address += 4;
  return address == last && view.readWord(address) == kBlr;
}

void FindHelpers(CodegenContext& context) {
  SaveRestoreHelpers& found = context.image.save_restore_helpers;
  for (const Section& section : context.binary_view->sections) {
    if (!section.executable) continue;
    for (u32 offset = 0; offset + 8 <= section.size(); offset += 4) {
      const u32 address = section.address + offset;
      const u32 word = memory::load_and_swap<u32>(section.data.data() + offset);
      const u32 next = memory::load_and_swap<u32>(section.data.data() + offset + 4);
      for (const Helper& helper : kHelpers) {
        if (word != helper.code[0] || (helper.code[1] != 0 && next != helper.code[1])) continue;
        if (found.*helper.address != 0 || !HasItsSize(*context.binary_view, address, helper)) {
          continue;
        }
        found.*helper.address = address;
        QEL_LOG_DEBUG(log::codegen, "Found {}{} at 0x{:08X}", helper.name, helper.first_register,
                      address);
      }
    }
  }
}

void RegisterHelpers(CodegenContext& context) {
  for (const Helper& helper : kHelpers) {
    const u32 first = context.image.save_restore_helpers.*helper.address;
    if (first == 0) continue;
    for (u32 i = 0; i <= helper.last_register - helper.first_register; ++i) {
      const u32 address = first + i * helper.step;
      context.graph.addFunction(address, helper.size - i * helper.step, FunctionAuthority::helper);
      context.graph.renameFunction(address,
                                   fmt::format("{}{}", helper.name, helper.first_register + i));
    }
  }
}

// The number after the '@' of "library@number".
std::optional<u16> ParseOrdinal(std::string_view name) {
  const std::size_t at = name.find('@');
  if (at == name.npos) return std::nullopt;
  u16 ordinal;
  const char* end = name.data() + name.size();
  const auto [last, error] = std::from_chars(name.data() + at + 1, end, ordinal);
  return error == std::errc() && last == end ? std::optional(ordinal) : std::nullopt;
}

// An export table matches every name that begins with its own, so this works for a library name
// with or without an extension.
const runtime::Export* FindExport(const CodegenContext& context, std::string_view library,
                                  u16 ordinal) {
  if (!context.export_resolver) return nullptr;
  return context.export_resolver->GetExportByOrdinal(fmt::format("{}.xex", library), ordinal);
}

void RegisterImports(CodegenContext& context) {
  if (!context.export_resolver) {
    QEL_LOG_WARN(log::codegen, "No export resolver available - imports won't be resolved");
  }
  std::size_t loaded = 0;
  std::size_t resolved = 0;
  std::size_t variables = 0;
  for (const ImportSymbol& import : context.binary_view->imports) {
    const std::optional<u16> ordinal = ParseOrdinal(import.name);
    if (!import.name.contains('@')) {
      QEL_LOG_ERROR(log::codegen, "Invalid import format (missing @): {}", import.name);
      continue;
    }
    if (!ordinal) {
      QEL_LOG_ERROR(log::codegen, "Invalid import format (expected library@ordinal): {}",
                    import.name);
      continue;
    }
    const std::string_view library = std::string_view(import.name).substr(0, import.name.find('@'));
    const runtime::Export* found = FindExport(context, library, *ordinal);
    if (found && found->type != runtime::Export::Type::kFunction) {
      ++variables;
      continue;
    }
    ++loaded;
    if (found) {
      ++resolved;
    } else {
      QEL_LOG_ERROR(log::codegen, "Cannot resolve ordinal {} from {}", *ordinal, library);
    }
    FunctionNode* node = context.graph.addImportFunction(
        import.address,
        found ? fmt::format("__imp__{}", found->name) : fmt::format("sub_{:X}", import.address));
    if (node->state != FunctionState::kRegistered) continue;
    node->discoverAsImport();
    node->seal();
  }
  QEL_LOG_TRACE(log::codegen,
                "Analyze: loaded {} imports ({} resolved, {} unresolved, {} variables skipped)",
                loaded, resolved, loaded - resolved, variables);
}

void RegisterConfiguredFunctions(CodegenContext& context) {
  const BinaryView& view = *context.binary_view;
  for (const auto& [address, function] : context.config.functions) {
    // Some addresses belong to another module.
    if (address - view.base_address >= view.image_size) continue;
    // Callers treat the compiler's routines in a way of their own.
    const FunctionNode* known = context.graph.getFunction(address);
    if (known && known->authority == FunctionAuthority::helper) continue;
    const u32 size = function.sizeAt(address);
    FunctionNode* node = context.graph.addFunction(address, size, FunctionAuthority::config);
    if (function.share_registers || function.parent != 0) node->share_registers = true;
    if (function.parent != 0) context.graph.registerChunk(address, size);
  }
  if (!context.config.functions.empty()) {
    QEL_LOG_DEBUG(log::codegen, "Analyze: {} CONFIG functions, {} chunks",
                  context.config.functions.size(), context.graph.chunks().size());
  }
}

// An entry of the exception directory, which lists the image's functions.
struct DirectoryEntry {
  u32 start;
  u32 flags;

  u32 prolog_length() const { return flags & 0xFF; }  // In instructions.
  u32 size() const { return std::max((flags >> 8 & 0x3FFFFF) * 4, 4u); }
  bool has_handler() const { return flags >> 31; }
};

// The size of a function with the code behind its listed end that its exceptions name. They also
// name code in its handlers and in the pieces that the compiler has moved away, which does not
// belong to it.
u32 SizeWithExceptions(const DirectoryEntry& entry, u32 next_start,
                       const ExceptionData& exceptions) {
  u32 limit = next_start;
  for (u32 handler : exceptions.functions) {
    if (handler > entry.start) limit = std::min(limit, handler);
  }
  u32 size = entry.size();
  for (u32 label : exceptions.labels) {
    if (label > entry.start + size && label < limit) size = label + 4 - entry.start;
  }
  return size;
}

// Enters one function; the next one that the directory lists starts at `next_start`. Returns the
// functions that its exceptions lead to.
std::vector<u32> RegisterListedFunction(CodegenContext& context, const DirectoryEntry& entry,
                                        u32 next_start) {
  std::optional<ExceptionData> exceptions;
  u32 size = entry.size();
  if (entry.has_handler()) {
    exceptions = ReadExceptionData(*context.binary_view, entry.start, entry.prolog_length(),
                                   context.image.save_restore_helpers);
  }
  if (exceptions) {
    context.image.known_data[entry.start - kHandlerPairSize] = kHandlerPairSize;
    size = SizeWithExceptions(entry, next_start, *exceptions);
  }

  FunctionNode* node = context.graph.addFunction(entry.start, size, FunctionAuthority::pdata);
  if (node->declared_size == 0) node->size = node->declared_size = size;  // It was only named.
  node->has_exception_handler = entry.has_handler();
  context.regions.pdata_sizes[entry.start] = node->declared_size;
  if (!exceptions) return {};
  node->labels.insert(exceptions->labels.begin(), exceptions->labels.end());
  node->exception_info = std::move(exceptions->info);
  return std::move(exceptions->functions);
}

// Adds functions of which only the start is known. Returns the number of new ones.
std::size_t RegisterStarts(CodegenContext& context, std::span<const u32> addresses) {
  const std::size_t before = context.graph.functions().size();
  for (u32 address : addresses) {
    if (address % 4 == 0 && context.binary_view->isExecutable(address)) {
      context.graph.addFunction(address, 0, FunctionAuthority::discovered);
    }
  }
  return context.graph.functions().size() - before;
}

std::expected<void, Error> RegisterListedFunctions(CodegenContext& context) {
  const BinaryView& view = *context.binary_view;
  const u32 directory = view.exception_directory_address;
  const u32 size = view.exception_directory_size;
  if (size == 0) {
    // A library can have resources only.
    if (context.is_dll) return {};
    return Fail(Error::kBadImage, "Exception DataDirectory not found (size=0)");
  }
  if (!view.findSectionContaining(directory)) {
    return Fail(Error::kBadImage, "Cannot find section containing PDATA at 0x{:08X}", directory);
  }
  QEL_LOG_TRACE(log::codegen, "Analyze: PDATA base=0x{:08X}, size={}", directory, size);
  std::map<u32, u32> entries;
  for (u32 offset = 0; offset + 8 <= size; offset += 8) {
    const std::optional<u32> start = view.readWord(directory + offset);
    const std::optional<u32> flags = view.readWord(directory + offset + 4);
    if (!start || !flags) break;
    entries.emplace(*start, *flags);
  }
  std::size_t count = 0;
  std::vector<u32> found;
  for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
    const auto [start, flags] = *entry;
    const FunctionNode* known = context.graph.getFunction(start);
    if (known && known->authority != FunctionAuthority::config) continue;
    const auto next = std::next(entry);
    const u32 next_start = next == entries.end() ? 0xFFFFFFFF : next->first;
    std::ranges::copy(RegisterListedFunction(context, {start, flags}, next_start),
                      std::back_inserter(found));
    ++count;
  }
  QEL_LOG_TRACE(log::codegen, "Analyze: added {} functions from PDATA", count);
  if (const std::size_t queued = RegisterStarts(context, found)) {
    QEL_LOG_TRACE(log::codegen, "Analyze: queued {} functions from exception handling", queued);
  }
  return {};
}

}  // namespace

std::expected<void, Error> Register(CodegenContext& context) {
  QEL_LOG_TRACE(log::codegen, "Analyze: registering entry points...");
  const RecompilerConfig& config = context.config;
  context.image.known_data = config.invalid_instructions;
  FindHelpers(context);
  RegisterImports(context);
  RegisterHelpers(context);
  RegisterConfiguredFunctions(context);
  if (auto result = RegisterListedFunctions(context); !result) return result;
  RegisterStarts(context, {{context.binary_view->entry_point}});
  RegisterStarts(context, std::vector(config.indirect_calls.begin(), config.indirect_calls.end()));
  return {};
}

}  // namespace qel::codegen::phases
