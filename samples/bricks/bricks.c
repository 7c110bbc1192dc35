#include "console.h"
#include "game.h"
#include "gpu.h"
#include "screen.h"
#include "sound.h"

// A brick-breaking game that uses the console as a real one does. It plays by itself until a button
// is pressed. If the disc has the file bricks/pause.txt, it pauses at the step named there.

#define TICKS_PER_STEP (10000000 / STEPS_PER_SECOND)
// After a longer hiccup the game goes on where it was, instead of racing to catch up.
#define MAX_STEPS_PER_FRAME 15
#define ACHIEVEMENT_FIRST_BRICK 1  // see title_data.S

static Level level;
static Game game;
static u32 high_score;
static u32 pause_step;
static int is_paused, has_player;

static int load_level(void) {
  char text[256];
  if (!console_read_text("game:\\bricks\\level.txt", text, sizeof(text))) return 0;
  level = game_parse_level(text);
  if (console_read_text("game:\\bricks\\pause.txt", text, sizeof(text))) {
    for (const char* digit = text; *digit >= '0' && *digit <= '9'; ++digit) {
      pause_step = pause_step * 10 + (*digit - '0');
    }
  }
  return 1;
}

// Says what the picture shows, the bricks in the notation of the level file.
static void print_state(void) {
  char bricks[ROWS * (COLUMNS + 1)];
  char* next = bricks;
  for (u32 row = 0; row < ROWS; ++row) {
    for (u32 column = 0; column < COLUMNS; ++column)
      *next++ = ".123456"[game.field.bricks[row][column]];
    *next++ = row + 1 < ROWS ? '/' : 0;
  }
  DbgPrint("paused at step %u: score %u, paddle %u, ball %u %u, bricks %s", game.step, game.score,
           game.paddle_x, game.ball_x, game.ball_y, (u32)bricks);
}

static void advance(i32 steering) {
  static int has_broken_brick;
  const u32 events = game_step(&game, has_player ? steering : game_choose_steering(&game));
  if (events & BOUNCED) sound_beep(440, 50);
  if (events & LOST_BALL) sound_beep(110, 400);
  if (events & BROKE_BRICK) {
    sound_play_chime();
    if (!has_broken_brick) xam_unlock_achievement(ACHIEVEMENT_FIRST_BRICK);
    has_broken_brick = 1;
  }
  if (game.score > high_score) console_save_high_score(high_score = game.score);
  is_paused = game.step == pause_step;
  if (is_paused) print_state();
}

// The clock sets the pace, not the display, whose rate the player may choose.
static u32 count_due_steps(void) {
  static u64 last_step_time;
  u64 now;
  KeQuerySystemTime(&now);
  const u64 due = (now - last_step_time) / TICKS_PER_STEP;
  last_step_time += due * TICKS_PER_STEP;
  return due < MAX_STEPS_PER_FRAME ? due : MAX_STEPS_PER_FRAME;
}

static void handle_buttons(Pad pad) {
  if (pad.pressed & XINPUT_BACK) {
    console_ask_to_quit();
  } else if (pad.pressed & XINPUT_START) {
    is_paused = !is_paused;
    if (is_paused) print_state();
    if (!is_paused) OutputDebugStringA("resumed");
  } else if (!has_player && !is_paused && (pad.pressed || pad.steering)) {
    has_player = 1;
    game_start(&game, &level);
    OutputDebugStringA("a player takes over");
  }
}

int guest_main(void) {
  if (!load_level()) {
    OutputDebugStringA("the disc has no bricks/level.txt");
    return 1;
  }
  high_score = console_load_high_score();
  DbgPrint("Bricks: high score %u, %u of 1 achievements", high_score, console_count_achievements());
  screen_start();
  sound_start();
  game_start(&game, &level);

  for (enum Quit quit; (quit = console_poll_quit()) != QUIT_CONFIRMED;) {
    const Pad pad = console_read_pad();
    if (quit != QUIT_ASKING) handle_buttons(pad);
    for (u32 steps = count_due_steps(); steps && !is_paused && quit != QUIT_ASKING; --steps) {
      advance(pad.steering);
    }
    // Also while paused: a draw is dropped until the host has compiled its pipeline.
    screen_draw(&game, high_score, is_paused ? "PAUSED" : has_player ? 0 : "MOVE TO PLAY");
    gpu_wait_for_vblank();
  }
  sound_stop();
  OutputDebugStringA("goodbye");
  return 0;
}
