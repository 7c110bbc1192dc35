#pragma once

#include <guest.h>

// The parts of the tour, one source file each. They print their results.

void show_registers(void);
void show_vectors(void);
void show_files(void);
void show_threads(void);
void show_jumps(void);
void show_classes(void);
void show_switches(void);
void show_guards(void);
void show_hidden(void);
void show_title_data(void);

// SAY(format, up to four numbers or texts)
#define SAY(...) SAY_FOUR(__VA_ARGS__, 0, 0, 0, 0)
#define SAY_FOUR(format, a, b, c, d, ...) DbgPrint(format, (u32)(a), (u32)(b), (u32)(c), (u32)(d))
