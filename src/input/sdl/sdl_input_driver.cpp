/*
 * Runs SDL on the UI thread and answers queries about its pads from cached states. SDL starts when
 * a window arrives and stops when that window closes or the driver is destroyed. In between,
 * WatchEvent queues events, and each query calls DrainAndLock, which applies them and hands back
 * the lock under which the answer is read. While is_active() is false, the pads stay connected but
 * look untouched.
 */
#include "input/sdl/sdl_input_driver.h"

#include <qel/chrono/clock.h>
#include <qel/input/flags.h>
#include <qel/logging.h>
#include <qel/path.h>
#include <qel/status.h>
#include <qel/ui/window.h>

#include <filesystem>
#include <utility>

#include "input/sdl/gamepad_traits.h"

QEL_DEFINE_FLAG(std::string, hid_mappings_file, "gamecontrollerdb.txt", "Input",
                "Path to SDL gamecontroller mappings file")
    .lifecycle(qel::cvar::Lifecycle::RequiresRestart);

namespace qel::input::sdl {
namespace {

// SDL's joystick and gamepad events.
constexpr u32 kFirstWatchedEvent = 0x600;
constexpr u32 kLastWatchedEvent = 0x6FF;
constexpr u32 kEventBatch = 64;

constexpr u16 kStickRange = 0xFFFF;
constexpr u16 kButtonsWithoutGuide = 0xF3FF;
constexpr u32 kRumbleDurationMs = 0xFFFF;  // SDL's maximum; the guest stops the motors itself

void LoadMappings(const std::string& file) {
  if (file.empty()) return;
  // A file that cannot even be examined is left to SDL, which reports why.
  if (std::error_code error; !std::filesystem::exists(to_path(file), error) && !error) {
    // exists() leaves the error clear when the file is merely missing, so a path that it can't
    // examine doesn't end up here.
    QEL_LOG_WARN(log::core, "SDL GameControllerDB: file '{}' does not exist.", file);
  } else if (const int count = SDL_AddGamepadMappingsFromFile(file.c_str()); count < 0) {
    QEL_LOG_ERROR(log::core, "SDL GameControllerDB: error loading file '{}': {}.", file,
                  SDL_GetError());
  } else {
    QEL_LOG_INFO(log::core, "SDL GameControllerDB: loaded {} mappings.", count);
  }
}

}  // namespace

SDLInputDriver::~SDLInputDriver() {
  if (!attached_window_) return;
  // The call waits for the UI thread, because the window and SDL hold pointers to this object
  // until DetachFromWindow is done.
  attached_window_->app_context().CallInUIThreadSynchronous([this] { DetachFromWindow(); });
  DetachFromWindow();  // in case the UI thread has quit and refused the call
}

X_STATUS SDLInputDriver::Setup() {
  QEL_LOG_DEBUG(log::core, "SDL: Using version {}.{}.{}", SDL_MAJOR_VERSION, SDL_MINOR_VERSION,
                SDL_MICRO_VERSION);
  return status::kSuccess;
}

void SDLInputDriver::OnWindowAvailable(ui::Window* window) {
  if (!window) return;
  window->app_context().CallInUIThreadSynchronous([&] {
    // The first window wins. Another is accepted only after the driver has detached from that one.
    if (attached_window_) return;
    attached_window_ = window;
    window->AddListener(this);
    StartSdl();
  });
}

void SDLInputDriver::StartSdl() {
  if (!SDL_InitSubSystem(SDL_INIT_EVENTS)) {
    QEL_LOG_ERROR(log::core, "SDL: Failed to init events subsystem: {}", SDL_GetError());
    return;
  }
  // Set even if the gamepad subsystem fails below, so that DetachFromWindow still removes the
  // watch and quits the events subsystem.
  sdl_events_initialized_ = true;
  queued_events_.reserve(kEventBatch);
  drained_events_.reserve(kEventBatch);
  // First, because the gamepad subsystem announces the pads that are already connected.
  SDL_AddEventWatch(WatchEvent, this);
  if (!SDL_InitSubSystem(SDL_INIT_GAMEPAD)) {
    QEL_LOG_ERROR(log::core, "SDL: Failed to init gamecontroller subsystem: {}", SDL_GetError());
    return;
  }
  LoadMappings(FLAGS_hid_mappings_file_storage_());
  // Until this is set, DrainAndLock leaves the queue alone, so pads announced during startup wait
  // there until the mappings are loaded.
  sdl_gamepad_initialized_ = true;
  pump_.Attach(attached_window_->app_context());
  QEL_LOG_INFO(log::core, "SDL input driver initialized successfully");
}

void SDLInputDriver::OnClosing(ui::UIEvent&) { DetachFromWindow(); }

void SDLInputDriver::DetachFromWindow() {
  // The closing window and later the destructor may both lead here. Clearing the pointer first
  // makes the later call do nothing.
  ui::Window* window = std::exchange(attached_window_, nullptr);
  if (!window) return;
  window->RemoveListener(this);
  pump_.Detach();
  if (!std::exchange(sdl_events_initialized_, false)) return;
  // From here on SDL no longer calls into this object, so closing the pads below queues nothing
  // more.
  SDL_RemoveEventWatch(WatchEvent, this);

  // Waits for a query in progress. Later ones find no controllers and report the pads as not
  // connected.
  const std::lock_guard lock(state_mutex_);
  for (const ControllerState& controller : controllers_) SDL_CloseGamepad(controller.gamepad);
  controllers_.clear();
  if (sdl_gamepad_initialized_.exchange(false)) SDL_QuitSubSystem(SDL_INIT_GAMEPAD);
  SDL_QuitSubSystem(SDL_INIT_EVENTS);
}

// Takes only queue_mutex_. state_mutex_ ranks before SDL's own locks, so taking it here could
// deadlock with a query that is calling SDL.
bool SDLInputDriver::WatchEvent(void* userdata, SDL_Event* event) {
  if (event->type < kFirstWatchedEvent || event->type > kLastWatchedEvent) return false;
  auto& driver = *static_cast<SDLInputDriver*>(userdata);
  // Nobody else wants these events, so they must not fill SDL's own queue.
  if (++driver.events_since_flush_ > kEventBatch) {
    // Reached at the 65th event, after which the count starts again. It comes before queue_mutex_
    // is taken because SDL's locks rank first.
    SDL_FlushEvents(kFirstWatchedEvent, kLastWatchedEvent);
    driver.events_since_flush_ = 0;
  }
  const std::lock_guard lock(driver.queue_mutex_);
  driver.queued_events_.push_back(*event);
  return false;
}

std::unique_lock<std::mutex> SDLInputDriver::DrainAndLock() {
  std::unique_lock state_lock(state_mutex_);
  if (!sdl_gamepad_initialized_) return state_lock;
  {
    // Held for the swap alone: ProcessEvent calls into SDL, whose events may come back to
    // WatchEvent and need this lock. They land in the other vector, so the loop below isn't
    // disturbed.
    const std::lock_guard queue_lock(queue_mutex_);
    drained_events_.swap(queued_events_);
  }
  for (const SDL_Event& event : drained_events_) ProcessEvent(event);
  drained_events_.clear();
  return state_lock;
}

// The pointer is good only while state_mutex_ is held, as adding or removing a pad moves the
// elements.
SDLInputDriver::ControllerState* SDLInputDriver::FindDevice(DeviceId id) {
  for (ControllerState& controller : controllers_) {
    if (controller.info.id == id) return &controller;
  }
  return nullptr;
}

void SDLInputDriver::EnumerateDevices(std::vector<DeviceInfo>& out) {
  const auto lock = DrainAndLock();
  for (const ControllerState& controller : controllers_) out.push_back(controller.info);
}

X_RESULT SDLInputDriver::GetDeviceState(DeviceId id, X_INPUT_STATE* state) {
  const bool active = is_active();
  if (active) pump_.Request();
  const auto lock = DrainAndLock();
  ControllerState* controller = FindDevice(id);
  if (!controller) return error::kDeviceNotConnected;
  // Opening or closing the input gate changes what the guest sees, as new input does.
  if (active != controller->last_active || (active && controller->changed)) {
    // Several events between two queries raise the number by one. Events that arrive while the
    // gate is closed leave changed set, and the step on reopening covers them.
    ++controller->state.packet_number;
    controller->last_active = active;
    controller->changed = false;
  }
  if (state) {
    *state = controller->state;
    if (!active) state->gamepad = {};
  }
  return error::kSuccess;
}

void SDLInputDriver::TakeRecentStates(DeviceId id, std::vector<X_INPUT_GAMEPAD>& out) {
  pump_.Request();
  const bool active = is_active();
  const auto lock = DrainAndLock();
  ControllerState* controller = FindDevice(id);
  if (!controller) return;
  // The present state is the only one if nothing has happened.
  if (active) {
    out.insert(out.end(), controller->recent_states.begin(), controller->recent_states.end());
    // After two changes the caller gets three states, the last two alike.
    out.push_back(controller->state.gamepad);
  }
  // Dropped while inactive too, so that input from that time can't turn up later.
  controller->recent_states.clear();
}

X_RESULT SDLInputDriver::GetDeviceCapabilities(DeviceId id, u32, X_INPUT_CAPABILITIES* caps) {
  if (!caps) return error::kBadArguments;
  pump_.Request();
  const auto lock = DrainAndLock();
  const ControllerState* controller = FindDevice(id);
  if (!controller) return error::kDeviceNotConnected;
  *caps = FullGamepadCapabilities(kStickRange);
  caps->sub_type = controller->info.subtype;
  caps->flags = QueryCapabilityFlags(controller->gamepad);
  // Matches OnControllerButton, which ignores presses of the guide button while the flag is off.
  caps->gamepad.buttons =
      kButtonsWithoutGuide | (FLAGS_guide_button_storage_() ? button::kGuide : 0);
  return error::kSuccess;
}

X_RESULT SDLInputDriver::SetDeviceVibration(DeviceId id, const X_INPUT_VIBRATION* vibration) {
  pump_.Request();
  const auto lock = DrainAndLock();
  const ControllerState* controller = FindDevice(id);
  if (!controller) return error::kDeviceNotConnected;
  // SDL takes the low-frequency motor first, which is the left one. A pad without rumble yields
  // kFunctionFailed.
  return SDL_RumbleGamepad(controller->gamepad, vibration->left_motor_speed,
                           vibration->right_motor_speed, kRumbleDurationMs)
             ? error::kSuccess
             : error::kFunctionFailed;
}

X_RESULT SDLInputDriver::GetDeviceKeystroke(DeviceId id, u32, X_INPUT_KEYSTROKE* keystroke) {
  if (!keystroke) return error::kBadArguments;
  const bool active = is_active();
  if (active) pump_.Request();
  const auto lock = DrainAndLock();
  ControllerState* controller = FindDevice(id);
  if (!controller) return error::kDeviceNotConnected;
  // While inactive, the generator is given a neutral pad, so held keys are reported as released,
  // one per call, instead of staying down.
  const auto next =
      controller->keystrokes.Next(active ? controller->state.gamepad : X_INPUT_GAMEPAD{},
                                  chrono::Clock::QueryGuestUptimeMillis());
  if (!next) return kErrorEmpty;
  *keystroke = *next;
  return error::kSuccess;
}

void SDLInputDriver::OnSlotAssigned(DeviceId id, i32 slot) {
  const std::lock_guard lock(state_mutex_);
  const ControllerState* controller = FindDevice(id);
  if (controller) SDL_SetGamepadPlayerIndex(controller->gamepad, slot);
}

}  // namespace qel::input::sdl
