/*
 * Each query prints its own result. The task and the media player work through shared memory: an
 * event tells show_task that the task has run, and the player's messages all name the same
 * storage.
 */
#include <guest_xam.h>

// What a title learns from the system library: who and where it is, notifications, a task, a date,
// and the state of the media player.

static void print_notifications(const char* cause, HANDLE listener) {
  // Takes notifications until the queue is empty. The 0 asks for any id, so what is left from an
  // earlier cause would be printed under this one.
  u32 id, data;
  while (XNotifyGetNext(listener, 0, &id, &data)) DbgPrint("%s: %X = %u", (u32)cause, id, data);
}

static HANDLE task_done;

void run_task(const char* message) {
  DbgPrint("the task says %s", (u32)message);
  NtSetEvent(task_done, 0);
}
GUEST_ENTRY(task_entry, run_task);

static void show_task(void) {
  HANDLE task;
  // The event has to exist before the task is scheduled, since run_task sets it.
  NtCreateEvent(&task_done, 0, 0, 0);
  XamTaskSchedule(task_entry, "hello", 0, &task);
  NtWaitForSingleObjectEx(task_done, 1, 0, 0);
}

static void show_media_player(void) {
  enum { TITLE = 2, SONGS = 2 };
  // Each song has nine text pointers. The seven that aren't given are null.
  static const u16* const songs[SONGS][9] = {{u"one.wma", u"One"}, {u"two.wma", u"Two"}};
  static u8 storage[4 + 128 * SONGS];
  const u32 create[] = {TITLE, (u32)storage, sizeof(storage), (u32)songs, SONGS, 0, 0, 0, 0};
  XMsgInProcessCall(XAPP_MEDIA_PLAYER, 0x7000D, create, sizeof(create));

  static const struct {
    const char* name;
    u32 message;
  } steps[] = {{"play", 0x70002},
               {"pause", 0x70005},
               {"continue", 0x70003},
               {"next", 0x70006},
               {"delete", 0x70013}};
  const HANDLE listener = xam_create_listener(XNOTIFY_MEDIA_PLAYER);
  // Title and storage address are the same as in the create message, so the steps act on that song
  // list.
  const u32 playlist[] = {TITLE, (u32)storage, 0};
  for (u32 i = 0; i < sizeof(steps) / sizeof(steps[0]); i++) {
    XMsgStartIORequest(XAPP_MEDIA_PLAYER, steps[i].message, 0, playlist, sizeof(playlist));
    print_notifications(steps[i].name, listener);
  }
}

int guest_main(void) {
  u16 text[16];
  DbgPrint("title %08X", XamGetCurrentTitleId());
  XamGetLanguageLocaleString(XGetLanguage(), XamGetLocale(), 16, text);
  DbgPrint("locale %S", (u32)text);
  print_notifications("start-up", xam_create_listener(XNOTIFY_SYSTEM));
  print_notifications("second listener", xam_create_listener(XNOTIFY_SYSTEM));
  show_task();
  // The number counts 100 ns steps since 1601, which makes 147883.5 days.
  xam_format_date(127771344000000000ull, text, 16);  // 22 November 2005, 12:00 UTC
  DbgPrint("date %S", (u32)text);
  show_media_player();
  return 0;
}
