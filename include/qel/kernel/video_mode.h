#pragma once

#include <qel/memory/byte_order.h>
#include <qel/types.h>

// The screen that the guest believes to be connected.

namespace qel::system {

struct X_VIDEO_MODE {
  be_u32 display_width;
  be_u32 display_height;
  be_u32 is_interlaced;
  be_u32 is_widescreen;
  be_u32 is_hi_def;
  endian_store<float> refresh_rate;
  be_u32 video_standard;
  be_u32 reserved[5];
};
static_assert(sizeof(X_VIDEO_MODE) == 48);

}  // namespace qel::system

namespace qel::kernel::xboxkrnl {

// The mode that follows from the current settings.
void VdQueryVideoMode(system::X_VIDEO_MODE* mode);

}  // namespace qel::kernel::xboxkrnl
