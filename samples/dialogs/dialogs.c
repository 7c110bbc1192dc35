#include <guest_xam.h>

// Asks a question and a name through the system's dialogs. They are drawn only with a window and
// --gpu_plugin=xenos; otherwise they answer with their defaults.

int guest_main(void) {
  static const u16* const labels[] = {u"North", u"East", u"South"};
  u32 button;
  xam_message_box(u"Crossroads", u"Which way will you go?", 3, labels, 1, &button, 0);
  DbgPrint("button %u, %S", button, (u32)labels[button]);

  u16 name[32];
  OVERLAPPED request = {0};
  NtCreateEvent(&request.event, 0, 0, 0);
  XamShowKeyboardUI(0, 0, u"Nobody", u"Gate", u"Who goes there?", name, 32, &request);
  XamGetOverlappedResult(&request, 0, 1);
  if (request.extended_error == ERROR_CANCELLED) {
    OutputDebugStringA("no name");
  } else {
    DbgPrint("name \"%S\"", (u32)name);
  }
  return 0;
}
