// The host side of the port: it turns the launcher's options into the runtime's.

#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/qel_app.h>

#include "generated/default/orrun_init.h"

QEL_DEFINE_FLAG(uint32_t, orrun_target_fps, 60, "Orrun", "Frames a second (0 = unlimited)");
QEL_DEFINE_FLAG(bool, orrun_native_primary, true, "Orrun",
                "Prefer the port's own renderer (this game has none)");

namespace {

// What the user has set, in the configuration file, the environment or an option, wins.
void SetUnlessChosen(std::string_view name, std::string_view value) {
  if (qel::cvar::GetFlagSource(name) == qel::cvar::Source::Default) {
    qel::cvar::SetFlagByName(name, value);
  }
}

class OrrunApp : public qel::QelApp {
 public:
  using qel::QelApp::QelApp;

  static std::unique_ptr<qel::ui::WindowedApp> Create(qel::ui::WindowedAppContext& context) {
    return std::make_unique<OrrunApp>(context, "orrun", PPCImageConfig);
  }

 protected:
  void OnPostInitLogging() override {
    // Saved settings don't count: with a plug-in that draws nothing, the overlay that could change
    // them back would not show either.
    const qel::cvar::Source source = qel::cvar::GetFlagSource("gpu_plugin");
    if (source != qel::cvar::Source::Environment && source != qel::cvar::Source::CommandLine) {
      qel::cvar::SetFlagByName("gpu_plugin", "xenos");
    }
    SetUnlessChosen("mnk_mode", "true");
  }

  // Not earlier: vsync is the GPU plug-in's variable. All are set on every start, because the
  // settings overlay may have saved the values of an earlier one.
  void OnPreSetup(qel::RuntimeConfig&) override {
    // The launcher passes no option for the default resolution.
    if (qel::cvar::GetFlagSource("resolution") == qel::cvar::Source::Config) {
      qel::cvar::SetFlagByName("resolution", "");
    }
    const uint32_t fps = FLAGS_orrun_target_fps_storage_();
    qel::cvar::SetFlagByName("vsync", fps != 0 ? "true" : "false");
    if (fps != 0) qel::cvar::SetFlagByName("video_mode_refresh_rate", std::to_string(fps));
    QEL_LOG_INFO(qel::log::core, "Orrun: refresh rate {}, vsync {}, native renderer {}",
                 qel::cvar::GetFlagByName("video_mode_refresh_rate"),
                 qel::cvar::GetFlagByName("vsync"), FLAGS_orrun_native_primary_storage_());
  }
};

}  // namespace

QEL_DEFINE_APP(orrun, OrrunApp::Create)
