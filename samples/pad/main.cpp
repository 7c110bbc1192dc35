#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/qel_app.h>

#include "pad_init.h"
#include "virtual_pad.h"

QEL_DEFINE_FLAG(bool, virtual_pads, false, "Sample", "Let the program play a gamepad by itself");

// With --virtual_pads it attaches a gamepad, which joins the keyboard as user 0. The rumble for
// that brings a second gamepad, which becomes user 1. It answers a full rumble by moving a stick,
// and a weaker one by leaving.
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
    AttachPad();
  }

  SDL_JoystickID AttachPad() {
    SDL_VirtualJoystickDesc desc = qel::test::DescribeVirtualPad();
    desc.userdata = this;
    desc.Rumble = OnRumble;
    return SDL_AttachVirtualJoystick(&desc);
  }

  // Runs on the guest's thread. SDL also repeats a rumble every two seconds.
  static bool OnRumble(void* userdata, Uint16 low, Uint16 high) {
    QEL_LOG_INFO(qel::log::core, "virtual pad: rumble {} {}", low, high);
    auto* app = static_cast<PadApp*>(userdata);
    return app->app_context().CallInUIThreadDeferred([app, low] { app->Answer(low); });
  }

  void Answer(Uint16 rumble) {
    if (!second_pad_) {
      second_pad_ = AttachPad();
    } else if (rumble == 0xFFFF) {
      // SDL takes an axis's first reading for its rest position.
      SDL_UpdateJoysticks();
      SDL_SetJoystickVirtualAxis(SDL_GetJoystickFromID(second_pad_), SDL_GAMEPAD_AXIS_LEFTX,
                                 -20000);
    } else {
      SDL_DetachVirtualJoystick(second_pad_);
    }
  }

  SDL_JoystickID second_pad_ = 0;
};

QEL_DEFINE_APP(pad, PadApp::Create)
