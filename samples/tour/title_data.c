#include "tour.h"

// The game finds its own title data, which achievements.S packs into it.
void show_title_data(void) {
  const char* data;
  u32 size;
  const u32 status =
      XexGetModuleSection(*XexExecutableModuleHandle, "51454C01", (void**)&data, &size);
  if (status) {
    SAY("title data: missing, %08X", status);
    return;
  }
  SAY("title data: %.4s", data);
}
