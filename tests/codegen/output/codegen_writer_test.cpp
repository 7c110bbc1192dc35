/*
 * Builds small modules in memory, writes them with CodegenWriter and checks the generated text,
 * the log and the result of the write. Module fills a code section with return instructions, and
 * AddFunction lays functions into it, both in the graph and in the configuration. A case adjusts
 * the context before it calls write, since the writer is given nothing else. The files go to the
 * out folder of a temporary directory, where Has looks for text.
 */
#include "codegen/output/codegen_writer.h"

#include <fmt/format.h>

#include <catch2/catch_test_macros.hpp>
#include <string>

#include "captured_log.h"
#include "codegen/analysis/codegen_context.h"
#include "codegen/guest_image.h"
#include "temp_dir.h"

namespace qel::codegen {
namespace {

using enum FunctionAuthority;

constexpr u32 kCode = 0x82010000;
constexpr u32 kReturn = 0x4E800020;

// A module of functions that return at once, each of which is called by the one before it.
struct Module {
  // The 0x400 words fill 0x82010000 up to 0x82011000, which leaves room for 0x100 functions of
  // 0x10 bytes.
  Module() {
    context.config.project_name = "game";
    context.config.out_directory_path = "out";
    context.base_directory = dir.path();
    context.binary_view->base_address = 0x82000000;
    context.binary_view->image_size = 0x20000;
    context.binary_view->sections = {CodeSection(kCode, std::vector<u32>(0x400, kReturn))};
  }

  // Functions lie end to end: the first is at 0x82010000, the second at 0x82010010. The name is
  // dropped for any authority but config.
  u32 AddFunction(std::string name, FunctionAuthority authority = config) {
    const u32 address = kCode + count++ * 0x10;
    FunctionNode& function = *context.graph.addFunction(address, 0x10, authority);
    if (authority == config) context.config.functions[address].name = std::move(name);
    function.discover({{address, 0x10}}, {}, {});
    return address;
  }

  // Whether the file holds the text.
  bool Has(const char* file, const std::string& text) const {
    return test::ReadAll(dir.path() / "out" / file).contains(text);
  }

  // Declared before the context, so that it is made first and destroyed last.
  const test::TempDir dir;
  CodegenContext context;
  u32 count = 0;
};

TEST_CASE("names that C++ has no room for give way") {
  Module module;
  // The fallback is made from the address, so a row's place counts: the fifth row is at
  // 0x82010040, and gives way because the first has its name already.
  const struct {
    const char* name;
    const char* written;
  } functions[] = {
      {"guest_only", "guest_only"},     {"memcpy", "sub_82010010"},
      {"sin", "sub_82010020"},          {"main", "sub_82010030"},
      {"guest_only", "sub_82010040"},   {"a::b", "sub_82010050"},
      {"sub_82010060", "sub_82010060"}, {"delete", "sub_82010070"},
      {"base", "sub_82010080"},         {"htole32", "sub_82010090"},
      {"atexit", "sub_820100A0"},       {"_init", "sub_820100B0"},
      {"r31", "sub_820100C0"},          {"f", "f"},
  };
  for (const auto& [name, written] : functions) module.AddFunction(name);
  // The fifteenth function, at 0x820100E0. It is replaced rather than renamed, so its name causes
  // no message.
  module.context.config.qelcrt["memset"] = module.AddFunction("memset");
  const test::CapturedLog log;
  REQUIRE(CodegenWriter(module.context).write(false));
  for (const auto& [name, written] : functions) {
    INFO(name);
    CHECK(module.Has("game_recomp.0.cpp", std::string("DEFINE_QEL_FUNC(") + written + ")"));
    CHECK(module.Has("game_funcs.h", std::string("DECLARE_QEL_FUNC(") + written + ")"));
  }
  CHECK(module.Has("game_init.cpp", "{ 0x820100E0, qelcrt_memset }"));
  CHECK_FALSE(module.Has("game_recomp.0.cpp", "memset"));
  // One message for each name that gave way: 14 rows less the first guest_only, sub_82010060 and
  // f.
  CHECK(log.Messages().size() == 11);
}

TEST_CASE("imports that the runtime lacks get a body that names them") {
  Module module;
  module.context.graph.addImportFunction(kCode, "sub_82010000");
  module.context.graph.addImportFunction(kCode + 0x10, "__imp__OutputDebugStringA");
  // The quotes in the first name must arrive escaped in the generated string literal.
  module.context.binary_view->imports = {{kCode, "\"x\".exe@4000"}, {kCode + 0x10, "xam.xex@1"}};
  REQUIRE(CodegenWriter(module.context).write(false));
  CHECK(module.Has("game_recomp.0.cpp", "\"{} STUB\", \"\\\"x\\\".exe@4000\""));
  CHECK_FALSE(module.Has("game_recomp.0.cpp", "OutputDebugStringA"));
}

TEST_CASE("an import can have a name, which calls the runtime's function until it is replaced") {
  // The target is what the table of functions holds for the import. A name that is no identifier,
  // such as xam.xex_ord_1, is passed over for the import's own.
  const struct {
    const char* import;
    const char* name;
    const char* definition;  // Of the function with that name; empty if the runtime has it.
    const char* target;
  } cases[] = {
      {"__imp__NtClose", "NtClose", "FORWARD_QEL_FUNC(NtClose) {\n\t__imp__NtClose(", "NtClose"},
      {"__imp__NtClose", "Shut", "DEFINE_QEL_FUNC(Shut) {\n\t__imp__NtClose(", "Shut"},
      {"__imp__NtClose", "__imp__NtClose", "", "__imp__NtClose"},
      {"__imp__NtClose", "xam.xex_ord_1", "", "__imp__NtClose"},
      {"__imp__NtLacking", "NtLacking", "DEFINE_QEL_FUNC(NtLacking) {\n\tstatic", "NtLacking"},
      {"sub_82010000", "xam_1", "DEFINE_QEL_FUNC(xam_1) {\n\tstatic", "xam_1"},
  };
  for (const auto& [import, name, definition, target] : cases) {
    INFO(import << " " << name);
    Module module;
    module.context.graph.addImportFunction(kCode, import);
    module.context.config.functions[kCode].name = name;
    // Keeps 0x82010000 for the import, so that the function below gets 0x82010010.
    module.count = 1;
    // A function that wraps an import often has its name, and would call itself.
    module.AddFunction(std::string(import).substr(7));
    REQUIRE(CodegenWriter(module.context).write(false));
    CHECK(module.Has("game_init.cpp", fmt::format("{{ 0x82010000, {} }}", target)));
    // Any text contains an empty definition, so this decides nothing for the rows without one.
    CHECK(module.Has("game_recomp.0.cpp", definition));
    CHECK(module.Has("game_recomp.0.cpp", "DEFINE_QEL_FUNC(sub_82010010)"));
  }
}

TEST_CASE("a replacement or a hook that cannot do its work is reported") {
  // The two functions fill 0x82010000 up to 0x82010020.
  const auto messages = [](u32 replaced, u32 hook_address, MidAsmHook hook) {
    Module module;
    module.AddFunction("one");
    module.AddFunction("two");
    module.context.config.qelcrt["memset"] = replaced;
    hook.name = "Skip";
    module.context.config.midasm_hooks[hook_address] = std::move(hook);
    const test::CapturedLog log;
    REQUIRE(CodegenWriter(module.context).write(false));
    return log.Messages();
  };
  using Messages = std::vector<std::string>;
  constexpr u32 kOne = kCode;
  constexpr u32 kTwo = kCode + 0x10;
  // 0x8201000C is the last instruction of the function that holds the hook, so the jump stays
  // inside.
  CHECK(messages(kTwo, kOne, {.jump_address = kOne + 0xC}) == Messages{});
  CHECK(messages(kTwo + 4, kOne, {}) ==
        Messages{"[qelcrt] memset replaces nothing: no function starts at 0x82010014"});
  // The address lies in the second function, but memset replaces that one, so no recompiled code
  // is there to call the hook.
  CHECK(messages(kTwo, kTwo + 4, {}) ==
        Messages{"Hook Skip is never called: no recompiled function contains 0x82010014"});
  CHECK(messages(kTwo, kTwo + 0x10, {}) ==
        Messages{"Hook Skip is never called: no recompiled function contains 0x82010020"});
  // 0x82010010 is just past the end of the function with the hook. The last row has a good target
  // for true and a bad one for false, so both must be looked at.
  const MidAsmHook jumps[] = {{.jump_address = kTwo},
                              {.jump_address_on_true = kTwo},
                              {.jump_address_on_true = kOne, .jump_address_on_false = kTwo}};
  for (const MidAsmHook& hook : jumps) {
    CHECK(
        messages(kTwo, kOne + 4, hook) ==
        Messages{"Hook Skip ends the game when it jumps to 0x82010010: function 0x82010000 has no "
                 "code there"});
  }
}

TEST_CASE("an address for setjmp or longjmp where no function starts is reported") {
  Module module;
  module.context.config.setjmp_address = module.AddFunction("one");
  const test::CapturedLog log;
  REQUIRE(CodegenWriter(module.context).write(false));
  CHECK(log.Messages().empty());
  module.context.config.setjmp_address += 4;
  // Outside the image, whereas the setjmp address is now inside a function but not at its start.
  module.context.config.longjmp_address = 0x84000000;
  REQUIRE(CodegenWriter(module.context).write(false));
  CHECK(log.Messages() ==
        std::vector<std::string>{
            "setjmp_address replaces nothing: no function starts at 0x82010004",
            "longjmp_address replaces nothing: no function starts at 0x84000000"});
}

TEST_CASE("a module with errors is written only by force") {
  Module module;
  module.AddFunction("one");
  module.context.errors.add(AnalysisErrorKind::UnresolvedCall, 0, 0, "");
  CodegenWriter writer(module.context);
  CHECK_FALSE(writer.write(false));
  // The refusal must come before any output, even the folder.
  CHECK_FALSE(std::filesystem::exists(module.dir.path() / "out"));
  CHECK(writer.write(true));
  CHECK(module.Has("sources.cmake", "/game_recomp.0.cpp\n)"));
}

TEST_CASE("a project's own templates lie in its folder") {
  Module module;
  // The folder has a capital that the configured name lacks, so the lookup must ignore case. The
  // code size is 0x400 words of 4 bytes, 0x1000.
  module.dir.Write("Templates/codegen/init_h.inja", "// {{ project }} {{ code_size }}");
  module.context.config.template_dir = "templates";
  REQUIRE(CodegenWriter(module.context).write(false));
  CHECK(module.Has("game_init.h", "// game 0x1000"));
}

}  // namespace
}  // namespace qel::codegen
