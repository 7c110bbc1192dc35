#pragma once

#include "game.h"

void screen_start(void);
// `message` is in capitals, or null.
void screen_draw(const Game* game, u32 high_score, const char* message);
