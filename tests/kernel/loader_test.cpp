/*
 * Calls the kernel's module and title-launch exports by name, as guest code would, and checks the
 * statuses they return and the big-endian words they leave in guest memory. The images are built
 * in memory, written to the game directory and then loaded by guest path. Output words are shared
 * within a case, so a value that is needed later has to be copied or compared before the next call
 * overwrites it. The last case starts no guest thread: it checks that the names in the export
 * tables can be found as host functions.
 */
#include <qel/system/guest_records.h>
#include <qel/system/kernel_module.h>
#include <qel/system/user_module.h>

#include "captured_log.h"
#include "kernel/export_fixture.h"
#include "kernel/xam/module.h"
#include "system/image_fixture.h"

namespace {

using namespace qel;
using namespace qel::runtime;

// Puts a library on disk before each case. Its one extra section, DATA, holds the bytes 1, 2 and
// 3, which the section lookup later checks as size 3 and first byte 1.
struct Fixture : test::ExportFixture {
  Fixture() {
    const mkxex::Bytes file =
        WriteXex(mkxex::MakeProgram(test::ReadLibrary(), {{"DATA", {1, 2, 3}}}),
                 {.module_flags = kXexDll,
                  .records = {{xex2_header_keys::kSystemFlags, mkxex::ToBytes(be_u32(4))}}});
    game.Write("library.xex", {reinterpret_cast<const char*>(file.data()), file.size()});
  }

  // Holds the handle under test, while `out` takes the results of queries and is overwritten again
  // and again.
  const MappedPtr<be_u32> module = New<be_u32>();
  const MappedPtr<be_u32> out = New<be_u32>();
};

TEST_CASE_METHOD(Fixture, "a library is found, asked and unloaded as often as it was loaded") {
  const auto name = NewText("game:\\library.xex");
  OnThread([&] {
    CHECK(Call("XexLoadImage", NewText("game:\\none.xex"), 0, 0, module) == status::kDllNotFound);
    CHECK(Call("XexUnloadImage", *module) == status::kInvalidHandle);
    CHECK(Call("XexGetModuleHandle", name, out) == status::kDllNotFound);
    REQUIRE(Call("XexLoadImage", name, 0, 0, module) == 0);
    // Loads into `out` so that the two handles can be compared. This also brings the load count to
    // two, on which the two unloads at the end depend.
    REQUIRE(Call("XexLoadImage", name, 0, 0, out) == 0);
    CHECK(*out == *module);

    CHECK(Call("XexGetProcedureAddress", *module, 5, out) == 0);
    // Copied because the lookup by name writes to `out` too. Ordinal 5 and the name "count" must
    // lead to the same address.
    const u32 address = *out;
    CHECK(address >= 0x84010000);
    CHECK(Call("XexGetProcedureAddress", *module, NewText("count"), out) == 0);
    CHECK(*out == address);
    CHECK(Call("XexGetProcedureAddress", *module, 77, out) == status::kEntryPointNotFound);
    // A failed lookup clears the output, which still held the address from the lookup before.
    CHECK(*out == 0);
    const auto size = New<be_u32>();
    CHECK(Call("XexGetModuleSection", *module, NewText("DATA"), out, size) == 0);
    CHECK((*size == 3 && *memory.TranslateVirtual(*out) == 1));
    // The handle is itself the guest address of the module's loader entry, so the image header can
    // be reached from it.
    const auto* const record =
        memory.TranslateVirtual<const system::X_LDR_DATA_TABLE_ENTRY*>(*module);
    CHECK(Call("RtlImageXexHeaderField", record->xex_header, 0x00010100) == 0x84010000);

    // The count falls from two to one here, so the library is still found. The second unload takes
    // it to zero and the name is gone.
    CHECK(Call("XexUnloadImage", *module) == 0);
    CHECK(Call("XexGetModuleHandle", name, out) == 0);
    CHECK(Call("XexUnloadImage", *module) == 0);
    CHECK(Call("XexGetModuleHandle", name, out) == status::kDllNotFound);
  });
}

TEST_CASE_METHOD(Fixture, "the kernel's functions are found by their numbers") {
  constexpr u32 kNtClose = 0xCF;
  OnThread([&] {
    REQUIRE(Call("XexGetModuleHandle", NewText("xboxkrnl.exe"), module) == 0);
    // The caller's return address: of no module, as with `skip_lr`, and of the executable.
    for (u32 lr : {0xBCBCBCBC, kCode}) {
      runtime::current_ppc_context()->lr = lr;
      CHECK(Call("XexGetProcedureAddress", *module, kNtClose, out) == 0);
      // Compares host functions and not guest addresses: the address given out must lead the
      // dispatcher to the export's own implementation.
      CHECK(dispatcher.GetFunction(*out) == ppc::FindPPCFuncByName("__imp__NtClose"));
    }
    // Unloading the kernel reports success but has no effect, since the module is found again
    // right after.
    CHECK(Call("XexUnloadImage", *module) == 0);
    CHECK(Call("XexGetModuleHandle", NewText("xboxkrnl.exe"), module) == 0);
  });
}

TEST_CASE_METHOD(Fixture, "a title leaves data and a path for the next one") {
  // A reference, so that the checks below see what the exports store during the launch calls.
  const auto& next =
      static_cast<kernel::xam::XamModule&>(*kernel->GetKernelModule("xam.xex")).loader_data();
  const mkxex::Bytes title = WriteXex(mkxex::MakeProgram(test::ReadLibrary(), {}), {});
  game.Write("title.xex", {reinterpret_cast<const char*>(title.data()), title.size()});
  REQUIRE(runtime.LoadXexImage("game:\\title.xex") == 0);
  OnThread([&] {
    constexpr u32 kNotFound = 1168;
    // The fourth dot is a guard: copying 3 of the 6 stored bytes must give "abc." and leave it
    // alone.
    const auto buffer = NewText("....");
    CHECK(Call("XamLoaderGetLaunchDataSize", out) == kNotFound);
    CHECK(Call("XamLoaderSetLaunchData", NewText("abcdef"), 6) == 0);
    CHECK(Call("XamLoaderGetLaunchDataSize", out) == 0);
    CHECK(*out == 6);
    CHECK(Call("XamLoaderGetLaunchData", buffer, 3) == 0);
    CHECK(buffer.value() == "abc.");
    // Setting data of size 0 removes what was stored, so the next read reports that nothing is
    // found.
    CHECK(Call("XamLoaderSetLaunchData", buffer, 0) == 0);
    CHECK(Call("XamLoaderGetLaunchData", buffer, 3) == kNotFound);

    // The log names the file that the player has to start.
    const struct {
      const char* asked;
      const char* path;
      std::string shown;
    } cases[] = {
        {"", "game:\\default.xex", "game:\\default.xex"},
        {"Title.xex", "\\Device\\Harddisk0\\Partition1\\Title.xex", game.path() / "title.xex"},
        {"update:\\a.xex", "update:\\a.xex", "update:\\a.xex"}};
    for (const auto& [asked, path, shown] : cases) {
      const test::CapturedLog log;
      Call("XamLoaderLaunchTitle", NewText(asked), 5);
      CHECK(next.launch_path == path);
      CHECK(log.Messages().back().contains(" start " + shown + ". "));
    }
    // A null path differs from an empty one: the path of the previous launch stays and just the
    // flags change, from 5 to 6.
    Call("XamLoaderLaunchTitle", 0, 6);
    CHECK(next.launch_path == "update:\\a.xex");
    CHECK(next.launch_flags == 6);
  });
}

TEST_CASE("every function of the console's modules has an entry point") {
  // Each table row expands through its kind: a function gives one string such as "__imp__NtClose"
  // with its comma, and a variable gives nothing, because it has no code to look up.
  const char* const names[] = {
#define QEL_EXPORT_ROW(ordinal, kind, name, state) NAME_##kind(name)
#define NAME_Function(name) "__imp__" #name,
#define NAME_Variable(name)
#include "kernel/xam/exports.inc"
#include "kernel/xbdm/exports.inc"
#include "kernel/xboxkrnl/exports.inc"
#undef QEL_EXPORT_ROW
  };
  for (const char* const name : names) {
    CAPTURE(name);
    CHECK(ppc::FindPPCFuncByName(name));
  }
}

}  // namespace
