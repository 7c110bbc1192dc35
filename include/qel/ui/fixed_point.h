#pragma once

#include <qel/types.h>

namespace qel::ui {

// Converts to the rasterizer's 16.8 fixed point: to nearest, ties to even, saturating; NaN becomes
// 0.
i32 FloatToD3D11Fixed16p8(float value);

}  // namespace qel::ui
