// Prints what the controllers do. A pad rumbles once its joining was announced, and with its left
// stick. The program ends on the back button, or when a pad leaves.
//
// As in many games, user 0 is always asked, and an empty slot only after an announcement.

#include <guest_xam.h>

#define USERS 4
#define NOTIFY_INPUT_DEVICES_CHANGED 0x12

typedef struct {
  int connected, greeted;
  u32 buttons;
  i32 x, y;
} Pad;

static u32 hear_announcements(HANDLE listener) {
  u32 count = 0, id, data;
  while (XNotifyGetNext(listener, NOTIFY_INPUT_DEVICES_CHANGED, &id, &data)) ++count;
  if (count) DbgPrint("announcements: %u\n", count);
  return count;
}

static void rumble(u32 user, u16 left, u16 right) {
  const XINPUT_VIBRATION vibration = {left, right};
  XamInputSetState(user, 0, &vibration);
}

// Returns 0 to end the program.
static int poll(u32 user, Pad* pad) {
  XINPUT_STATE state;
  const int connected = XamInputGetState(user, 0, &state) == 0;
  if (connected != pad->connected) {
    pad->connected = connected;
    DbgPrint("user %u %s\n", user, (u32)(connected ? "joined" : "left"));
    if (!connected) return 0;
  }
  if (!connected) return 1;

  const XINPUT_GAMEPAD* now = &state.gamepad;
  if (now->buttons != pad->buttons || now->left_x != pad->x || now->left_y != pad->y) {
    pad->buttons = now->buttons;
    pad->x = now->left_x;
    pad->y = now->left_y;
    DbgPrint("user %u: buttons %04X, left X %d, left Y %d\n", user, pad->buttons, pad->x, pad->y);
    rumble(user, pad->x < 0 ? -pad->x : pad->x, pad->y < 0 ? -pad->y : pad->y);
  }
  return !(pad->buttons & XINPUT_BACK);
}

int guest_main(void) {
  static Pad pads[USERS];
  static const i64 interval = -50000;
  const HANDLE listener = xam_create_listener(XNOTIFY_SYSTEM);
  hear_announcements(listener);  // a new listener starts with some
  int plays = 1;
  while (plays) {
    KeDelayExecutionThread(0, 0, &interval);
    const u32 announcements = hear_announcements(listener);
    for (u32 user = 0; user < USERS && plays; ++user) {
      if (user == 0 || pads[user].connected || announcements) plays = poll(user, &pads[user]);
    }
    for (u32 user = 0; user < USERS && announcements; ++user) {
      if (pads[user].connected && !pads[user].greeted) rumble(user, 0xFFFF, 0xFFFF);
      pads[user].greeted = pads[user].connected;
    }
  }
  hear_announcements(listener);
  return 0;
}
