#pragma once

#include <qel/cvar.h>

// Settings of the DXBC translator, defined in dxbc_translator.cpp.
QEL_DECLARE_FLAG(bool, dxbc_switch);
QEL_DECLARE_FLAG(bool, dxbc_source_map);
QEL_DECLARE_FLAG(bool, draw_resolution_scaled_texture_offsets);
