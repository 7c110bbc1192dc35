// Runs hello.xex, whose exit value becomes the program's:
//
//   hello --game_data_root=FOLDER_OF_THE_IMAGE

#include <qel/cvar.h>
#include <qel/qel_app.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/xthread.h>

#include "hello_pch.h"

QEL_DEFINE_FLAG(uint32_t, spinning_threads, 0, "Hello", "How many guest threads never end");
QEL_DEFINE_FLAG(bool, endless, false, "Hello", "Whether the main thread is one of them");

namespace {

// Both addresses have to match the entries for guest_entry and spin_entry in PPCFuncMappings.
constexpr u32 kGuestEntry = 0x82010020;
constexpr u32 kSpinEntry = 0x82010000;

class HelloApp : public qel::QelApp {
 public:
  using qel::QelApp::QelApp;

  static std::unique_ptr<qel::ui::WindowedApp> Create(qel::ui::WindowedAppContext& context) {
    return std::make_unique<HelloApp>(context, "hello", PPCImageConfig);
  }

 private:
  void OnLoadXexImage(std::string& xex_image) override { xex_image = "game:\\hello.xex"; }

  void OnPostSetup() override {
    using qel::system::XThread;
    // Each thread enters at spin_entry, whose loop has no exit. With the default of 0 none is
    // created.
    for (u32 i = 0; i < FLAGS_spinning_threads_storage_(); ++i) {
      qel::system::make_object<XThread>(runtime()->kernel_state(), 0, 0, kSpinEntry, 0, 0, true)
          ->Create();
    }
    if (FLAGS_endless_storage_()) {
      qel::runtime::FunctionDispatcher* dispatcher = runtime()->function_dispatcher();
      // Puts the spinning function at the address of the program's entry, so a main thread that
      // starts there loops forever, and guest_main and its exit value of 42 are not reached. The
      // mapping has to change before that thread looks up its entry.
      dispatcher->SetFunction(kGuestEntry, dispatcher->GetFunction(kSpinEntry));
    }
  }
};

}  // namespace

QEL_DEFINE_APP(hello, HelloApp::Create)
