/*
 * Builds an app around a guest that is a plain C++ function: it unlocks an achievement, opens a
 * save and then stays busy. It reports by its log, whose lines the window tests wait for word by
 * word, so a changed text breaks them. All three dialog hooks give out the same class under
 * different names, which tells in the log which hook a dialog came from.
 */
#include <qel/filesystem/vfs.h>
#include <qel/logging.h>
#include <qel/qel_app.h>
#include <qel/system/achievement_manager.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xam/content_manager.h>
#include <qel/system/xthread.h>
#include <qel/thread/host_code.h>

#include <atomic>
#include <utility>

// A game that never ends by itself, is always in the middle of a save, and overrides the three
// hooks for dialogs.

namespace {

using namespace qel;

// Those of the image that the tests write.
constexpr u32 kImageBase = 0x84000000;
constexpr u32 kEntry = kImageBase + 0x10000;

// Needs a moment for the rest once the game is being ended.
void WriteSave() {
  const thread::HostCodeScope host_code;
  const auto pause = [] { system::XThread::GetCurrentThread()->Delay(0, 0, -50'000); };
  system::KernelState& kernel = *system::kernel_state();
  system::xam::ContentManager& content = *kernel.content_manager();
  system::xam::XCONTENT_AGGREGATE_DATA data = {};
  data.set_file_name("slot");
  content.CreateContent("save", 0, data);
  // Logged after CreateContent, so whoever waits for this line knows that the save is open.
  QEL_LOG_INFO(log::core, "The guest saves");
  while (!content.is_game_ending()) pause();
  // Leaves the package open for a while after the end has begun, so the file below exists only if
  // the shutdown waits.
  pause();
  kernel.file_system()->CreatePath("save:\\data", 0);
  content.CloseContent("save");
}

void GuestMain(PPCContext&, u8*) {
  // Registered first, because the label that the dialog logs belongs to the registration and the
  // unlocking names only the id.
  system::RegisterAchievement({.id = 1, .label = "Started"});
  system::UnlockAchievement(1, true);
  QEL_LOG_INFO(log::core, "The guest runs, unlocked={}", system::IsAchievementUnlocked(1));
  WriteSave();
  while (true) std::atomic_signal_fence(std::memory_order_seq_cst);
}

constexpr PPCFuncMapping kFunctions[] = {{kEntry, GuestMain}, {}};
const PPCImageInfo kImage = {.code_base = kEntry,
                             .code_size = 0x1000,
                             .image_base = kImageBase,
                             .image_size = 0x30000,
                             .func_mappings = kFunctions};

// Logs its first frame and the achievements that it receives.
class ReportingDialog final : public ui::AchievementNotificationDialog {
 public:
  // Keeps the pointer and not a copy, which is enough for the string literals passed below.
  ReportingDialog(ui::ImGuiDrawer* drawer, const char* name)
      : AchievementNotificationDialog(drawer), name_(name) {}

  // Does not call the base class, so the event is logged instead of shown.
  void Push(const system::AchievementEvent& event) override {
    QEL_LOG_INFO(log::core, "The game's {} announces {}", name_, event.info.label);
  }

 private:
  void OnDraw(ImGuiIO&) override {
    // Drawing happens again and again, but exchange returns false just the first time, so there is
    // one line for each dialog.
    if (!std::exchange(drawn_, true)) QEL_LOG_INFO(log::core, "The game's {} is drawn", name_);
  }

  const char* const name_;
  bool drawn_ = false;
};

class EndlessGame final : public QelApp {
 public:
  using QelApp::QelApp;

  // The tests use this name, too: they wait for a window called "endless" and write settings to
  // endless.toml.
  static std::unique_ptr<ui::WindowedApp> Create(ui::WindowedAppContext& context) {
    return std::make_unique<EndlessGame>(context, "endless", kImage);
  }

 private:
  std::unique_ptr<ui::AchievementNotificationDialog> CreateAchievementNotificationDialog()
      override {
    return std::make_unique<ReportingDialog>(imgui_drawer(), "toast");
  }
  std::unique_ptr<ui::ImGuiDialog> CreateAchievementsOverlay() override {
    return std::make_unique<ReportingDialog>(imgui_drawer(), "list");
  }
  void OnCreateDialogs(ui::ImGuiDrawer* drawer) override {
    // This hook returns nothing, so the app has to own the dialog itself.
    dialog_ = std::make_unique<ReportingDialog>(drawer, "dialog");
  }
  void OnPostSetup() override {
    // Tells the tests whether there is a window and a drawer, as they cannot look into the
    // process.
    QEL_LOG_INFO(log::core, "window={} drawer={}", window() != nullptr,
                 runtime()->imgui_drawer() != nullptr);
  }

  std::unique_ptr<ui::ImGuiDialog> dialog_;
};

}  // namespace

QEL_DEFINE_APP(endless, EndlessGame::Create)
