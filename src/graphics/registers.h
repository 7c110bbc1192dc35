/*
 * Names the bit fields of 32-bit GPU registers. Each union overlays the raw `value` with a struct
 * of bit-fields, and its kIndex or kIndices tells RegisterFile where to read it. Unnamed fields
 * hold the gaps, so removing or resizing one shifts everything after it. The layouts rely on the
 * compiler placing bit-fields from the lowest bit up, as the usual little-endian ABIs do. Fields
 * declared i32 are sign-extended when read.
 */
#pragma once

#include <qel/graphics/xenos.h>

#include "graphics/register_indices.h"

// The layouts of the registers that have fields, lowest bit first. Read one with
// `registers.Get<reg::RB_SURFACE_INFO>().surface_pitch`.
namespace qel::graphics::reg {

union COHER_STATUS_HOST {
  static constexpr Index kIndex = kCOHER_STATUS_HOST;
  u32 value;
  struct {
    // With bits 0 to 23 skipped, the cache flags are 0x01000000 and 0x02000000, and `pending` is
    // the top bit, 0x80000000.
    u32 : 24;
    u32 vertex_cache : 1;
    u32 texture_cache : 1;
    u32 : 5;
    u32 pending : 1;
  };
};

// One component of an entry of the piecewise-linear gamma ramp.
union DC_LUT_PWL_DATA {
  static constexpr Index kIndex = kDC_LUT_PWL_DATA;
  u32 value;
  struct {
    // A value of 0x00400100 holds base 0x100 and delta 0x40.
    u32 base : 16;
    u32 delta : 16;
  };
};

// An entry of the 256-entry gamma ramp.
union DC_LUT_30_COLOR {
  static constexpr Index kIndex = kDC_LUT_30_COLOR;
  u32 value;
  struct {
    // Blue is lowest, so full red alone is 0x3FF00000 and full white 0x3FFFFFFF.
    u32 blue : 10;
    u32 green : 10;
    u32 red : 10;
  };
};

union DC_LUT_WRITE_EN_MASK {
  static constexpr Index kIndex = kDC_LUT_WRITE_EN_MASK;
  u32 value;
  struct {
    // Same order as in the ramp entry: 4 enables red alone and 7 all three components.
    // RB_COLOR_MASK runs the other way, with red lowest.
    u32 blue : 1;
    u32 green : 1;
    u32 red : 1;
  };
};

union RB_SURFACE_INFO {
  static constexpr Index kIndex = kRB_SURFACE_INFO;
  u32 value;
  struct {
    u32 surface_pitch : 14;  // in pixels
    u32 : 2;
    xenos::MsaaSamples msaa_samples : 2;
  };
};

// Also the layout of the other three color targets.
union RB_COLOR_INFO {
  static constexpr Index kIndex = kRB_COLOR_INFO;
  static constexpr Index kIndices[] = {kRB_COLOR_INFO, kRB_COLOR1_INFO, kRB_COLOR2_INFO,
                                       kRB_COLOR3_INFO};
  u32 value;
  struct {
    // Eleven bits reach tiles 0 to 2047.
    u32 color_base : 11;  // in EDRAM tiles
    u32 : 5;
    xenos::ColorRenderTargetFormat color_format : 4;
    // Signed, from -32 to 31: the raw bits 0x3F read as -1.
    i32 color_exp_bias : 6;
  };
};

union RB_DEPTH_INFO {
  static constexpr Index kIndex = kRB_DEPTH_INFO;
  u32 value;
  struct {
    u32 depth_base : 11;  // in EDRAM tiles
    u32 : 5;
    xenos::DepthRenderTargetFormat depth_format : 1;
  };
};

union PA_SC_SCREEN_SCISSOR_TL {
  static constexpr Index kIndex = kPA_SC_SCREEN_SCISSOR_TL;
  u32 value;
  struct {
    // Signed 15-bit coordinates run from -16384 to 16383, so raw 0x7FFF is -1, not the right edge
    // of a large target.
    i32 x : 15;
    u32 : 1;
    i32 y : 15;
  };
};

union PA_SC_SCREEN_SCISSOR_BR {
  static constexpr Index kIndex = kPA_SC_SCREEN_SCISSOR_BR;
  u32 value;
  struct {
    i32 x : 15;
    u32 : 1;
    i32 y : 15;
  };
};

union PA_SC_WINDOW_OFFSET {
  static constexpr Index kIndex = kPA_SC_WINDOW_OFFSET;
  u32 value;
  struct {
    // A y offset of -256 is stored as 0x7F00 in bits 16 to 30, which makes the whole value
    // 0x7F000000 when x is 0.
    i32 x : 15;
    u32 : 1;
    i32 y : 15;
  };
};

union PA_SC_WINDOW_SCISSOR_TL {
  static constexpr Index kIndex = kPA_SC_WINDOW_SCISSOR_TL;
  u32 value;
  struct {
    // Unlike the screen scissor, these coordinates are unsigned, from 0 to 16383.
    u32 x : 14;
    u32 : 2;
    u32 y : 14;
    u32 : 1;
    // The bottom-right register has no such bit, so code that handles either corner must look
    // here.
    u32 window_offset_disable : 1;
  };
};

union PA_SC_WINDOW_SCISSOR_BR {
  static constexpr Index kIndex = kPA_SC_WINDOW_SCISSOR_BR;
  u32 value;
  struct {
    u32 x : 14;
    u32 : 2;
    u32 y : 14;
  };
};

union VGT_MAX_VTX_INDX {
  static constexpr Index kIndex = kVGT_MAX_VTX_INDX;
  u32 value;
  struct {
    u32 index : 24;
  };
};

union VGT_MIN_VTX_INDX {
  static constexpr Index kIndex = kVGT_MIN_VTX_INDX;
  u32 value;
  struct {
    u32 index : 24;
  };
};

union VGT_INDX_OFFSET {
  static constexpr Index kIndex = kVGT_INDX_OFFSET;
  u32 value;
  struct {
    // Unsigned, so -1 modulo 2^24 reads as 0xFFFFFF. Adding it to index 5 gives 0x1000004, which
    // becomes 4 only when cut back to 24 bits.
    u32 offset : 24;
  };
};

union VGT_MULTI_PRIM_IB_RESET_INDX {
  static constexpr Index kIndex = kVGT_MULTI_PRIM_IB_RESET_INDX;
  u32 value;
  struct {
    // The register holds no more than 24 bits, so a 32-bit guest index can match it only if its
    // top byte is ignored.
    u32 index : 24;
  };
};

// Bit 0 of each mask is red, bit 3 alpha.
union RB_COLOR_MASK {
  static constexpr Index kIndex = kRB_COLOR_MASK;
  u32 value;
  struct {
    // Target n starts at bit 4 * n: 0x000F writes all of target 0, and 0x8000 only the alpha of
    // target 3.
    u32 target0 : 4;
    u32 target1 : 4;
    u32 target2 : 4;
    u32 target3 : 4;
  };
};

// Also the layout of RB_STENCILREFMASK_BF.
union RB_STENCILREFMASK {
  static constexpr Index kIndex = kRB_STENCILREFMASK;
  u32 value;
  struct {
    // For example, 0x00FF0F01 has reference 1, read mask 0x0F and write mask 0xFF.
    u32 reference : 8;
    u32 read_mask : 8;
    u32 write_mask : 8;
  };
};

union SQ_PROGRAM_CNTL {
  static constexpr Index kIndex = kSQ_PROGRAM_CNTL;
  u32 value;
  struct {
    // A stored 0 means one register and 63 means 64, so there is no way to express none.
    u32 vs_num_reg : 6;  // minus 1
    u32 : 2;
    u32 ps_num_reg : 6;  // minus 1
    u32 : 4;
    u32 param_gen : 1;
    u32 : 1;
    u32 vs_export_count : 4;  // minus 1
    xenos::VertexShaderExportMode vs_export_mode : 3;
  };
};

union SQ_CONTEXT_MISC {
  static constexpr Index kIndex = kSQ_CONTEXT_MISC;
  u32 value;
  struct {
    u32 : 2;
    xenos::SampleControl sample_control : 2;
    u32 : 4;
    u32 param_gen_pos : 8;
  };
};

union SQ_INTERPOLATOR_CNTL {
  static constexpr Index kIndex = kSQ_INTERPOLATOR_CNTL;
  u32 value;
  struct {
    u32 param_shade : 16;
    // Interpolator n has bit n, so 0x0005 picks interpolators 0 and 2.
    u32 sampling_pattern : 16;  // a set bit samples that interpolator at the center
  };
};

union VGT_DMA_SIZE {
  static constexpr Index kIndex = kVGT_DMA_SIZE;
  u32 value;
  struct {
    // The byte length also needs index_size from VGT_DRAW_INITIATOR: six indices take 12 bytes at
    // 16 bits and 24 bytes at 32 bits.
    u32 num_words : 24;  // indices, whatever their size
    u32 : 6;
    xenos::Endian swap_mode : 2;
  };
};

union VGT_DRAW_INITIATOR {
  static constexpr Index kIndex = kVGT_DRAW_INITIATOR;
  u32 value;
  struct {
    xenos::PrimitiveType prim_type : 6;
    xenos::SourceSelect source_select : 2;
    xenos::MajorMode major_mode : 2;
    u32 : 1;
    xenos::IndexFormat index_size : 1;
    u32 : 4;
    // The count fills the upper half of the register, so it stops at 65535, whereas VGT_DMA_SIZE
    // has 24 bits for its own.
    u32 num_indices : 16;
  };
};

union RB_DEPTHCONTROL {
  static constexpr Index kIndex = kRB_DEPTHCONTROL;
  u32 value;
  struct {
    u32 stencil_enable : 1;
    u32 z_enable : 1;
    u32 z_write_enable : 1;
    u32 : 1;
    xenos::CompareFunction z_func : 3;
    u32 backface_enable : 1;
    xenos::CompareFunction stencil_func : 3;
    xenos::StencilOp stencil_fail : 3;
    xenos::StencilOp stencil_z_pass : 3;
    xenos::StencilOp stencil_z_fail : 3;
    // The back-face fields repeat the order of the front ones 12 bits higher: stencil_func starts
    // at bit 8, and this one at bit 20.
    xenos::CompareFunction stencil_func_bf : 3;
    xenos::StencilOp stencil_fail_bf : 3;
    xenos::StencilOp stencil_z_pass_bf : 3;
    xenos::StencilOp stencil_z_fail_bf : 3;
  };
};

// The layout of RB_BLENDCONTROL0 to RB_BLENDCONTROL3.
union RB_BLENDCONTROL {
  // There is no kIndex, so Get without an index does not compile for this type; GetBlendControl
  // picks the register by target.
  static constexpr Index kIndices[] = {kRB_BLENDCONTROL0, kRB_BLENDCONTROL1, kRB_BLENDCONTROL2,
                                       kRB_BLENDCONTROL3};
  u32 value;
  struct {
    xenos::BlendFactor color_src : 5;
    xenos::BlendOp color_op : 3;
    xenos::BlendFactor color_dest : 5;
    u32 : 3;
    // The alpha half mirrors the color half 16 bits higher.
    xenos::BlendFactor alpha_src : 5;
    xenos::BlendOp alpha_op : 3;
    xenos::BlendFactor alpha_dest : 5;
  };
};

union RB_COLORCONTROL {
  static constexpr Index kIndex = kRB_COLORCONTROL;
  u32 value;
  struct {
    xenos::CompareFunction alpha_func : 3;
    u32 alpha_test_enable : 1;
    u32 alpha_to_mask_enable : 1;
    u32 : 19;
    // If the lowest pair is taken as offset 0, 0xE4 holds the offsets 0, 1, 2 and 3.
    u32 alpha_to_mask_offsets : 8;  // four 2-bit dither offsets
  };
};

union PA_CL_CLIP_CNTL {
  static constexpr Index kIndex = kPA_CL_CLIP_CNTL;
  u32 value;
  struct {
    // Plane n has bit n, so 0x3F enables all six.
    u32 ucp_enable : 6;  // one bit for each user clip plane
    u32 : 8;
    u32 point_sprite_ucp_mode : 2;  // how the planes apply to point sprites
    u32 clip_disable : 1;
    u32 ucp_cull_only : 1;
    u32 : 1;
    u32 dx_clip_space : 1;  // depth from 0 to w rather than from -w to w
    u32 : 1;
    u32 vtx_kill_or : 1;
  };
};

union PA_SU_SC_MODE_CNTL {
  static constexpr Index kIndex = kPA_SU_SC_MODE_CNTL;
  u32 value;
  struct {
    // The two cull bits are independent, and both may be set, which leaves no front or back faces
    // to draw.
    u32 cull_front : 1;
    u32 cull_back : 1;
    u32 front_is_clockwise : 1;
    xenos::PolygonMode poly_mode : 2;
    xenos::PolygonType poly_type_front : 3;
    xenos::PolygonType poly_type_back : 3;
    u32 poly_offset_front_enable : 1;
    u32 poly_offset_back_enable : 1;
    u32 poly_offset_para_enable : 1;  // points and lines
    u32 : 2;
    u32 vtx_window_offset_enable : 1;
    u32 : 4;
    // Applies to the index in VGT_MULTI_PRIM_IB_RESET_INDX.
    u32 primitive_reset_enable : 1;
  };
};

union PA_CL_VTE_CNTL {
  static constexpr Index kIndex = kPA_CL_VTE_CNTL;
  u32 value;
  struct {
    // The six scale and offset bits together are 0x3F. A value of 0x43F adds vtx_w0_fmt, for
    // positions not yet divided by w.
    u32 x_scale_enable : 1;
    u32 x_offset_enable : 1;
    u32 y_scale_enable : 1;
    u32 y_offset_enable : 1;
    u32 z_scale_enable : 1;
    u32 z_offset_enable : 1;
    u32 : 2;
    u32 vtx_xy_fmt : 1;  // x and y are already divided by w
    u32 vtx_z_fmt : 1;   // z is already divided by w
    u32 vtx_w0_fmt : 1;  // the shader exports w rather than 1 / w
  };
};

union RB_MODECONTROL {
  static constexpr Index kIndex = kRB_MODECONTROL;
  u32 value;
  struct {
    xenos::EdramMode edram_mode : 3;
  };
};

// Half sizes in 1/16 pixels.
union PA_SU_POINT_SIZE {
  static constexpr Index kIndex = kPA_SU_POINT_SIZE;
  u32 value;
  struct {
    // A raw 8 is half a pixel, so the point is one pixel high; the full size is the raw value
    // divided by 8.
    u32 height : 16;
    u32 width : 16;
  };
};

// Half sizes in 1/16 pixels.
union PA_SU_POINT_MINMAX {
  static constexpr Index kIndex = kPA_SU_POINT_MINMAX;
  u32 value;
  struct {
    // For example, 0x20000008 limits full sizes to between 1 and 1024 pixels.
    u32 min_size : 16;
    u32 max_size : 16;
  };
};

union VGT_OUTPUT_PATH_CNTL {
  static constexpr Index kIndex = kVGT_OUTPUT_PATH_CNTL;
  u32 value;
  struct {
    xenos::OutputPath path_select : 2;
  };
};

union VGT_HOS_CNTL {
  static constexpr Index kIndex = kVGT_HOS_CNTL;
  u32 value;
  struct {
    xenos::TessellationMode tess_mode : 2;
  };
};

union PA_SC_VIZ_QUERY {
  static constexpr Index kIndex = kPA_SC_VIZ_QUERY;
  u32 value;
  struct {
    u32 enable : 1;
    // Six bits give ids 0 to 63: the value 0x0B is an enabled query with id 5.
    u32 id : 6;
    u32 kill_pixels : 1;
  };
};

union PA_SU_VTX_CNTL {
  static constexpr Index kIndex = kPA_SU_VTX_CNTL;
  u32 value;
  struct {
    xenos::PixelCenter pix_center : 1;
  };
};

// The float constants that a stage sees. Also the layout of SQ_PS_CONST.
union SQ_VS_CONST {
  static constexpr Index kIndex = kSQ_VS_CONST;
  u32 value;
  struct {
    u32 base : 9;
    u32 : 3;
    // The size starts at bit 12, after a gap: 0x000FF100 has base 256 and size 255.
    u32 size : 9;
  };
};

union RB_COPY_CONTROL {
  static constexpr Index kIndex = kRB_COPY_CONTROL;
  u32 value;
  struct {
    u32 copy_src_select : 3;  // a color target, or depth from 4 up
    u32 : 1;
    xenos::CopySampleSelect copy_sample_select : 3;
    u32 : 1;
    // The clear bits are separate from the source selection, so 0x300 asks for both clears
    // whatever is copied.
    u32 color_clear_enable : 1;
    u32 depth_clear_enable : 1;
    u32 : 10;
    xenos::CopyCommand copy_command : 2;
  };
};

union RB_COPY_DEST_PITCH {
  static constexpr Index kIndex = kRB_COPY_DEST_PITCH;
  u32 value;
  struct {
    // For example, 0x02D00500 is a pitch of 1280 and a height of 720.
    u32 pitch : 14;
    u32 : 2;
    u32 height : 14;
  };
};

union RB_COPY_DEST_INFO {
  static constexpr Index kIndex = kRB_COPY_DEST_INFO;
  u32 value;
  struct {
    // One bit wider than the swap mode in VGT_DMA_SIZE, and of another enum, so the two are not
    // interchangeable.
    xenos::Endian128 endian : 3;
    u32 is_array : 1;
    u32 slice : 3;
    xenos::TextureFormat format : 6;
    u32 num_format : 3;
    // Signed like color_exp_bias, from -32 to 31.
    i32 exp_bias : 6;
    u32 : 2;
    u32 red_blue_swap : 1;
  };
};

}  // namespace qel::graphics::reg
