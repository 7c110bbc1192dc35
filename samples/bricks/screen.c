/*
 * Paints all art into one atlas at the start, then builds each frame from quads that use it. Every
 * frame draws the background, walls, shadows, pieces and text in that order, then copies the rows
 * above the floor and draws them upside down as a reflection. Blending and that copy both depend
 * on what is already drawn, so the order matters. screen_start must run before the first
 * screen_draw.
 */
#include "screen.h"

#include "gpu.h"

// All art is white or grey, in one texture, and takes its color from the quad.

enum Depth { TEXT_DEPTH = 1, WALL_DEPTH, PIECE_DEPTH, SHADOW_DEPTH };
enum { ATLAS_WIDTH = 256, ATLAS_HEIGHT = 64, GLYPH_WIDTH = 3, GLYPH_HEIGHT = 5 };
enum { WALL = 16, SHADOW_OFFSET = 8, MIRRORED_ROWS = 96 };

static const Rect kBrickArt = {0, 0, BRICK_WIDTH, BRICK_HEIGHT};
static const Rect kBallArt = {BRICK_WIDTH, 0, BALL_SIZE, BALL_SIZE};
static const Rect kPaddleArt = {0, BRICK_HEIGHT, PADDLE_WIDTH, PADDLE_HEIGHT};
// With no width or height, all corners of a quad sample the same opaque white texel in the middle
// of the brick, which leaves just the quad's color.
static const Rect kSolidArt = {BRICK_WIDTH / 2, BRICK_HEIGHT / 2, 0, 0};
#define FONT_TOP (BRICK_HEIGHT + PADDLE_HEIGHT)

// 0 to 9 and A to Z. Each octal digit is a row.
static const u16 kGlyphs[] = {
    075557, 026227, 071747, 071717, 055711, 074717, 074757, 071111, 075757, 075717, 025755, 065656,
    034443, 065556, 074647, 074644, 034553, 055755, 072227, 011152, 055655, 044447, 057755, 065555,
    025552, 065644, 025563, 065655, 034216, 072222, 055557, 055552, 055775, 055255, 055222, 071247};

static const Color kBrickColors[BRICK_KINDS] = {RGB(80, 140, 255), RGB(60, 200, 210),
                                                RGB(90, 210, 100), RGB(250, 215, 70),
                                                RGB(255, 145, 50), RGB(240, 70, 80)};
static const Color kWhite = RGB(255, 255, 255);
static const Color kPaddleColor = RGB(200, 170, 255);
static const Color kLabelColor = RGB(140, 150, 200);

static Texture atlas, floor_reflection;

static i32 beyond(i32 value, i32 low, i32 high) {
  return value < low ? low - value : value > high ? value - high : 0;
}

// A rounded rectangle with a smooth edge and a darker underside. Distances count half texels.
static void paint_shape(Rect art, i32 margin, i32 radius) {
  // Distances are measured from the centres of the corner circles, and are 0 in the straight
  // middle part. The brick's margin of 2 leaves clear texels around it, so neighbours appear 4
  // pixels apart.
  const i32 inset = 2 * (margin + radius), outer = 2 * radius + 1;
  for (i32 y = 0; y < art.height; ++y) {
    for (i32 x = 0; x < art.width; ++x) {
      const i32 dx = beyond(2 * x + 1, inset, 2 * art.width - inset);
      const i32 dy = beyond(2 * y + 1, inset, 2 * art.height - inset);
      // (2r + 1)² - (2r - 1)² is 8r, so the edge fades over one texel. For the ball, r is 10: full
      // cover up to a distance of 19 half texels, none from 21.
      const i32 cover = (outer * outer - dx * dx - dy * dy) * 255 / (8 * radius);
      const u32 alpha = cover < 0 ? 0 : cover > 255 ? 255 : cover;
      const u32 grey = y < art.height * 3 / 4 ? 255 : 200;
      atlas.texels[(art.y + y) * ATLAS_WIDTH + art.x + x] = RGBA(grey, grey, grey, alpha);
    }
  }
}

static Rect glyph_art(u32 glyph) {
  // One unpainted texel separates each glyph from the next, and the font from the paddle above it.
  return (Rect){glyph * (GLYPH_WIDTH + 1), FONT_TOP + 1, GLYPH_WIDTH, GLYPH_HEIGHT};
}

static void paint_font(void) {
  for (u32 glyph = 0; glyph < sizeof(kGlyphs) / sizeof(*kGlyphs); ++glyph) {
    const Rect art = glyph_art(glyph);
    // The highest of the 15 bits is the top left dot. The digit 1, 026227, has the rows 010, 110,
    // 010, 010 and 111.
    for (u32 i = 0, dots = GLYPH_WIDTH * GLYPH_HEIGHT; i < dots; ++i) {
      atlas.texels[(art.y + i / GLYPH_WIDTH) * ATLAS_WIDTH + art.x + i % GLYPH_WIDTH] =
          kGlyphs[glyph] >> (dots - 1 - i) & 1 ? kWhite : 0;
    }
  }
}

void screen_start(void) {
  gpu_start();
  atlas = gpu_create_texture(ATLAS_WIDTH, ATLAS_HEIGHT, 0);
  floor_reflection = gpu_create_texture(SCREEN_WIDTH, MIRRORED_ROWS, 1);
  paint_shape(kBrickArt, 2, 5);
  paint_shape(kBallArt, 0, BALL_SIZE / 2);
  paint_shape(kPaddleArt, 0, PADDLE_HEIGHT / 2);
  paint_font();
}

static void draw_text(const char* text, i32 x, i32 y, i32 scale, Color color) {
  for (; *text; ++text, x += (GLYPH_WIDTH + 1) * scale) {
    // A space has no glyph and only advances x. Text may hold just spaces, digits and capitals,
    // since the index below has no check for other characters.
    if (*text == ' ') continue;
    const Rect place = {x, y, GLYPH_WIDTH * scale, GLYPH_HEIGHT * scale};
    gpu_quad(place, TEXT_DEPTH, glyph_art(*text <= '9' ? *text - '0' : *text - 'A' + 10), color,
             color);
  }
}

static void draw_number(const char* label, u32 number, i32 x) {
  char digits[] = "000000";
  // Fills in digits from the right and keeps leading zeros. Only the last six digits show: 1234567
  // appears as 234567.
  for (i32 i = sizeof(digits) - 2; i >= 0; --i, number /= 10) digits[i] += number % 10;
  // Label and digits differ in scale but share a bottom edge: 30 + 5 * 4 = 20 + 5 * 6 = 50.
  draw_text(label, x, 30, 4, kLabelColor);
  draw_text(digits, x + 96, 20, 6, kWhite);
}

static void draw_message(const char* message) {
  enum { SCALE = 6 };
  i32 length = 0;
  while (message[length]) ++length;
  draw_text(message, (SCREEN_WIDTH - length * (GLYPH_WIDTH + 1) * SCALE) / 2, 440, SCALE,
            RGBA(255, 255, 255, 200));
}

static void draw_walls(void) {
  const i32 top = FIELD_TOP - WALL, height = FIELD_BOTTOM - top;
  const Color light = RGB(90, 100, 160), dark = RGB(50, 55, 100);
  gpu_quad((Rect){FIELD_LEFT - WALL, top, WALL, height}, WALL_DEPTH, kSolidArt, light, dark);
  gpu_quad((Rect){FIELD_RIGHT, top, WALL, height}, WALL_DEPTH, kSolidArt, light, dark);
  gpu_quad((Rect){FIELD_LEFT, top, FIELD_RIGHT - FIELD_LEFT, WALL}, WALL_DEPTH, kSolidArt, light,
           light);
}

static void draw_piece(Rect art, i32 left, i32 top, Color color, enum Depth depth) {
  // A shadow is the piece's own art in translucent black, moved right and down.
  if (depth == SHADOW_DEPTH) {
    left += SHADOW_OFFSET;
    top += SHADOW_OFFSET;
    color = RGBA(0, 0, 0, 110);
  }
  gpu_quad((Rect){left, top, art.width, art.height}, depth, art, color, color);
}

static void draw_pieces(const Game* game, enum Depth depth) {
  for (i32 row = 0; row < ROWS; ++row) {
    for (i32 column = 0; column < COLUMNS; ++column) {
      const u32 kind = game->field.bricks[row][column];
      if (!kind) continue;
      draw_piece(kBrickArt, FIELD_LEFT + column * BRICK_WIDTH, BRICKS_TOP + row * BRICK_HEIGHT,
                 kBrickColors[kind - 1], depth);
    }
  }
  draw_piece(kPaddleArt, game->paddle_x - PADDLE_WIDTH / 2, PADDLE_TOP, kPaddleColor, depth);
  draw_piece(kBallArt, game->ball_x - BALL_SIZE / 2, game->ball_y - BALL_SIZE / 2, kWhite, depth);
}

static void draw_floor(void) {
  const i32 height = SCREEN_HEIGHT - FIELD_BOTTOM;
  // The copy takes rows 544 to 639, so whatever should be mirrored must be drawn before it. It
  // also replaces the texture in use, hence the choice of texture after it.
  gpu_copy_rows(FIELD_BOTTOM - MIRRORED_ROWS, MIRRORED_ROWS, &floor_reflection);
  gpu_use_texture(&floor_reflection);
  // The negative height flips the copy: the floor's top edge samples row 96 and its bottom edge
  // row 96 - 80 = 16. The colors fade the reflection to black.
  gpu_quad((Rect){0, FIELD_BOTTOM, SCREEN_WIDTH, height}, WALL_DEPTH,
           (Rect){0, MIRRORED_ROWS, SCREEN_WIDTH, -height}, RGB(110, 110, 130), RGB(0, 0, 0));
}

void screen_draw(const Game* game, u32 high_score, const char* message) {
  gpu_clear(RGB(12, 14, 36), RGB(44, 34, 86));
  gpu_use_texture(&atlas);
  // The depth buffer keeps the shadows, which come later, off the walls.
  draw_walls();
  // All shadows come before any piece, because the smooth edges of the pieces blend with what is
  // already there.
  draw_pieces(game, SHADOW_DEPTH);
  draw_pieces(game, PIECE_DEPTH);
  for (u32 life = 0; life < game->lives; ++life) {
    // Three balls of 20 pixels, 32 apart, span 84, so starting 42 left of the middle centres a
    // full set.
    draw_piece(kBallArt, SCREEN_WIDTH / 2 - 42 + 32 * life, 26, kPaddleColor, PIECE_DEPTH);
  }
  draw_number("SCORE", game->score, FIELD_LEFT);
  // The leading space makes this label as long as SCORE. The last digit ends 96 + 6 * 24 - 6 = 234
  // pixels from x, flush with the field's right side.
  draw_number(" BEST", high_score, FIELD_RIGHT - 234);
  if (message) draw_message(message);
  draw_floor();
  gpu_present();
}
