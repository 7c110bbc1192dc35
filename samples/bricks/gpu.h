#pragma once

#include <guest.h>

// The game's graphics driver: everything that knows the GPU's registers and packets.
//
// A frame is gpu_clear, any number of quads, and gpu_present. Quads are blended by their alpha, and
// hidden by those with a smaller depth.

enum { SCREEN_WIDTH = 1280, SCREEN_HEIGHT = 720, FARTHEST_DEPTH = 16 };

// 0xAABBGGRR, the order of a texel.
typedef u32 Color;
#define RGBA(red, green, blue, alpha) ((u32)(alpha) << 24 | (blue) << 16 | (green) << 8 | (red))
#define RGB(red, green, blue) RGBA(red, green, blue, 0xFF)

// A negative height flips a rectangle.
typedef struct {
  i32 x, y, width, height;
} Rect;

typedef struct {
  Color* texels;  // by rows, unless the GPU wrote them
  u32 fetch[6];   // the texture fetch constant
} Texture;

void gpu_start(void);
void gpu_wait_for_vblank(void);

// The width is a multiple of 32. A tiled texture is for gpu_copy_rows.
Texture gpu_create_texture(u32 width, u32 height, int is_tiled);

void gpu_clear(Color top, Color bottom);
void gpu_use_texture(const Texture* texture);
void gpu_quad(Rect place, i32 depth, Rect texels, Color top, Color bottom);
// Copies what has been drawn so far into a texture as wide as the screen, at most once a frame.
// `top` is a multiple of 32. Choose the texture for further quads again afterwards.
void gpu_copy_rows(u32 top, u32 count, const Texture* destination);
void gpu_present(void);
