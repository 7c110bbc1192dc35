#pragma once

#include <guest_xam.h>

// The game's use of the console's system library.

typedef struct {
  u32 pressed;   // the XINPUT_* buttons that went down since the last call
  i32 steering;  // from either stick or the directional pad; negative is left
} Pad;

Pad console_read_pad(void);

// Reads the start of a file as a terminated string. Returns 0 if it cannot be read.
int console_read_text(const char* path, char* text, u32 capacity);

// 0 without a save.
u32 console_load_high_score(void);
void console_save_high_score(u32 score);

// How many are unlocked.
u32 console_count_achievements(void);

// The message box stays open while the game goes on drawing.
enum Quit { QUIT_NOT_ASKED, QUIT_ASKING, QUIT_CONFIRMED };
void console_ask_to_quit(void);
enum Quit console_poll_quit(void);
