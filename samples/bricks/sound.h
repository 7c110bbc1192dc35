#pragma once

#include <guest.h>

// Two voices, mixed in a render client: a beep that is computed, and a chime that the console's XMA
// decoder unpacks. Without a sound system, these do nothing.

void sound_start(void);
void sound_stop(void);
void sound_beep(u32 hertz, u32 milliseconds);
void sound_play_chime(void);
