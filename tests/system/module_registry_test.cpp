/*
 * Exercises loading and unloading guest libraries whose code comes from a host library. The
 * fixtures write a library image into the game folder, register the host library that belongs to
 * it, read that library's record of entry point calls, and mount or close packages. Tests load by
 * guest path, then compare the module lookup, the function dispatcher and the call record before
 * and after unloading. The entry point is called only on a guest thread, hence the bodies passed
 * to OnThread.
 */
#include <qel/filesystem/devices/host_path_device.h>
#include <qel/filesystem/vfs.h>
#include <qel/platform/dynamic_library.h>
#include <qel/system/kernel_module.h>
#include <qel/system/user_module.h>

#include <atomic>
#include <thread>

#include "captured_log.h"
#include "kernel/export_fixture.h"
#include "system/host_library.h"
#include "system/image_fixture.h"

namespace {

using namespace qel;
using namespace qel::system;

constexpr const char* kPath = "game:\\library.xex";
constexpr u32 kEntry = 0x84010000;

struct Fixture : test::ExportFixture {
  // Writes a guest library, and names the host library that is to have its code.
  void AddLibrary(const std::string& name, std::size_t data_size, const char* host_library) {
    // data_size changes the extent of the image, which has to agree with the layout built into the
    // host library: 3 fits QEL_TEST_HOST_LIBRARY, 0x20000 does not.
    const auto program =
        mkxex::MakeProgram(test::ReadLibrary(), {{"DATA", mkxex::Bytes(data_size)}});
    const mkxex::Bytes file = WriteXex(program, {.module_flags = runtime::kXexDll});
    game.Write(name, {reinterpret_cast<const char*>(file.data()), file.size()});
    kernel->RegisterRecompiledModule("library.dll", name.c_str(), host_library);
  }
};

struct LoadedFixture : Fixture {
  LoadedFixture() {
    AddLibrary("library.xex", 3, QEL_TEST_HOST_LIBRARY);
    // Holding the host library open here gives the test the same copy that the kernel loads, and
    // keeps the call record alive while modules come and go.
    REQUIRE(host_library.Load(QEL_TEST_HOST_LIBRARY));
    entry_point = host_library.GetSymbol<test::EntryPoint*>("library_entry_point");
    *entry_point = {.answer = 1};
  }

  platform::DynamicLibrary host_library;
  test::EntryPoint* entry_point;
};

TEST_CASE_METHOD(LoadedFixture,
                 "a library hears of its loading and unloading, and can be refound") {
  constexpr u16 kNtClose = 0xCF;
  const auto exports = kernel->GetKernelModule("xboxkrnl.exe");
  // The thunk depends on the address given with the ordinal. The one for kCode outlives the
  // library, while the one for the library's code goes when it is unloaded, though both lead to
  // the same function.
  const u32 executable_thunk = exports->GetProcAddressByOrdinal(kNtClose, kCode);
  OnThread([&] {
    for (int i = 0; i < 2; ++i) {
      const auto module = kernel->LoadUserModule(kPath);
      REQUIRE(module);
      // Loading again returns the module at hand without another attach. Such loads are not
      // counted, so the one unload below undoes both.
      CHECK(kernel->LoadUserModule(kPath) == module);
      CHECK(kernel->GetModule("LIBRARY.XEX") == module);
      CHECK(dispatcher.GetFunction(kEntry));
      const u32 thunk = exports->GetProcAddressByOrdinal(kNtClose, kEntry);
      CHECK(thunk != executable_thunk);
      CHECK(thunk == exports->GetProcAddressByOrdinal(kNtClose, kEntry));
      CHECK(dispatcher.GetFunction(thunk) == dispatcher.GetFunction(executable_thunk));

      kernel->UnloadUserModule(module);
      CHECK_FALSE(kernel->GetModule("library.xex"));
      CHECK_FALSE(dispatcher.GetFunction(kEntry));
      CHECK_FALSE(dispatcher.GetFunction(thunk));
    }
  });
  CHECK(entry_point->calls == "attach detach attach detach ");
  CHECK(exports->GetProcAddressByOrdinal(kNtClose, kCode) == executable_thunk);
}

struct PackageFixture : LoadedFixture {
  // Runs before the base fixtures are destroyed. If the test has closed its package already, this
  // closes it a second time, and the results of both calls are ignored.
  ~PackageFixture() { ClosePackage(); }

  // As "maps:". Every mount has a path of its own.
  void OpenPackage(const std::filesystem::path& folder) {
    // The new number gives a reopened package another device path, so a module cannot be
    // recognised by that path alone.
    device = fmt::format("\\Device\\Content\\{}\\", ++mount_count);
    auto package = std::make_unique<filesystem::HostPathDevice>(device, folder, true, false);
    REQUIRE(package->Initialize());
    REQUIRE(kernel->file_system()->RegisterDevice(std::move(package)));
    kernel->file_system()->RegisterSymbolicLink("maps:", device);
  }
  void ClosePackage() {
    kernel->file_system()->UnregisterSymbolicLink("maps:");
    kernel->file_system()->UnregisterDevice(device);
  }

  int mount_count = 0;
  std::string device;
};

TEST_CASE_METHOD(PackageFixture,
                 "a library is unloaded after the package that it came from was closed") {
  for (int i = 0; i < 2; ++i) {
    OpenPackage(game.path());
    const auto module = kernel->LoadUserModule("maps:\\library.xex");
    REQUIRE(module);
    // The unload must manage without the library's file, because the device and the link that led
    // to it are gone by then.
    ClosePackage();
    kernel->UnloadUserModule(module);
    CHECK_FALSE(dispatcher.GetFunction(kEntry));
  }
}

TEST_CASE_METHOD(PackageFixture, "a loaded library is found again in its reopened package only") {
  const test::TempDir other;
  // Of the same size and time, so that only the package tells them apart.
  std::string changed = test::ReadAll(game.path() / "library.xex");
  changed.back() ^= 1;
  std::filesystem::last_write_time(other.Write("library.xex", changed),
                                   std::filesystem::last_write_time(game.path() / "library.xex"));
  OnThread([&] {
    OpenPackage(game.path());
    const auto module = kernel->LoadUserModule("maps:\\library.xex");
    REQUIRE(module);
    ClosePackage();
    // The same folder under its second device path, which must still lead to the module loaded
    // through the first.
    OpenPackage(game.path());
    CHECK(kernel->LoadUserModule("maps:\\library.xex") == module);
    CHECK(kernel->GetModule("maps:\\LIBRARY.xex") == module);
    ClosePackage();
    OpenPackage(other.path());
    // The same guest path now means another file. The old module must not be returned, the lookup
    // below finds none, and the single attach in the record shows that the entry point was not
    // called again.
    CHECK(kernel->LoadUserModule("maps:\\library.xex") != module);
    CHECK_FALSE(kernel->GetModule("maps:\\library.xex"));
  });
  CHECK(entry_point->calls == "attach ");
}

TEST_CASE_METHOD(LoadedFixture, "a library that refuses is not loaded") {
  // An answer of 0 makes the load fail. The final record has two attaches and no detach, so a
  // library that refused is not told of its removal.
  entry_point->answer = 0;
  OnThread([&] {
    CHECK_FALSE(kernel->LoadUserModule(kPath));
    CHECK_FALSE(kernel->GetModule("library.xex"));
    entry_point->answer = 1;
    CHECK(kernel->LoadUserModule(kPath));
  });
  CHECK(entry_point->calls == "attach attach ");
}

TEST_CASE_METHOD(LoadedFixture, "threads that load a library at once get one, or none") {
  constexpr int kCount = 4;
  std::atomic<int> started = 0;
  std::atomic<int> loaded = 0;
  std::vector<object_ref<XHostThread>> threads;
  for (int i = 0; i < kCount; ++i) {
    threads.push_back(make_object<XHostThread>(kernel, 0, 0, [&] {
      // Each thread counts itself in and spins until the four have started, so that their loads
      // can overlap. A thread may come away with nothing, but the entry point must be called just
      // once.
      for (++started; started < kCount;) std::this_thread::yield();
      if (kernel->LoadUserModule(kPath)) ++loaded;
      return 0;
    }));
    REQUIRE(threads.back()->Create() == 0);
  }
  for (const auto& thread : threads) thread->Wait(0, 0, 0, nullptr);
  CHECK(loaded >= 1);
  CHECK(entry_point->calls == "attach ");
}

TEST_CASE_METHOD(Fixture, "a library calls a function that it imports without a thunk") {
  mkxex::GuestProgram program = mkxex::MakeProgram(test::ReadLibrary(), {});
  // The first byte of an import record in the image is its kind. Without the thunk records, the
  // loader has to put a callable address into the slot that is left.
  std::erase_if(program.imports, [&](u32 address) {
    const u8 kind = program.image[address - program.base];
    return kind == u8(runtime::xex2_import::Kind::kThunk);
  });
  const mkxex::Bytes file = WriteXex(program, {.module_flags = runtime::kXexDll});
  game.Write("library.xex", {reinterpret_cast<const char*>(file.data()), file.size()});
  std::vector<u32> thunks;
  for (int i = 0; i < 2; ++i) {
    const auto module = kernel->LoadUserModule(kPath, false);
    REQUIRE(module);
    for (const u32 slot : program.imports) {
      const u32 address = *memory.TranslateVirtual<be_u32*>(slot);
      // One slot in each pass holds a callable address, hence two in total. It is the same address
      // both times, and it still resolves after the library is unloaded.
      if (dispatcher.GetFunction(address)) thunks.push_back(address);
    }
    kernel->UnloadUserModule(module, false);
  }
  REQUIRE(thunks.size() == 2);
  CHECK(thunks[0] == thunks[1]);
  CHECK(dispatcher.GetFunction(thunks[0]) == ppc::FindPPCFuncByName("__imp__OutputDebugStringA"));
}

TEST_CASE_METHOD(Fixture, "a library and its recompiled code must belong together") {
  const test::CapturedLog log;
  struct {
    const char* name;
    const char* host_library;
    std::size_t data_size;
    const char* message;
  } const cases[] = {
      {"a.xex", "/nowhere/library.so", 3, "Failed to load shared library for module 'library.dll'"},
      {"b.xex", QEL_TEST_RUNTIME, 3, "QelModule_Register not found in '" QEL_TEST_RUNTIME "'"},
      {"c.xex", QEL_TEST_HOST_LIBRARY, 0x20000,
       "Recompiled module 'library.dll' layout does not match loaded XEX (DLL "
       "image=84000000-84030000, XEX image=84000000-84050000)"},
  };
  for (const auto& [name, host_library, data_size, message] : cases) {
    AddLibrary(name, data_size, host_library);
    CHECK_FALSE(kernel->LoadUserModule(std::string("game:\\") + name));
    // Only the last entry is compared, so the reason for the failure must be logged after anything
    // else that the load reports.
    CHECK(log.Messages().back() == message);
  }
  // The failed attempts leave nothing behind. Without a guest thread, the entry point is not
  // called.
  AddLibrary("library.xex", 3, QEL_TEST_HOST_LIBRARY);
  CHECK(kernel->LoadUserModule(kPath));
  CHECK(log.Messages().back() ==
        "DllMain(DLL_PROCESS_ATTACH) skipped for 'library': not on a guest thread");
}

}  // namespace
