/*
 * Runs the saves sample and, when the install flag names a package, hands it to the content
 * manager in OnPostSetup.
 */
#include <qel/cvar.h>
#include <qel/logging.h>
#include <qel/qel_app.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xam/content_manager.h>

#include "saves_init.h"

QEL_DEFINE_FLAG(std::string, install, "", "Sample", "Content package to install before starting");

// No export installs content; that is up to the game's host code.
class SavesApp : public qel::QelApp {
 public:
  using qel::QelApp::QelApp;

  static std::unique_ptr<qel::ui::WindowedApp> Create(qel::ui::WindowedAppContext& context) {
    return std::make_unique<SavesApp>(context, "saves", PPCImageConfig);
  }

 private:
  void OnLoadXexImage(std::string& xex_image) override { xex_image = "game:\\saves.xex"; }

  // An empty flag skips the installation. A result that reports failure is only logged, and
  // nothing here ends the app because of it.
  void OnPostSetup() override {
    const std::string& package = FLAGS_install_storage_();
    if (package.empty()) return;
    const X_RESULT result = runtime()->kernel_state()->content_manager()->InstallContent(package);
    QEL_LOG_INFO(qel::log::core, "Installing {} returned {}", package, result);
  }
};

QEL_DEFINE_APP(saves, SavesApp::Create)
