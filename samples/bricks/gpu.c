#include "gpu.h"

// The CPU writes each frame's packets into a command buffer, and puts one packet that calls it into
// the ring. The GPU draws into its own memory, the EDRAM; a "resolve" copies from there into a
// texture, and the display shows such a texture.

enum Register {
  RB_SURFACE_INFO = 0x2000,  // followed by RB_COLOR_INFO and RB_DEPTH_INFO
  PA_SC_SCREEN_SCISSOR_TL = 0x200E,
  PA_SC_WINDOW_SCISSOR_TL = 0x2081,
  VGT_MAX_VTX_INDX = 0x2100,
  RB_COLOR_MASK = 0x2104,
  PA_CL_VPORT_XSCALE = 0x210F,  // a scale and an offset for each of x, y and z
  RB_DEPTHCONTROL = 0x2200,     // followed by RB_BLENDCONTROL0
  PA_CL_CLIP_CNTL = 0x2204,
  PA_CL_VTE_CNTL = 0x2206,
  RB_MODECONTROL = 0x2208,
  PA_SU_VTX_CNTL = 0x2302,
  SQ_VS_CONST = 0x2307,
  RB_COPY_CONTROL = 0x2318,  // followed by the destination's base, pitch and info
  FLOAT_CONSTANTS = 0x4000,
  FETCH_CONSTANTS = 0x4800,          // texture 0, which a resolve borrows for its rectangle
  VERTEX_FETCH_0 = 0x4800 + 95 * 2,  // vf0 of the shaders
};

enum Opcode {
  DRAW_INDX = 0x22,
  IM_LOAD_IMMEDIATE = 0x2B,
  DRAW_INDX_2 = 0x36,
  INDIRECT_BUFFER = 0x3F,
  INTERRUPT = 0x54,
};

// Field values, and the words that pack them.
enum { SWAP_8_IN_16 = 1, SWAP_8_IN_32 = 2 };
enum { FORMAT_8_8_8_8 = 6, SWIZZLE_RGBA = 0x688, DIMENSION_2D = 1 };
enum { FETCH_TEXTURE = 2, FETCH_VERTEX = 3 };
enum { MODE_COLOR_AND_DEPTH = 4, MODE_COPY = 6 };
enum { TRIANGLE_LIST = 4, RECTANGLE_LIST = 8 };
enum { INDICES_IN_MEMORY = 0, AUTOMATIC_INDICES = 2 };
enum { LESS_OR_EQUAL = 3, ALWAYS = 7 };
enum { ZERO = 0, ONE = 1, SOURCE_ALPHA = 6, ONE_MINUS_SOURCE_ALPHA = 7 };
enum { VERTEX_SHADER, PIXEL_SHADER };
enum { INTERRUPT_VBLANK, INTERRUPT_PACKET };
#define PAIR(low, high) ((u32)(u16)(low) | (u32)(high) << 16)
#define PACKET_HEADER(opcode, count) (3u << 30 | PAIR((opcode) << 8, (count) - 1))
#define DRAW_INITIATOR(primitive, indices, count) PAIR((primitive) | (indices) << 6, count)
#define DEPTH_TEST_AND_WRITE(function) (1 << 1 | 1 << 2 | (function) << 4)
#define BLEND(source, destination) \
  PAIR((source) | (destination) << 8, (source) | (destination) << 8)
#define CLIP_DEPTH_FROM_0_TO_1 (1 << 19)
#define APPLY_VIEWPORT_AND_DIVIDE_BY_W (0x3F | 1 << 10)
#define PIXEL_CENTERS_AT_HALF 1
#define COPY_AND_CONVERT (1 << 20)

// An EDRAM tile has 80 x 16 pixels. The depth buffer follows the color buffer.
#define DEPTH_BASE_TILE (SCREEN_WIDTH / 80 * SCREEN_HEIGHT / 16)
#define RING_SIZE_LOG2 5
#define RING_WORDS (2u << RING_SIZE_LOG2)
#define SWAP_WORDS 64
#define MAX_QUADS 512

// Each word holds its first component in the low bits.
typedef struct {
  u32 x_y, depth_w, u_v;
  Color color;
} Vertex;

// data.S
extern const u32 quad_vertex[], quad_vertex_end[];
extern const u32 flat_pixel[], flat_pixel_end[];
extern const u32 textured_pixel[], textured_pixel_end[];

// The GPU reads only physical memory.
static struct {
  u32 ring[RING_WORDS];
  u32 commands[1024];
  Vertex vertices[4 * MAX_QUADS];
  u16 indices[6 * MAX_QUADS];
  float resolve_corners[2][6];
}* shared;

static Texture front_buffer;
static HANDLE vblank, frame_done;
static u32 ring_position, command_count, quad_count, drawn_quad_count, resolve_count;

static u32 physical(const void* address) { return MmGetPhysicalAddress((void*)address); }

static void put(const void* words, u32 count) {
  __builtin_memcpy(&shared->commands[command_count], words, count * sizeof(u32));
  command_count += count;
}

#define COUNT(type, ...) (sizeof((type[]){__VA_ARGS__}) / sizeof(type))
#define PUT(type, ...) put((type[]){__VA_ARGS__}, COUNT(type, __VA_ARGS__))
// A type-3 packet, and type-0 packets, which write consecutive registers.
#define PACKET(opcode, ...) PUT(u32, PACKET_HEADER(opcode, COUNT(u32, __VA_ARGS__)), __VA_ARGS__)
#define SET(first, ...) PUT(u32, PAIR(first, COUNT(u32, __VA_ARGS__) - 1), __VA_ARGS__)
#define SET_FLOATS(first, ...) \
  (PUT(u32, PAIR(first, COUNT(float, __VA_ARGS__) - 1)), PUT(float, __VA_ARGS__))

static void set_vertex_fetch(enum Register constant, const void* data, u32 size) {
  SET(constant, physical(data) | FETCH_VERTEX, size | SWAP_8_IN_32);
}

static void load_shader(u32 stage, const u32* code, const u32* end) {
  const u32 size = end - code;
  PUT(u32, PACKET_HEADER(IM_LOAD_IMMEDIATE, 2 + size), stage, size);
  put(code, size);
}

static void set_up_surface(void) {
  SET(RB_MODECONTROL, MODE_COLOR_AND_DEPTH);
  SET(RB_SURFACE_INFO, SCREEN_WIDTH, 0, DEPTH_BASE_TILE);
  SET(RB_COLOR_MASK, 0xF);
  SET(PA_SC_SCREEN_SCISSOR_TL, 0, PAIR(SCREEN_WIDTH, SCREEN_HEIGHT));
  SET(PA_SC_WINDOW_SCISSOR_TL, 0, PAIR(SCREEN_WIDTH, SCREEN_HEIGHT));
  SET(PA_CL_CLIP_CNTL, CLIP_DEPTH_FROM_0_TO_1);
  SET(PA_CL_VTE_CNTL, APPLY_VIEWPORT_AND_DIVIDE_BY_W);
  SET(PA_SU_VTX_CNTL, PIXEL_CENTERS_AT_HALF);
  SET_FLOATS(PA_CL_VPORT_XSCALE, SCREEN_WIDTH / 2, SCREEN_WIDTH / 2, -SCREEN_HEIGHT / 2,
             SCREEN_HEIGHT / 2, 1, 0);
}

static void set_up_vertices(void) {
  SET(VGT_MAX_VTX_INDX, 4 * MAX_QUADS - 1);
  SET(SQ_VS_CONST, 255 << 12);  // constants 0 to 255
  SET_FLOATS(FLOAT_CONSTANTS, 2.0f / SCREEN_WIDTH, -2.0f / SCREEN_HEIGHT, 1.0f / FARTHEST_DEPTH, 1,
             -1, 1, 0, 0);
  set_vertex_fetch(VERTEX_FETCH_0, shared->vertices, sizeof(shared->vertices));
  load_shader(VERTEX_SHADER, quad_vertex, quad_vertex_end);
}

static void draw_pending_quads(void) {
  const u32 count = 6 * (quad_count - drawn_quad_count);
  if (count == 0) return;
  PACKET(DRAW_INDX, 0, DRAW_INITIATOR(TRIANGLE_LIST, INDICES_IN_MEMORY, count),
         physical(&shared->indices[6 * drawn_quad_count]), count | SWAP_8_IN_16 << 30);
  drawn_quad_count = quad_count;
}

__attribute__((used)) static void on_interrupt(u32 source) {
  NtSetEvent(source == INTERRUPT_VBLANK ? vblank : frame_done, 0);
}
GUEST_ENTRY(interrupt_entry, on_interrupt);

void gpu_start(void) {
  enum { AUTO_RESET = 1 };
  NtCreateEvent(&vblank, 0, AUTO_RESET, 0);
  NtCreateEvent(&frame_done, 0, AUTO_RESET, 1);
  shared = MmAllocatePhysicalMemory(0, sizeof(*shared), PAGE_READWRITE);
  for (u32 i = 0; i < 6 * MAX_QUADS; ++i) shared->indices[i] = i / 6 * 4 + "\0\1\2\2\1\3"[i % 6];
  front_buffer = gpu_create_texture(SCREEN_WIDTH, SCREEN_HEIGHT, 1);
  VdInitializeRingBuffer(physical(shared->ring), RING_SIZE_LOG2);
  VdSetGraphicsInterruptCallback((void*)interrupt_entry, 0);
}

void gpu_wait_for_vblank(void) { NtWaitForSingleObjectEx(vblank, 0, 0, 0); }

Texture gpu_create_texture(u32 width, u32 height, int is_tiled) {
  const u32 whole_tile_rows = (height + 31) & ~31;
  Color* texels =
      MmAllocatePhysicalMemory(0, width * whole_tile_rows * sizeof(Color), PAGE_READWRITE);
  return (Texture){texels,
                   {FETCH_TEXTURE | width / 32 << 22 | (u32)is_tiled << 31,
                    physical(texels) | SWAP_8_IN_32 << 6 | FORMAT_8_8_8_8,
                    (width - 1) | (height - 1) << 13, SWIZZLE_RGBA << 1, 0, DIMENSION_2D << 9}};
}

void gpu_clear(Color top, Color bottom) {
  // The GPU has read the last frame's commands and vertices when it raises this interrupt.
  NtWaitForSingleObjectEx(frame_done, 0, 0, 0);
  command_count = quad_count = resolve_count = 0;
  set_up_surface();
  set_up_vertices();

  // A rectangle list takes three corners and finds the fourth.
  gpu_quad((Rect){0, 0, SCREEN_WIDTH, SCREEN_HEIGHT}, FARTHEST_DEPTH, (Rect){0}, top, bottom);
  drawn_quad_count = 1;
  load_shader(PIXEL_SHADER, flat_pixel, flat_pixel_end);
  SET(RB_DEPTHCONTROL, DEPTH_TEST_AND_WRITE(ALWAYS), BLEND(ONE, ZERO));
  PACKET(DRAW_INDX_2, DRAW_INITIATOR(RECTANGLE_LIST, AUTOMATIC_INDICES, 3));

  load_shader(PIXEL_SHADER, textured_pixel, textured_pixel_end);
  SET(RB_DEPTHCONTROL, DEPTH_TEST_AND_WRITE(LESS_OR_EQUAL),
      BLEND(SOURCE_ALPHA, ONE_MINUS_SOURCE_ALPHA));
}

void gpu_use_texture(const Texture* texture) {
  draw_pending_quads();
  PUT(u32, PAIR(FETCH_CONSTANTS, 6 - 1));
  put(texture->fetch, 6);
}

void gpu_quad(Rect place, i32 depth, Rect texels, Color top, Color bottom) {
  if (quad_count == MAX_QUADS) return;
  Vertex* vertex = &shared->vertices[4 * quad_count++];
  for (i32 y = 0; y < 2; ++y) {
    for (i32 x = 0; x < 2; ++x) {
      *vertex++ = (Vertex){
          PAIR(place.x + x * place.width, place.y + y * place.height), PAIR(depth, 1),
          PAIR(texels.x + x * texels.width, texels.y + y * texels.height), y ? bottom : top};
    }
  }
}

// A resolve is a rectangle that is drawn in copy mode.
void gpu_copy_rows(u32 top, u32 count, const Texture* destination) {
  draw_pending_quads();
  const float corners[6] = {0, top, SCREEN_WIDTH, top, SCREEN_WIDTH, top + count};
  float* const stored_corners = shared->resolve_corners[resolve_count++];
  __builtin_memcpy(stored_corners, corners, sizeof(corners));
  set_vertex_fetch(FETCH_CONSTANTS, stored_corners, sizeof(corners));
  // Pixels keep their position, so the base is where row 0 would be.
  SET(RB_COPY_CONTROL, COPY_AND_CONVERT,
      physical(destination->texels) - top * SCREEN_WIDTH * sizeof(Color),
      PAIR(SCREEN_WIDTH, SCREEN_HEIGHT), SWAP_8_IN_32 | FORMAT_8_8_8_8 << 7);
  SET(RB_MODECONTROL, MODE_COPY);
  PACKET(DRAW_INDX_2, DRAW_INITIATOR(RECTANGLE_LIST, AUTOMATIC_INDICES, 3));
  SET(RB_MODECONTROL, MODE_COLOR_AND_DEPTH);
}

void gpu_present(void) {
  gpu_copy_rows(0, SCREEN_HEIGHT, &front_buffer);
  const u32 address = (u32)front_buffer.texels, format = FORMAT_8_8_8_8, color_space = 0;
  const u32 width = SCREEN_WIDTH, height = SCREEN_HEIGHT;
  GUEST_CALL(VdSwap, (u32)&shared->commands[command_count], (u32)front_buffer.fetch, 0, 0, 0,
             (u32)&address, (u32)&format, (u32)&color_space, (u32)&width, (u32)&height);
  command_count += SWAP_WORDS;
  PACKET(INTERRUPT, 1 << 0);  // to processor 0

  const u32 call[] = {PACKET_HEADER(INDIRECT_BUFFER, 2), physical(shared->commands), command_count};
  for (u32 i = 0; i < 3; ++i) shared->ring[ring_position++ % RING_WORDS] = call[i];
  __asm__ volatile("sync" ::: "memory");
  guest_write_register(GPU_WRITE_POINTER, ring_position % RING_WORDS);
}
