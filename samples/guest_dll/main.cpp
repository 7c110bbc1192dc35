// Loads a library of the guest, calls it, unloads it, and does that once more. The game's main
// function is written by hand, and takes the place of that of hello.xex:
//
//   guest_dll --game_data_root=FOLDER_OF_THE_IMAGES

#include <qel/qel_app.h>
#include <qel/system/kernel_state.h>
#include <qel/system/user_module.h>
#include <qel/thread/host_code.h>

#include <cstdio>

#include "hello/hello_pch.h"

namespace {

constexpr u32 kGuestEntry = 0x82010020;

// The library has a function of the same name, which must stay another one.
DEFINE_QEL_FUNC(guest_main) {
  const qel::thread::HostCodeScope host_code;
  for (u32 value : {5, 6}) {
    auto library = qel::system::kernel_state()->LoadUserModule("numbers.xex");
    if (!library) {
      ctx.r3.u64 = 1;
      return;
    }
    const u32 triple = library->GetProcAddressByOrdinal(1, kGuestEntry);
    ctx.r3.u64 = value;
    QEL_CALL_INDIRECT_FUNC(triple);
    std::printf("3 * %u + 1 = %u\n", value, ctx.r3.u32);
    qel::system::kernel_state()->UnloadUserModule(library);
  }
  ctx.r3.u64 = 0;
}

constexpr PPCFuncMapping kFunctions[] = {{kGuestEntry, guest_main}, {0, nullptr}};

constexpr qel::PPCImageInfo kImage = {
    .code_base = QEL_CODE_BASE,
    .code_size = QEL_CODE_SIZE,
    .image_base = QEL_IMAGE_BASE,
    .image_size = QEL_IMAGE_SIZE,
    .func_mappings = kFunctions,
    .register_modules =
        [](qel::system::KernelState* kernel) {
          kernel->RegisterRecompiledModule("numbers.dll", "game:\\numbers.xex",
                                           "guest_dll_numbers");
        },
};

class LibraryApp : public qel::QelApp {
 public:
  using qel::QelApp::QelApp;

  static std::unique_ptr<qel::ui::WindowedApp> Create(qel::ui::WindowedAppContext& context) {
    return std::make_unique<LibraryApp>(context, "guest_dll", kImage);
  }

 private:
  void OnLoadXexImage(std::string& xex_image) override { xex_image = "game:\\hello.xex"; }
};

}  // namespace

QEL_DEFINE_APP(guest_dll, LibraryApp::Create)
