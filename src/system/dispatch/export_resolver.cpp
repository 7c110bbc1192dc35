/*
 * Finds exports by module and ordinal, and keeps lists of them sorted by name. RegisterTable
 * builds a Table and merges its names into the list for all modules; SetVariableMapping uses the
 * ordinal lookup to attach a guest address to a variable.
 */
#include <qel/string/utf8.h>
#include <qel/system/export_resolver.h>

#include <algorithm>
#include <cstring>

namespace qel::runtime {
namespace {

void SortByName(std::vector<Export*>& exports) {
  std::ranges::sort(exports, {}, [](const Export* e) { return std::string_view(e->name); });
}

}  // namespace

Export::Export(u16 ordinal, Type type, const char* name, u32 tags)
    : ordinal(ordinal), type(type), name{}, tags(tags) {
  // Longer names are cut off. The last byte stays zero from the initialiser, so the name is always
  // terminated.
  std::strncpy(this->name, name, sizeof(this->name) - 1);
}

ExportResolver::Table::Table(std::string_view module_name,
                             const std::vector<Export*>* exports_by_ordinal)
    : module_name_(string::utf8_find_base_name_from_path(module_name, U'\\')),
      exports_by_ordinal_(exports_by_ordinal) {
  // Ordinals without an export are null in the source vector. The Table keeps a pointer to that
  // vector, which must outlive it.
  std::ranges::copy_if(*exports_by_ordinal, std::back_inserter(exports_by_name_),
                       [](const Export* e) { return e != nullptr; });
  SortByName(exports_by_name_);
}

void ExportResolver::RegisterTable(std::string_view module_name,
                                   const std::vector<Export*>* exports_by_ordinal) {
  const Table& table = tables_.emplace_back(module_name, exports_by_ordinal);
  all_exports_by_name_.insert(all_exports_by_name_.end(), table.exports_by_name().begin(),
                              table.exports_by_name().end());
  SortByName(all_exports_by_name_);
}

Export* ExportResolver::GetExportByOrdinal(std::string_view module_name, u16 ordinal) const {
  for (const Table& table : tables_) {
    if (!string::utf8_starts_with_case(module_name, table.module_name())) continue;
    const std::vector<Export*>& exports = table.exports_by_ordinal();
    // The first table whose name matches decides, even if it lacks the ordinal. With three slots,
    // ordinal 2 is the last valid one and 3 gives null.
    return ordinal < exports.size() ? exports[ordinal] : nullptr;
  }
  return nullptr;
}

void ExportResolver::SetVariableMapping(std::string_view module_name, u16 ordinal,
                                        u32 guest_address) {
  if (Export* variable = GetExportByOrdinal(module_name, ordinal)) {
    variable->tags |= Export::kImplemented;
    variable->value = guest_address;
  }
}

}  // namespace qel::runtime
