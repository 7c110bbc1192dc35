#include "input/xinput/xinput_records.h"

// An XInput library with one controller, at an index that the test can change.

using namespace qel::input::xinput;

namespace {
constexpr u32 kNotConnected = 1167;
HostVibration last_vibration;
}  // namespace

extern "C" {

u32 connected_index = 1;
u32 probe_counts[4];

// Echoes the query's flags, and the last vibration.
u32 XInputGetCapabilities(u32 index, u32 flags, HostCapabilities* caps) {
  ++probe_counts[index];
  *caps = {1, 6, static_cast<u16>(flags), {}, last_vibration};
  return index == connected_index ? 0 : kNotConnected;
}

u32 XInputGetState(u32 index, HostState* state) {
  *state = {0x01020304, {0x1001, 5, 6, 0x0708, 0x090A, -1, 0x7FFF}};
  return index == connected_index ? 0 : kNotConnected;
}

u32 XInputSetState(u32, HostVibration* vibration) {
  last_vibration = *vibration;
  return 0;
}

u32 XInputGetKeystroke(u32, u32, HostKeystroke* keystroke) {
  *keystroke = {0x5800, 0, 1, 0, 0};
  return 0;
}
}
