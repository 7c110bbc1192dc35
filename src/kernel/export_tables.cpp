/*
 * Builds an export table for each of xboxkrnl, xam and xbdm and hands it to the resolver. Each
 * module's rows are included twice under different definitions of QEL_EXPORT_ROW: first as switch
 * cases that check the ordinals at compile time, then as initializers of Export objects.
 * OrderByOrdinal indexes those objects by ordinal, and the resolver receives the address of that
 * index.
 */
#include <qel/kernel/export_tables.h>
#include <qel/system/export_resolver.h>

#include <span>
#include <vector>

namespace qel::kernel {
namespace {

using runtime::Export;

constexpr std::size_t kOrdinalCount = 4096;

std::vector<Export*> OrderByOrdinal(std::span<Export> exports) {
  // Ordinals without a row stay null.
  std::vector<Export*> by_ordinal(kOrdinalCount);
  for (Export& exported : exports) by_ordinal[exported.ordinal] = &exported;
  return by_ordinal;
}

// Porters edit the ordinals. If two rows have the same one, the compiler reports a duplicate case
// value and shows both.
#define QEL_EXPORT_ROW(ordinal, kind, name, state) \
  case ordinal:                                    \
    static_assert(ordinal < kOrdinalCount, "the highest ordinal is 4095");

// Never needs a call, since compiling it is the check. Each module has its own switch because
// ordinals must be unique only within a module.
[[maybe_unused]] void CheckOrdinals(u32 xboxkrnl, u32 xam, u32 xbdm) {
  switch (xboxkrnl) {
#include "kernel/xboxkrnl/exports.inc"
  }
  switch (xam) {
#include "kernel/xam/exports.inc"
  }
  switch (xbdm) {
#include "kernel/xbdm/exports.inc"
  }
}

#undef QEL_EXPORT_ROW

}  // namespace

#define QEL_EXPORT_ROW(ordinal, kind, name, state) {ordinal, Export::Type::k##kind, #name},

void xboxkrnl::RegisterExportTable(runtime::ExportResolver* resolver) {
  static std::vector<Export> exports = {
#include "kernel/xboxkrnl/exports.inc"
  };
  // Points into the elements of exports, so that vector must come first and never grow. Both are
  // static because the resolver is given a pointer to this one.
  static const std::vector<Export*> by_ordinal = OrderByOrdinal(exports);
  resolver->RegisterTable("xboxkrnl.exe", &by_ordinal);
}

void xam::RegisterExportTable(runtime::ExportResolver* resolver) {
  static std::vector<Export> exports = {
#include "kernel/xam/exports.inc"
  };
  static const std::vector<Export*> by_ordinal = OrderByOrdinal(exports);
  resolver->RegisterTable("xam.xex", &by_ordinal);
}

void xbdm::RegisterExportTable(runtime::ExportResolver* resolver) {
  static std::vector<Export> exports = {
#include "kernel/xbdm/exports.inc"
  };
  static const std::vector<Export*> by_ordinal = OrderByOrdinal(exports);
  resolver->RegisterTable("xbdm.xex", &by_ordinal);
}

#undef QEL_EXPORT_ROW

}  // namespace qel::kernel
