/*
 * Checks how templates are rendered, replaced from a folder and reported when they fail, and
 * compares several generated files with literal text, so that even a changed empty line shows.
 * Most renderings take their data from kModule, which cases copy before they change a value.
 * Expected failures go through Error, which hands back the thrown TemplateError for a look at its
 * message, template ID or source. The cases about replacements write their files into a TempDir.
 */
#include "codegen/templates/template_registry.h"

#include <algorithm>
#include <catch2/catch_test_macros.hpp>
#include <filesystem>
#include <nlohmann/json.hpp>
#include <string>

#include "captured_log.h"
#include "temp_dir.h"

namespace qel::codegen {
namespace {

using nlohmann::json;
using test::CapturedLog;
using test::TempDir;

// Describes a main module that has libraries. It is constant, so a change made for one case cannot
// reach another.
const json kModule{{"project", "game"},
                   {"is_dll", false},
                   {"has_dll_modules", true},
                   {"image_base", "0x82000000"},
                   {"image_size", "0x1000"},
                   {"code_base", "0x82000400"},
                   {"code_size", "0x800"},
                   {"thunk_reserve_size", "0x10000"},
                   {"qelcrt_heap", 1},
                   {"config_flags",
                    {{"skip_lr", false},
                     {"ctr_as_local", false},
                     {"xer_as_local", false},
                     {"reserved_as_local", false},
                     {"skip_msr", false},
                     {"cr_as_local", false},
                     {"non_argument_as_local", false},
                     {"non_volatile_as_local", false}}},
                   {"functions", json::array()},
                   {"recomp_files", {"game_recomp.0.cpp"}}};

// What an operation throws; the test fails when it throws nothing.
template <typename Operation>
TemplateError Error(Operation operation) {
  // Catches nothing but TemplateError. Any other exception passes through to Catch2, which fails
  // the test.
  try {
    operation();
  } catch (const TemplateError& error) {
    return error;
  }
  FAIL("no TemplateError");
  // Not reached, because FAIL leaves by an exception of its own. It spares the function a path
  // that ends without a value.
  throw;
}

TEST_CASE("failed renderings name the template and leave the registry usable") {
  TemplateRegistry registry;
  // The ID lacks the ending of codegen/pch_h, which exists, so a partial match is not enough.
  const TemplateError unknown = Error([&] { registry.render("codegen/pch", json::object()); });
  CHECK(std::string(unknown.what()) ==
        "[embedded] template 'codegen/pch': no template registered with this ID");

  // An empty object is valid data but lacks what the template reads. The next check passes text
  // that is not even JSON, and both errors name the template.
  const TemplateError no_data = Error([&] { registry.render("codegen/funcs_h", json::object()); });
  CHECK(no_data.template_id == "codegen/funcs_h");
  CHECK(Error([&] { registry.render("codegen/funcs_h", std::string("{")); }).template_id ==
        "codegen/funcs_h");
  // The error names the template that could not be included, not the inline one that asked for it.
  CHECK(std::string(
            Error([&] { registry.renderString("{% include \"codegen/x.inja\" %}", "{}"); }).what())
            .contains("template 'codegen/x.inja': include not found in embedded registry"));
  // The function wants a string, so the number 1 makes it fail. Text without an ID is reported as
  // <inline>, from [string].
  CHECK(std::string(Error([&] { registry.renderString("{{ cmake_var(1) }}", "{}"); }).what())
            .starts_with("[string] template '<inline>': JSON parse error: "));

  // The same registry still works after the five failures above.
  CHECK(registry.renderString("{{ cmake_var(\"A\") }} {{ hex(4096) }}", "{}") == "${A} 0x1000");
  // This template failed twice above. With complete data it renders, and gives the same text each
  // time.
  CHECK(registry.render("codegen/funcs_h", kModule) == registry.render("codegen/funcs_h", kModule));
}

TEST_CASE("a folder replaces templates but not what others include") {
  TempDir dir;
  // The path within the folder, without .inja, is the ID of the template that a file replaces.
  dir.Write("codegen/init_h.inja", "// {{ project }}\n{% include \"codegen/_indirect_call\" %}");
  dir.Write("codegen/_indirect_call.inja", "nothing");
  // Directly in the folder, the file has the ID init_h, which no template has, so it only causes
  // the warning checked below.
  dir.Write("init_h.inja", "");
  // Has the right name but another extension. If it were loaded as well, its empty text could take
  // the place of the replacement above.
  dir.Write("codegen/init_h.txt", "");

  CapturedLog log;
  TemplateRegistry registry;
  registry.loadOverrides(dir.path());
  const std::string text = registry.render("codegen/init_h", kModule);
  CHECK(text.starts_with("// game\n"));
  // The macro comes from the embedded _indirect_call, although the folder replaces that template
  // too. Rendered by its own ID, as in the next check, it is the replacement.
  CHECK(text.contains("#define QEL_CALL_INDIRECT_FUNC(x)"));
  CHECK(registry.render("codegen/_indirect_call", kModule) == "nothing");
  CHECK(std::ranges::count(log.Messages(),
                           "Override file does not match a known template ID: init_h (from " +
                               (dir.path() / "init_h.inja").string() + ")") == 1);

  // A missing folder is only logged; an exception here would fail the test.
  registry.loadOverrides(dir.path() / "missing");
  CHECK(log.Messages().back() ==
        "Override directory does not exist: " + (dir.path() / "missing").string());
}

TEST_CASE("a broken override is reported with its path") {
  TempDir dir;
  const std::filesystem::path file = dir.path() / "codegen/init_h.inja";
  // Catch2 runs the case once for each section, with a new folder, so there is one broken file at
  // a time.
  SECTION("syntax") { dir.Write("codegen/init_h.inja", "{% if %}"); }
  SECTION("include") { dir.Write("codegen/init_h.inja", "{% include \"codegen/x\" %}"); }
  SECTION("unreadable") {
    // The link below needs its parent folder to exist.
    std::filesystem::create_directory(dir.path() / "codegen");
    std::filesystem::create_symlink("/proc/self/mem", file);  // Can be opened, but not read.
  }
  // Nothing is rendered here, so all three faults have to be found while loading.
  const TemplateError error = Error([&] { TemplateRegistry().loadOverrides(dir.path()); });
  CHECK(error.template_id == "codegen/init_h");
  // For a replacement the source is the path of its file, where built-in templates have
  // "embedded".
  CHECK(error.source == file.string());
}

TEST_CASE("the support header begins with the configuration") {
  json module = kModule;
  // With every flag off, only empty lines stand between the guard and the first definition.
  CHECK(TemplateRegistry()
            .render("codegen/pch_h", module)
            .contains("#define QEL_CONFIG_H_INCLUDED\n\n\n#define QEL_IMAGE_BASE 0x82000000ull\n"));
  module["config_flags"]["skip_lr"] = true;
  module["config_flags"]["cr_as_local"] = true;
  // The flags that are still off leave neither a definition nor an empty line between the two, and
  // the other definitions follow after one empty line.
  CHECK(TemplateRegistry()
            .render("codegen/pch_h", module)
            .contains("\n\n#define QEL_CONFIG_SKIP_LR\n#define QEL_CONFIG_CR_AS_LOCAL\n\n#define"));
}

// Functions below the code, such as replaced ones, have no slot in the dispatch table; imports
// always have one.
TEST_CASE("only functions with a place in the dispatch table are registered") {
  json module = kModule;
  // The first two functions differ only in is_import, which decides whether one below the code is
  // registered. The third is an ordinary function.
  module["functions"] = {
      {{"name", "below"}, {"address", "0x1"}, {"below_code_base", true}, {"is_import", false}},
      {{"name", "import"}, {"address", "0x2"}, {"below_code_base", true}, {"is_import", true}},
      {{"name", "xstart"}, {"address", "0x3"}, {"below_code_base", false}, {"is_import", false}}};
  TemplateRegistry registry;
  // All three are declared, also the one that is not registered.
  CHECK(registry.render("codegen/funcs_h", module)
            .ends_with("DECLARE_QEL_FUNC(below);\nDECLARE_QEL_FUNC(import);\n"
                       "DECLARE_QEL_FUNC(xstart);\n\n"));
  // The row with the null pointer marks the end of the table, so it must stay last.
  CHECK(registry.render("codegen/init_cpp", module)
            .ends_with("PPCFuncMapping PPCFuncMappings[] = {\n"
                       "\t{ 0x2, import },\n\t{ 0x3, xstart },\n\t{ 0, nullptr }\n};\n"));
  CHECK(registry.render("codegen/register_cpp", module)
            .ends_with("void game_RegisterFunctions(qel::runtime::IModuleRegistrar* registrar) {\n"
                       "  registrar->SetFunction(0x2, import);\n"
                       "  registrar->SetFunction(0x3, xstart);\n}\n"));
}

TEST_CASE("the list of sources names the registry of libraries only where there is one") {
  json module = kModule;
  TemplateRegistry registry;
  // Renders the module as it is at the time of the call, so a later change to it counts. The text
  // before "set(" is cut off; if that is missing, substr throws and the test fails.
  const auto list = [&] {
    const std::string text = registry.render("codegen/sources_cmake", module);
    return text.substr(text.find("set("));
  };
  // The registry is listed because the module is no library itself and has_dll_modules is true.
  CHECK(list() ==
        "set(GENERATED_SOURCES\n"
        "    ${CMAKE_CURRENT_LIST_DIR}/game_init.cpp\n"
        "    ${CMAKE_CURRENT_LIST_DIR}/game_register.cpp\n"
        "    ${CMAKE_CURRENT_LIST_DIR}/module_registry.cpp\n"
        "    ${CMAKE_CURRENT_LIST_DIR}/game_recomp.0.cpp\n"
        ")\n");
  // has_dll_modules stays true, so this flag alone removes the registry.
  module["is_dll"] = true;
  CHECK(!list().contains("module_registry"));
}

TEST_CASE("a manifest has one empty line between its tables") {
  json project{{"names", {{"original", "Game"}}},  {"sdk_version", "1.2.3"},
               {"sdk_version_full", "1.2.3.0"},    {"generated_on", "today"},
               {"include_stamp", false},           {"game_root", ""},
               {"xex_path", "assets/default.xex"}, {"out_directory_path", "generated/default"},
               {"modules", json::array()}};
  TemplateRegistry registry;
  // Both expected texts share this table. Its first line break is the empty line that separates it
  // from the table before.
  const std::string entrypoint =
      "\n[entrypoint]\n"
      "file_path = \"assets/default.xex\"\n"
      "out_directory_path = \"generated/default\"\n"
      "includes = []\n";
  // Without the stamp sdk_version is left out although it has a value, and so is the empty
  // game_root. An empty list of modules adds no table.
  CHECK(registry.render("init/manifest_toml", project) ==
        "# Generated by Qelvane v1.2.3.0 on today.\n\n[project]\nname = \"Game\"\n" + entrypoint);

  project["include_stamp"] = true;
  project["game_root"] = "assets";
  // The outer braces make a list, here of one module, and the inner ones an object.
  project["modules"] = {
      {{"guest_path", "a"}, {"file_path", "b"}, {"out_directory_path", "generated/c"}}};
  // The heading has the full version and the project table the short one.
  CHECK(registry.render("init/manifest_toml", project) ==
        "# Generated by Qelvane v1.2.3.0 on today.\n\n[project]\nname = \"Game\"\n"
        "sdk_version = \"1.2.3\"\ngame_root = \"assets\"\n" +
            entrypoint +
            "\n[[modules]]\nguest_path = \"a\"\nfile_path = \"b\"\n"
            "out_directory_path = \"generated/c\"\nincludes = []\n");
}

}  // namespace
}  // namespace qel::codegen
