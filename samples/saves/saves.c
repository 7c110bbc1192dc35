/*
 * The run count is kept in a profile setting. guest_main reads it, adds one, and derives the
 * thumbnail's digit, the stored setting and the achievement's number from it. Packages are listed
 * before write_save so that they show the earlier state, but achievements are listed after the
 * unlocking.
 */
#include <guest_xam.h>

// Every run prints what earlier runs stored and what content is installed. Then it stores a save
// with a thumbnail, a profile setting and an achievement of its own.

static const XCONTENT_DATA slot = {
    XCONTENT_HARD_DISK, XCONTENT_SAVED_GAME, u"First slot", "slot1", {0}};

static void print_package(const XCONTENT_DATA* content) {
  char text[64] = {0};
  u32 size;
  XamContentCreate(0, "package", content, OPEN_EXISTING, 0, 0, 0);
  const HANDLE file =
      CreateFileA("package:\\data\\story.txt", GENERIC_READ, 0, 0, OPEN_EXISTING, 0, 0);
  // Reading at most 63 bytes into the zeroed buffer leaves a terminator for %s.
  ReadFile(file, text, sizeof(text) - 1, &size, 0);
  CloseHandle(file);
  XamContentClose("package", 0);
  DbgPrint("%s \"%S\": %s", (u32)content->file_name, (u32)content->display_name, (u32)text);

  char thumbnail[64] = {0};
  size = sizeof(thumbnail) - 1;
  if (XamContentGetThumbnail(0, content, thumbnail, &size, 0) == 0) {
    DbgPrint("its thumbnail: %s", (u32)thumbnail);
  }
}

static void print_packages(u32 type) {
  HANDLE enumerator;
  XCONTENT_DATA content;
  // The enumerator hands out one item at a time because `content` has room for just one. Any
  // status but 0 ends the loop.
  XamContentCreateEnumerator(0, 0, type, 0, 1, 0, &enumerator);
  while (XamEnumerate(enumerator, 0, &content, sizeof(content), 0, 0) == 0) print_package(&content);
  NtClose(enumerator);
}

static void print_achievements(void) {
  HANDLE enumerator;
  XACHIEVEMENT_BUFFER item;
  xam_list_achievements(&enumerator);
  while (XamEnumerate(enumerator, 0, &item, sizeof(item), 0, 0) == 0) {
    if (!(item.details.flags & XACHIEVEMENT_UNLOCKED)) continue;
    DbgPrint("\"%S\" unlocked at %08X%08X", (u32)item.details.label, item.details.unlock_time_high,
             item.details.unlock_time_low);
  }
  NtClose(enumerator);
}

// Returns 0 when the setting can't be read or has no source, so that the first run is number 1.
static u32 read_run_count(void) {
  static XUSER_SETTING_BUFFER buffer;
  if (xam_read_setting(XPROFILE_TITLE_SETTING, &buffer) != 0 || !buffer.setting.source) return 0;
  return *(const u32*)buffer.setting.data;
}

// Opens the package asynchronously, as games do.
static void write_save(void) {
  static const char story[] = "once upon a time";
  OVERLAPPED request = {0};
  u32 disposition, size;
  NtCreateEvent(&request.event, 0, 0, 0);
  XamContentCreate(0, "save", &slot, OPEN_ALWAYS, 0, 0, &request);
  // The last argument makes the call wait for the request. The disposition arrives only here, so
  // this has to come before the test of it.
  const u32 result = XamGetOverlappedResult(&request, &disposition, 1);
  DbgPrint("%s the save: %u", (u32)(disposition == XCONTENT_CREATED ? "creating" : "opening"),
           result);
  // The story is written only into a new package. CREATE_NEW would fail on the file of an earlier
  // run.
  if (disposition == XCONTENT_CREATED) {
    CreateDirectoryA("save:\\data", 0);
    const HANDLE file =
        CreateFileA("save:\\data\\story.txt", GENERIC_WRITE, 0, 0, CREATE_NEW, 0, 0);
    WriteFile(file, story, sizeof(story) - 1, &size, 0);
    CloseHandle(file);
  }
  XamContentClose("save", 0);
}

int guest_main(void) {
  const u32 run = read_run_count() + 1;
  DbgPrint("run %u", run);
  print_packages(XCONTENT_SAVED_GAME);
  print_packages(XCONTENT_MARKETPLACE);

  write_save();
  char picture[] = "picture ?";
  // Index 8 is the question mark. Run 12 gives "picture 2", stored as 9 bytes without the
  // terminator.
  picture[8] = '0' + run % 10;
  DbgPrint("writing the thumbnail: %u", XamContentSetThumbnail(0, &slot, picture, 9, 0));
  DbgPrint("writing the setting: %u", xam_write_setting(XPROFILE_TITLE_SETTING, &run, sizeof(run)));
  xam_unlock_achievement(run);
  print_achievements();
  return 0;
}
