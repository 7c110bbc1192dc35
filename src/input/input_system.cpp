/*
 * Merges the devices of all drivers into one controller per user and keeps dialog input away from
 * the game. A query first goes through `RefreshAndLock`, which enumerates the drivers, gives new
 * devices a slot and tells the assignment of changes; it then asks the assignment for the user's
 * devices and calls their drivers. `mutex_` guards the lists and is released before connection
 * changes are announced. While a UI blocker exists, the game sees a neutral pad, and what was
 * pressed in the dialog stays hidden from it afterwards until released.
 */
#include <qel/input/flags.h>
#include <qel/input/input_system.h>
#include <qel/logging.h>
#include <qel/status.h>
#include <qel/system/kernel_state.h>
#include <qel/system/notifications.h>

#include <algorithm>
#include <cmath>
#include <utility>

namespace qel::input {
namespace {

// Both are below any pad's slot. The first sorts shared devices ahead of the pads; the second
// marks a new device only until `RefreshDevices` gives it a slot.
constexpr i32 kSharedSlot = -1;
constexpr i32 kUnassignedSlot = -2;

// A fraction of 1 would leave nothing of the stick, and turns the deadzone off.
void ApplyDeadzone(double fraction, endian_store<i16>& x, endian_store<i16>& y) {
  // The deadzone is round: both axes are judged by their joint length. With 0.25 the limit is
  // 8191.75, so (6000, 5000), about 7810 long, becomes zero, while (6000, 6000), about 8485 long,
  // passes unscaled.
  if (fraction < 1 && std::hypot(x.get(), y.get()) < INT16_MAX * fraction) x = y = 0;
}

void ApplyDeadzones(X_INPUT_GAMEPAD& pad) {
  ApplyDeadzone(FLAGS_left_stick_deadzone_percentage_storage_(), pad.thumb_lx, pad.thumb_ly);
  ApplyDeadzone(FLAGS_right_stick_deadzone_percentage_storage_(), pad.thumb_rx, pad.thumb_ry);
}

void AnnounceConnectionChange(u32 user, bool connected) {
  if (connected) {
    QEL_LOG_INFO(log::core, "New controller connected to slot {}.", user);
  } else {
    QEL_LOG_INFO(log::core, "Controller disconnected from slot {}.", user);
  }
  // The kernel state may not exist, in which case the change is only logged.
  if (system::KernelState* kernel = system::kernel_state()) {
    kernel->BroadcastNotification(system::notification::kInputDevicesChanged, 0);
  }
}

}  // namespace

X_STATUS InputSystem::Setup() { return status::kSuccess; }

void InputSystem::Shutdown() {
  std::unique_lock lock(mutex_);
  devices_.clear();
  // Emptying the list under the lock lets a concurrent query find no drivers instead of ones that
  // are being destroyed.
  auto drivers = std::exchange(drivers_, {});
  lock.unlock();  // A driver may wait for the UI thread, which may be in a query.
  for (auto& driver : drivers) driver.reset();
}

void InputSystem::AddDriver(std::unique_ptr<InputDriver> driver) {
  const std::lock_guard lock(mutex_);
  drivers_.push_back(std::move(driver));
}

// Takes no lock, for the reason given in Shutdown. Only the caller's thread changes the list.
void InputSystem::AttachWindow(ui::Window* window) {
  window_ = window;
  for (const auto& driver : drivers_) driver->OnWindowAvailable(window);
}

void InputSystem::SetActiveCallback(const std::function<bool()>& callback) {
  const std::lock_guard lock(mutex_);
  // Reaches only the drivers added so far, so drivers must be added before this call.
  for (const auto& driver : drivers_) driver->set_is_active_callback(callback);
}

void InputSystem::SetDeviceAssignment(std::unique_ptr<DeviceAssignment> assignment) {
  const std::lock_guard lock(mutex_);
  assignment_ = std::move(assignment);
  // A new assignment knows no devices yet. This passes it the current list and makes the next
  // query recompute who is connected.
  NotifyAssignment();
}

X_RESULT InputSystem::GetState(u32 user, X_INPUT_STATE* state) {
  // Read first, because RemoveUIInputBlocker hides what is held before it ends the blocking.
  const bool is_blocked = ui_blockers_ > 0;
  const HeldButtons held_buttons = state ? HeldButtons::kHide : HeldButtons::kShow;
  // The query runs even while blocked, so that connection changes are noticed and hidden buttons
  // that were let go are forgotten. The game then gets a zeroed state with the real result.
  const X_RESULT result = QueryState(user, held_buttons, is_blocked ? nullptr : state);
  if (is_blocked && state && result == error::kSuccess) *state = {};
  return result;
}

X_RESULT InputSystem::GetStateForUI(u32 user, X_INPUT_STATE* state) {
  return QueryState(user, HeldButtons::kShow, state);
}

std::vector<GamepadHistory> InputSystem::TakeGamepadHistories(u32 user) {
  const std::unique_lock lock = RefreshAndLock();
  std::vector<GamepadHistory> histories;
  if (!assignment_) return histories;
  for (const Device* device : DevicesForUser(user)) {
    if (device->info.shared) continue;
    GamepadHistory history{device->info.id, {}};
    device->driver->TakeRecentStates(device->info.id, history.states);
    // These states come straight from one driver, without the merge that otherwise applies the
    // deadzones.
    std::ranges::for_each(history.states, ApplyDeadzones);
    if (!history.states.empty()) histories.push_back(std::move(history));
  }
  return histories;
}

X_RESULT InputSystem::QueryState(u32 user, HeldButtons held_buttons, X_INPUT_STATE* state) {
  std::unique_lock lock = RefreshAndLock();
  if (!assignment_) return error::kDeviceNotConnected;
  std::optional<X_INPUT_STATE> merged = MergeUserState(user);
  const bool connection_changed = UpdateConnectedUser(user, merged.has_value());
  if (merged && user < kUserCount) {
    u16& hidden = users_[user].hidden_buttons;
    be_u16& buttons = merged->gamepad.buttons;
    if (held_buttons == HeldButtons::kStartHiding) {
      // Marks what is held now. If A and B are hidden and B is let go, the next `kHide` query
      // keeps only A in the mask; a new press of B then shows, while A stays hidden until it is
      // released too.
      hidden |= buttons;
    } else if (held_buttons == HeldButtons::kHide) {
      hidden &= buttons;
      buttons = buttons & ~hidden;
    }
  }
  lock.unlock();

  // The result is a local copy by now, so announcing needs no lock.
  if (connection_changed) AnnounceConnectionChange(user, merged.has_value());
  if (!merged) return error::kDeviceNotConnected;
  if (state) *state = *merged;
  return error::kSuccess;
}

X_RESULT InputSystem::GetCapabilities(u32 user, u32 flags, X_INPUT_CAPABILITIES* caps) {
  std::unique_lock lock = RefreshAndLock();
  if (!caps || !assignment_) return error::kDeviceNotConnected;
  const Device* device = ChooseDeviceForUser(user);
  if (!device) return error::kDeviceNotConnected;
  // The driver fills a local, so the caller's struct stays untouched on failure.
  X_INPUT_CAPABILITIES answer{};
  const X_RESULT result = device->driver->GetDeviceCapabilities(device->info.id, flags, &answer);
  lock.unlock();
  if (result == error::kSuccess) *caps = answer;
  return result;
}

X_RESULT InputSystem::SetState(u32 user, const X_INPUT_VIBRATION* vibration) {
  if (!vibration) return error::kDeviceNotConnected;
  // With vibration turned off, zero levels are still sent, and the caller gets the result as
  // usual.
  const X_INPUT_VIBRATION level = GetVibrationEnabled() ? *vibration : X_INPUT_VIBRATION{};
  const std::unique_lock lock = RefreshAndLock();
  if (!assignment_) return error::kDeviceNotConnected;

  // Shared devices have no motors, so they decide the result only if the user has no pad.
  X_RESULT shared_result = error::kDeviceNotConnected;
  std::optional<X_RESULT> pad_result;
  for (const Device* device : DevicesForUser(user)) {
    const X_RESULT result = device->driver->SetDeviceVibration(device->info.id, &level);
    if (device->info.shared) {
      shared_result = error::kSuccess;
    } else if (pad_result != error::kSuccess) {
      // One success is kept over later failures; without any, the last pad's failure is returned.
      pad_result = result;
    }
  }
  return pad_result.value_or(shared_result);
}

X_RESULT InputSystem::GetKeystroke(u32 user, u32 flags, X_INPUT_KEYSTROKE* keystroke) {
  if (!keystroke) return error::kBadArguments;
  std::unique_lock lock = RefreshAndLock();
  if (!assignment_) return error::kDeviceNotConnected;
  bool any_connected = false;
  // The first device with a keystroke wins and the others keep theirs for later calls.
  // `kErrorEmpty` means that a device is there but has nothing queued.
  for (const Device* device : DevicesForUser(user)) {
    X_INPUT_KEYSTROKE answer{};
    const X_RESULT result = TakeKeystroke(*device, flags, &answer);
    if (result == error::kSuccess) {
      lock.unlock();
      answer.user_index = static_cast<u8>(user);
      *keystroke = answer;
      return error::kSuccess;
    }
    any_connected |= result != error::kDeviceNotConnected;
  }
  return any_connected ? kErrorEmpty : error::kDeviceNotConnected;
}

// Skips those that belong to a dialog.
X_RESULT InputSystem::TakeKeystroke(const Device& device, u32 flags, X_INPUT_KEYSTROKE* keystroke) {
  const DeviceId id = device.info.id;
  // Releases saved by `DiscardPresses` are older than anything still in the driver's queue, so
  // they go first.
  const auto release = std::ranges::find(pending_releases_, id, &DeviceKeystroke::device);
  if (release != pending_releases_.end()) {
    *keystroke = release->keystroke;
    pending_releases_.erase(release);
    return error::kSuccess;
  }
  while (true) {
    const X_RESULT result = device.driver->GetDeviceKeystroke(id, flags, keystroke);
    if (result != error::kSuccess || !BelongsToDialog(id, *keystroke)) return result;
  }
}

// A press that is made in a dialog belongs to it, with the key's repeats and its release.
bool InputSystem::BelongsToDialog(DeviceId device, const X_INPUT_KEYSTROKE& keystroke) {
  const std::pair<DeviceId, u16> key(device, keystroke.virtual_key);
  const bool is_blocked = ui_blockers_ > 0;
  // If A is pressed in a dialog and let go after it closes, the press put A in the set, so the
  // release is swallowed here too. A key pressed before the dialog is not in the set, and its
  // release gets through.
  if (keystroke.flags & keystroke_flag::kUp) return dialog_keys_.erase(key) != 0;
  if (keystroke.flags & keystroke_flag::kRepeat) return is_blocked || dialog_keys_.contains(key);
  if (is_blocked) {
    dialog_keys_.insert(key);
  } else {
    // A new press outside a dialog belongs to the game, even if an earlier release never arrived
    // to remove the key.
    dialog_keys_.erase(key);
  }
  return is_blocked;
}

// Called while a dialog still blocks the input, because the drivers may have queued what was
// pressed in it.
void InputSystem::DiscardPresses() {
  std::vector<DeviceKeystroke> releases;
  for (const Device& device : devices_) {
    X_INPUT_KEYSTROKE keystroke{};
    // With the input blocked, presses and repeats are skipped inside `TakeKeystroke`, so only
    // releases of keys pressed outside a dialog come out. They are kept so that the game does not
    // see those keys as stuck. The loop also drains earlier pending releases, hence the separate
    // list.
    while (TakeKeystroke(device, 0, &keystroke) == error::kSuccess) {
      releases.push_back({device.info.id, keystroke});
    }
  }
  pending_releases_ = std::move(releases);
}

void InputSystem::AddUIInputBlocker() { ++ui_blockers_; }

void InputSystem::RemoveUIInputBlocker() {
  for (u32 user = 0; user < kUserCount; ++user) {
    // Must come before the lock below, because `QueryState` takes the same mutex, which is not
    // recursive.
    QueryState(user, HeldButtons::kStartHiding, nullptr);
  }
  const std::lock_guard lock(mutex_);
  DiscardPresses();
  // Last, so that no query sees unblocked input before the held buttons are hidden and the queued
  // presses dropped.
  --ui_blockers_;
}

bool InputSystem::GetVibrationEnabled() const { return FLAGS_vibration_storage_(); }

void InputSystem::ToggleVibration() {
  // The flag changes first, so that a `SetState` from the game that follows already obeys it. The
  // zero levels then stop motors that are still running.
  cvar::SetFlagByName("vibration", GetVibrationEnabled() ? "false" : "true");
  const X_INPUT_VIBRATION off{};
  for (u32 user = 0; user < kUserCount; ++user) SetState(user, &off);
}

// Every query looks for new devices on behalf of all users, because a game may look at a user
// without a pad only after it was told of one.
std::unique_lock<std::mutex> InputSystem::RefreshAndLock() {
  // Returns with the mutex held. Device pointers must be looked up after this call, since the
  // refresh replaces the list they point into.
  std::unique_lock lock(mutex_);
  if (!assignment_) return lock;
  RefreshDevices();
  if (!std::exchange(assignment_changed_, false)) return lock;
  std::vector<std::pair<u32, bool>> changes;
  for (u32 user = 0; user < kUserCount; ++user) {
    const bool connected = MergeUserState(user).has_value();
    if (UpdateConnectedUser(user, connected)) changes.emplace_back(user, connected);
  }
  // Released for the announcements, so another thread may refresh the devices before the lock is
  // taken again.
  lock.unlock();
  for (const auto& [user, connected] : changes) AnnounceConnectionChange(user, connected);
  lock.lock();
  return lock;
}

void InputSystem::RefreshDevices() {
  fresh_devices_.clear();
  for (const auto& driver : drivers_) {
    enumerated_.clear();
    driver->EnumerateDevices(enumerated_);
    for (DeviceInfo& info : enumerated_) {
      // `devices_` still holds the previous list here, which is how a device that stays connected
      // keeps its slot.
      const Device* known = FindDevice(info.id);
      info.slot = known ? known->info.slot : kUnassignedSlot;
      fresh_devices_.push_back({std::move(info), driver.get()});
    }
  }

  const auto slot_of = [](const Device& device) { return device.info.slot; };
  const auto id_of = [](const Device& device) { return device.info.id; };
  bool changed = false;
  for (Device& device : fresh_devices_) {
    if (device.info.slot != kUnassignedSlot) continue;
    // Takes the lowest free slot. With pads in 0 and 2, two new pads get 1 and 3; the second sees
    // the first one's slot because it is stored at once.
    i32 slot = 0;
    while (std::ranges::find(fresh_devices_, slot, slot_of) != fresh_devices_.end()) ++slot;
    device.info.slot = device.info.shared ? kSharedSlot : slot;
    device.driver->OnSlotAssigned(device.info.id, device.info.slot);
    changed = true;
  }
  for (const Device& device : devices_) {
    if (std::ranges::find(fresh_devices_, device.info.id, id_of) != fresh_devices_.end()) continue;
    tracker_.Forget(device.info.id);
    changed = true;
  }

  // A stable sort by slot. libstdc++ 12's stable_sort causes a deprecation warning in Clang.
  const auto begin = fresh_devices_.begin();
  for (auto it = begin; it != fresh_devices_.end(); ++it) {
    // Moves each device behind the last one whose slot is not greater: for slots 0, 2, 1 the final
    // step rotates 2, 1 into 1, 2.
    std::rotate(std::ranges::upper_bound(begin, it, slot_of(*it), {}, slot_of), it, it + 1);
  }
  devices_.swap(fresh_devices_);
  // After the swap, so that the assignment receives the new list in slot order.
  if (changed) NotifyAssignment();
}

void InputSystem::NotifyAssignment() {
  if (!assignment_) return;
  std::vector<DeviceInfo> infos;
  for (const Device& device : devices_) infos.push_back(device.info);
  assignment_->OnDevicesChanged(infos);
  assignment_changed_ = true;
}

const InputSystem::Device* InputSystem::FindDevice(DeviceId id) const {
  for (const Device& device : devices_) {
    if (device.info.id == id) return &device;
  }
  return nullptr;
}

// The result is a shared buffer that the next call overwrites, and its pointers go into
// `devices_`. Use it only under the lock and before another lookup. Ids that are no longer
// connected are dropped.
const std::vector<const InputSystem::Device*>& InputSystem::DevicesForUser(u32 user) {
  assignment_->DevicesForUser(user, user_ids_);
  user_devices_.clear();
  for (const DeviceId id : user_ids_) {
    if (const Device* device = FindDevice(id)) user_devices_.push_back(device);
  }
  return user_devices_;
}

const InputSystem::Device* InputSystem::ChooseDeviceForUser(u32 user) {
  const auto& devices = DevicesForUser(user);
  for (const Device* device : devices) {
    // Prefers the device that the tracker holds active for this user, and otherwise the first that
    // the assignment lists.
    if (device->info.id == tracker_.Active(user)) return device;
  }
  return devices.empty() ? nullptr : devices.front();
}

std::optional<X_INPUT_STATE> InputSystem::MergeUserState(u32 user) {
  std::optional<X_INPUT_STATE> merged;
  for (const Device* device : DevicesForUser(user)) {
    X_INPUT_STATE state{};
    // A device that cannot be read is left out; the user counts as connected if at least one can.
    if (device->driver->GetDeviceState(device->info.id, &state) != error::kSuccess) continue;
    tracker_.Observe(user, device->info.id, state.gamepad);
    if (merged) {
      MergeInto(*merged, state);
    } else {
      merged = state;
    }
  }
  if (merged) ApplyDeadzones(merged->gamepad);
  return merged;
}

bool InputSystem::UpdateConnectedUser(u32 user, bool connected) {
  if (user >= kUserCount || users_[user].connected == connected) return false;
  // Replaces the whole entry, so buttons hidden on the old connection do not stay hidden on the
  // next.
  users_[user] = {.connected = connected};
  return true;
}

}  // namespace qel::input
