/*
 * Gives the game its pad input, file reads, high score, achievement count and quit question
 * through the console's system calls. Reads share one helper, which reports a failure as 0 bytes.
 * The quit question runs beside the game: asking opens it, and polling turns its result and answer
 * into one state.
 */
#include "console.h"

#define PLAYER 0
#define STICK_DEAD_ZONE 8000
#define SCORE_FILE "save:\\high_score"

static const XCONTENT_DATA kSave = {
    XCONTENT_HARD_DISK, XCONTENT_SAVED_GAME, u"High score", "bricks", {0}};

static i32 outside_dead_zone(i32 axis) {
  // The value is not rescaled: 8000 gives 0, but 8001 passes whole and moves the paddle 8001 * 14
  // / 32767 = 3 pixels a step.
  return axis < -STICK_DEAD_ZONE || axis > STICK_DEAD_ZONE ? axis : 0;
}

Pad console_read_pad(void) {
  static u32 held;
  XINPUT_STATE state;
  const XINPUT_GAMEPAD now =
      XamInputGetState(PLAYER, 0, &state) ? (XINPUT_GAMEPAD){0} : state.gamepad;
  // Since `held` is updated on every call, a press is reported by one call only. A failed read
  // counts as all buttons up.
  Pad pad = {now.buttons & ~held, outside_dead_zone(now.left_x)};
  held = now.buttons;
  if (!pad.steering) pad.steering = outside_dead_zone(now.right_x);
  // The directional pad overrides both sticks, and right wins if both directions are down.
  if (now.buttons & XINPUT_DPAD_LEFT) pad.steering = -32767;
  if (now.buttons & XINPUT_DPAD_RIGHT) pad.steering = 32767;
  return pad;
}

// Returns how many bytes were read.
static u32 read_file(const char* path, void* data, u32 capacity) {
  const HANDLE file = CreateFileA(path, GENERIC_READ, FILE_SHARE_READ, 0, OPEN_EXISTING, 0, 0);
  if (file == INVALID_HANDLE_VALUE) return 0;
  u32 size;
  if (!ReadFile(file, data, capacity, &size, 0)) size = 0;
  CloseHandle(file);
  return size;
}

int console_read_text(const char* path, char* text, u32 capacity) {
  const u32 size = read_file(path, text, capacity - 1);
  text[size] = 0;
  return size != 0;
}

u32 console_load_high_score(void) {
  if (XamContentCreate(PLAYER, "save", &kSave, OPEN_EXISTING, 0, 0, 0)) return 0;
  u32 score;
  if (read_file(SCORE_FILE, &score, sizeof(score)) != sizeof(score)) score = 0;
  XamContentClose("save", 0);
  return score;
}

// The file is overwritten in place, so it holds a whole score at every moment.
void console_save_high_score(u32 score) {
  // Stays 0 if any step fails, so one check at the end covers them all.
  u32 written = 0;
  if (XamContentCreate(PLAYER, "save", &kSave, OPEN_ALWAYS, 0, 0, 0) == 0) {
    const HANDLE file = CreateFileA(SCORE_FILE, GENERIC_WRITE, 0, 0, OPEN_ALWAYS, 0, 0);
    if (file != INVALID_HANDLE_VALUE) {
      WriteFile(file, &score, sizeof(score), &written, 0);
      CloseHandle(file);
    }
    XamContentClose("save", 0);
  }
  if (written != sizeof(score)) OutputDebugStringA("the high score could not be saved");
}

u32 console_count_achievements(void) {
  HANDLE list;
  if (xam_list_achievements(&list)) return 0;
  u32 unlocked = 0, count;
  for (XACHIEVEMENT_BUFFER one; XamEnumerate(list, 0, &one, sizeof(one), &count, 0) == 0;) {
    if (one.details.flags & XACHIEVEMENT_UNLOCKED) ++unlocked;
  }
  NtClose(list);
  return unlocked;
}

enum { QUIT_BUTTON, STAY_BUTTON };
static volatile OVERLAPPED question;
static volatile u32 answer = STAY_BUTTON;

void console_ask_to_quit(void) {
  static const u16* const kLabels[] = {[QUIT_BUTTON] = u"Quit", [STAY_BUTTON] = u"Keep playing"};
  xam_message_box(u"Bricks", u"Quit the game? Your high score is saved.", 2, kLabels, QUIT_BUTTON,
                  (u32*)&answer, (OVERLAPPED*)&question);
}

enum Quit console_poll_quit(void) {
  // The answer counts only once the question is no longer pending. Before the first question, the
  // result is 0 and the answer is STAY_BUTTON.
  if (question.result == ERROR_IO_PENDING) return QUIT_ASKING;
  return answer == QUIT_BUTTON ? QUIT_CONFIRMED : QUIT_NOT_ASKED;
}
