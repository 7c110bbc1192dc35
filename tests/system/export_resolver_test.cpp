/*
 * Checks that ExportResolver finds exports by module name and ordinal, lists them by name and
 * gives variables their addresses. The tables and exports belong to the tests, and lookups return
 * pointers to those same objects.
 */
#include <qel/system/export_resolver.h>

#include <catch2/catch_test_macros.hpp>
#include <cstring>
#include <string>

namespace {

using qel::runtime::Export;
using qel::runtime::ExportResolver;

TEST_CASE("imports are looked up by module and ordinal") {
  Export read(1, Export::Type::kFunction, "NtReadFile");
  Export version(3, Export::Type::kVariable, "XboxKrnlVersion");
  Export close(0, Export::Type::kFunction, "NtClose");
  // The index in a table is the ordinal, and a null marks one that is not used.
  const std::vector<Export*> kernel = {&close, &read, nullptr, &version};
  Export user(0, Export::Type::kFunction, "XamUserGetName");
  const std::vector<Export*> xam = {&user};
  ExportResolver resolver;
  resolver.RegisterTable("\\SystemRoot\\xboxkrnl.exe", &kernel);
  resolver.RegisterTable("xam.xex", &xam);

  CHECK(resolver.tables()[0].module_name() == "xboxkrnl");
  CHECK(resolver.tables()[0].exports_by_name() == std::vector{&close, &read, &version});
  // Sorted across modules, so XamUserGetName comes between two names of the kernel.
  CHECK(resolver.all_exports_by_name() == std::vector{&close, &read, &user, &version});
  // The path given at registration, the extension and the case of the name make no difference.
  for (const char* name : {"xboxkrnl.exe", "XBOXKRNL.EXE", "xboxkrnl"}) {
    CHECK(resolver.GetExportByOrdinal(name, 1) == &read);
  }
  CHECK(resolver.GetExportByOrdinal("xam.xex", 0) == &user);
  CHECK(resolver.GetExportByOrdinal("xboxkrnl", 2) == nullptr);
  // One past the end of the table, unlike 2, which is a gap in it.
  CHECK(resolver.GetExportByOrdinal("xboxkrnl", 4) == nullptr);
  CHECK(resolver.GetExportByOrdinal("xbdm.xex", 0) == nullptr);

  CHECK_FALSE(version.is_implemented());
  resolver.SetVariableMapping("xboxkrnl.exe", 3, 0x80001000);
  // An ordinal without an export and an unknown module are passed over and leave version alone.
  resolver.SetVariableMapping("xboxkrnl.exe", 2, 0x80002000);
  resolver.SetVariableMapping("unknown", 3, 0x80002000);
  CHECK(version.is_implemented());
  CHECK(version.value == 0x80001000);
}

TEST_CASE("of two modules whose names begin alike the first one answers") {
  Export short_export(0, Export::Type::kFunction, "a");
  Export long_export(0, Export::Type::kFunction, "b");
  const std::vector<Export*> first = {&short_export};
  const std::vector<Export*> second = {&long_export};
  ExportResolver resolver;
  resolver.RegisterTable("xam.xex", &first);
  resolver.RegisterTable("xamavatar.xex", &second);
  // "xam" is the beginning of "xamavatar", and its table was registered first.
  CHECK(resolver.GetExportByOrdinal("xamavatar.xex", 0) == &short_export);
}

TEST_CASE("an export's name is cut to what its record holds") {
  CHECK(Export(0, Export::Type::kFunction, std::string(200, 'n').c_str()).name ==
        std::string(95, 'n'));
}

}  // namespace
