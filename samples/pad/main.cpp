#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/qel_app.h>

#include "pad_init.h"
#include "virtual_pad.h"

QEL_DEFINE_FLAG(bool, virtual_pads, false, "Sample", "Let the program play a gamepad by itself");

// With --virtual_pads it attaches two gamepads: the first joins the keyboard as user 0, the second
// becomes user 1. That one answers its first rumble by moving a stick, and the next by leaving.
class PadApp : public qel::QelApp {
 public:
  using qel::QelApp::QelApp;

  static std::unique_ptr<qel::ui::WindowedApp> Create(qel::ui::WindowedAppContext& context) {
    return std::make_unique<PadApp>(context, "pad", PPCImageConfig);
  }

 private:
  void OnLoadXexImage(std::string& xex_image) override { xex_image = "game:\\pad.xex"; }

  void OnPostSetup() override {
    if (!FLAGS_virtual_pads_storage_() || !window()) return;
    SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
    SDL_VirtualJoystickDesc desc = qel::test::DescribeVirtualPad();
    SDL_AttachVirtualJoystick(&desc);
    desc.userdata = this;
    desc.Rumble = OnRumble;
    pad_ = SDL_AttachVirtualJoystick(&desc);
  }

  // Runs on the guest's thread.
  static bool OnRumble(void* userdata, Uint16 low, Uint16 high) {
    QEL_LOG_INFO(qel::log::core, "virtual pad: rumble {} {}", low, high);
    auto* app = static_cast<PadApp*>(userdata);
    return app->app_context().CallInUIThreadDeferred([app] { app->Answer(); });
  }

  void Answer() {
    if (std::exchange(stick_moved_, true)) {
      SDL_DetachVirtualJoystick(pad_);
      return;
    }
    // SDL takes an axis's first reading for its rest position.
    SDL_UpdateJoysticks();
    SDL_SetJoystickVirtualAxis(SDL_GetJoystickFromID(pad_), SDL_GAMEPAD_AXIS_LEFTX, -20000);
  }

  SDL_JoystickID pad_ = 0;
  bool stick_moved_ = false;
};

QEL_DEFINE_APP(pad, PadApp::Create)
