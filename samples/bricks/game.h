#pragma once

#include <guest.h>

// The rules. They use whole numbers and fixed steps, so the same input always plays the same game.

enum {
  STEPS_PER_SECOND = 60,
  // In screen pixels.
  FIELD_LEFT = 160,
  FIELD_RIGHT = 1120,
  FIELD_TOP = 80,
  FIELD_BOTTOM = 640,
  BRICKS_TOP = 136,
  BRICK_WIDTH = 80,
  BRICK_HEIGHT = 32,
  PADDLE_TOP = 604,
  PADDLE_WIDTH = 160,
  PADDLE_HEIGHT = 20,
  BALL_SIZE = 20,

  COLUMNS = (FIELD_RIGHT - FIELD_LEFT) / BRICK_WIDTH,
  ROWS = 8,
  BRICK_KINDS = 6,
  FULL_STEERING = 32768,
};

// 0 is no brick; a brick of kind n, from 1 to BRICK_KINDS, is worth 10 n points.
typedef struct {
  u8 bricks[ROWS][COLUMNS];
} Level;

typedef struct {
  const Level* level;
  Level field;
  u32 step;
  u32 score;
  u32 lives;
  u32 serve_delay;  // steps for which the ball stays on the paddle
  // Centres, in pixels.
  i32 paddle_x;
  i32 ball_x, ball_y;
  i32 speed_x, speed_y;
} Game;

enum GameEvent { BOUNCED = 1, BROKE_BRICK = 2, LOST_BALL = 4 };

// One line a row, with a digit for each brick; any other character is a gap.
Level game_parse_level(const char* text);
void game_start(Game* game, const Level* level);
// `steering` moves the paddle, to the left when negative. Returns the GameEvents of this step.
u32 game_step(Game* game, i32 steering);
// How the game steers while it plays by itself.
i32 game_choose_steering(const Game* game);
