/*
 * Registers the tables of three modules with one resolver, collects their row names with the
 * `__imp__` prefix and looks up the name of each function in the registry among them.
 */
#include <qel/kernel/export_tables.h>
#include <qel/ppc/export.h>
#include <qel/system/export_resolver.h>

#include <catch2/catch_test_macros.hpp>
#include <set>
#include <string>

// A misspelt QEL_EXPORT would compile, and leave the stub serving the game.
TEST_CASE("every registered export has a row in a module's table") {
  qel::runtime::ExportResolver resolver;
  qel::kernel::xboxkrnl::RegisterExportTable(&resolver);
  qel::kernel::xam::RegisterExportTable(&resolver);
  qel::kernel::xbdm::RegisterExportTable(&resolver);
  std::set<std::string> rows;
  for (const auto* row : resolver.all_exports_by_name())
    rows.insert(std::string("__imp__") + row->name);

  // The check goes one way only: a row without a function passes.
  for (const auto& [name, function] : qel::ppc::GetPPCFuncRegistry()) {
    CAPTURE(name);
    CHECK(rows.contains(name));
  }
}
