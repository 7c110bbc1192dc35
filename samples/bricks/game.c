/*
 * Plays the game one fixed step at a time on the state in Game. A step moves the paddle, then
 * either holds the ball on it or moves the ball and checks bricks, walls and paddle. Clearing the
 * field refills it, and losing the last life starts over. Both copy from `level`, which must
 * therefore outlive the game.
 */
#include "game.h"

enum { LIVES = 3, PADDLE_SPEED = 14, BALL_SPEED = 7, BALL_RADIUS = BALL_SIZE / 2 };

static i32 clamp(i32 value, i32 lowest, i32 highest) {
  return value < lowest ? lowest : value > highest ? highest : value;
}

Level game_parse_level(const char* text) {
  Level level = {0};
  for (u32 row = 0, column = 0; *text && row < ROWS; ++text) {
    if (*text == '\n') {
      ++row;
      column = 0;
    } else if (column < COLUMNS) {
      // Characters past the last column are dropped, and short lines leave gaps because the level
      // starts zeroed.
      level.bricks[row][column++] = *text >= '1' && *text <= '0' + BRICK_KINDS ? *text - '0' : 0;
    }
  }
  return level;
}

static void put_ball_on_paddle(Game* game) {
  game->ball_x = game->paddle_x;
  game->ball_y = PADDLE_TOP - BALL_RADIUS;
}

static void serve(Game* game) {
  game->serve_delay = STEPS_PER_SECOND;
  game->speed_x = 3;
  game->speed_y = -BALL_SPEED;
  put_ball_on_paddle(game);
}

// The step count survives a restart, while the score returns to 0.
void game_start(Game* game, const Level* level) {
  *game = (Game){.level = level,
                 .field = *level,
                 .step = game->step,
                 .lives = LIVES,
                 .paddle_x = (FIELD_LEFT + FIELD_RIGHT) / 2};
  serve(game);
}

static int has_bricks(const Level* field) {
  for (u32 row = 0; row < ROWS; ++row) {
    for (u32 column = 0; column < COLUMNS; ++column) {
      if (field->bricks[row][column]) return 1;
    }
  }
  return 0;
}

// What the ball's leading edge meets at that point: a wall, a brick, which breaks, or nothing.
static u32 hit(Game* game, i32 x, i32 y) {
  if (x < FIELD_LEFT || x >= FIELD_RIGHT || y < FIELD_TOP) return BOUNCED;
  if (y < BRICKS_TOP || y >= BRICKS_TOP + ROWS * BRICK_HEIGHT) return 0;
  // The checks above keep both indices in range. The point (250, 170) is in row 34 / 32 = 1,
  // column 90 / 80 = 1.
  u8* brick = &game->field.bricks[(y - BRICKS_TOP) / BRICK_HEIGHT][(x - FIELD_LEFT) / BRICK_WIDTH];
  if (!*brick) return 0;
  game->score += 10 * *brick;
  *brick = 0;
  return BROKE_BRICK;
}

static i32 leading_edge(i32 centre, i32 speed) {
  return centre + speed + (speed < 0 ? -BALL_RADIUS : BALL_RADIUS);
}

static u32 move_ball(Game* game) {
  // Each axis is tested on its own, and the second test uses the new ball_x. Speed is reversed
  // before the move, so the ball does not enter what it hit. One step can break two bricks.
  const u32 sideways = hit(game, leading_edge(game->ball_x, game->speed_x), game->ball_y);
  if (sideways) game->speed_x = -game->speed_x;
  game->ball_x += game->speed_x;
  const u32 upright = hit(game, game->ball_x, leading_edge(game->ball_y, game->speed_y));
  if (upright) game->speed_y = -game->speed_y;
  game->ball_y += game->speed_y;
  return sideways | upright;
}

// The farther from the paddle's middle the ball lands, the flatter it leaves.
static u32 bounce_off_paddle(Game* game) {
  const i32 reach = PADDLE_WIDTH / 2 + BALL_RADIUS;
  const i32 offset = game->ball_x - game->paddle_x;
  const i32 depth = game->ball_y + BALL_RADIUS - PADDLE_TOP;
  if (game->speed_y < 0 || depth < 0 || depth > PADDLE_HEIGHT) return 0;
  if (offset < -reach || offset > reach) return 0;
  // The extra 1 keeps the ball from going straight up. With a reach of 90, an offset of 0 gives 1,
  // 45 gives 3 + 1 = 4, and 90 gives 7 + 1 = 8.
  game->speed_x = offset * BALL_SPEED / reach + (offset < 0 ? -1 : 1);
  game->speed_y = -BALL_SPEED;
  return BOUNCED;
}

u32 game_step(Game* game, i32 steering) {
  ++game->step;
  game->paddle_x = clamp(game->paddle_x + steering * PADDLE_SPEED / (FULL_STEERING - 1),
                         FIELD_LEFT + PADDLE_WIDTH / 2, FIELD_RIGHT - PADDLE_WIDTH / 2);
  if (game->serve_delay) {
    --game->serve_delay;
    put_ball_on_paddle(game);
    return 0;
  }

  u32 events = move_ball(game);
  events |= bounce_off_paddle(game);
  // Only a broken brick can clear the field, so a level without bricks is never refilled. Score
  // and lives carry over.
  if (events & BROKE_BRICK && !has_bricks(&game->field)) {
    game->field = *game->level;
    serve(game);
  } else if (game->ball_y + BALL_RADIUS > FIELD_BOTTOM) {
    events |= LOST_BALL;
    if (--game->lives) {
      serve(game);
    } else {
      game_start(game, game->level);
    }
  }
  return events;
}

i32 game_choose_steering(const Game* game) {
  if (game->serve_delay) return 0;
  // Meeting the ball with another part of the paddle every few seconds sends it all over the field.
  const i32 aim = (i32)(game->step / 128 * 53 % 121) - 60;
  // The aim stays within 60 pixels of the ball, inside the paddle's reach of 90. It changes every
  // 128 steps: -60, -7, 46, -22 and so on.
  return clamp(game->ball_x + aim - game->paddle_x, -PADDLE_SPEED, PADDLE_SPEED) *
         (FULL_STEERING / PADDLE_SPEED);
}
