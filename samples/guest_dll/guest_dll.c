#include <guest.h>

// Loads a library, calls it and unloads it, twice. The second time its variables have their initial
// values again.

static char text[] = "3 * 5 + 1 = 00";

int guest_main(void) {
  for (int i = 0; i < 2; i++) {
    HANDLE library;
    int (*triple)(int);
    if (XexLoadImage("numbers.xex", 0, 0, &library)) return 1;
    if (XexGetProcedureAddress(library, 1, (void**)&triple)) return 2;
    const int result = triple(5);
    text[12] = (char)('0' + result / 10);
    text[13] = (char)('0' + result % 10);
    OutputDebugStringA(text);
    if (XexUnloadImage(library)) return 3;
  }
  return 0;
}
