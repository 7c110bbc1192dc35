#include <qel/kernel/export_tables.h>
#include <qel/system/export_resolver.h>

#include <span>
#include <vector>

namespace qel::kernel {
namespace {

using runtime::Export;

constexpr std::size_t kOrdinalCount = 4096;

// Of two records with the same ordinal the first one counts.
std::vector<Export*> OrderByOrdinal(std::span<Export> exports) {
  std::vector<Export*> by_ordinal(kOrdinalCount);
  for (Export& exported : exports) {
    Export*& slot = by_ordinal.at(exported.ordinal);
    if (!slot) slot = &exported;
  }
  return by_ordinal;
}

}  // namespace

#define QEL_EXPORT_ROW(ordinal, kind, name, state) {ordinal, Export::Type::k##kind, #name},

void xboxkrnl::RegisterExportTable(runtime::ExportResolver* resolver) {
  static std::vector<Export> exports = {
#include "kernel/xboxkrnl/exports.inc"
  };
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
