/*
 * Opens files by path through the kernel's calls, reads one to its end in pieces, then reads again
 * at a given offset.
 */
#include "tour.h"

static u32 open(const char* path, HANDLE* file) {
  u32 length = 0;
  while (path[length]) length++;
  /* The length leaves out the terminator, and the maximum length includes it. */
  const ANSI_STRING name = {(u16)length, (u16)(length + 1), path};
  const OBJECT_ATTRIBUTES attributes = {0, &name, OBJECT_CASE_INSENSITIVE};
  IO_STATUS status;
  return NtOpenFile(file, GENERIC_READ | SYNCHRONIZE, &attributes, &status, FILE_SHARE_READ,
                    FILE_SYNCHRONOUS);
}

void show_files(void) {
  HANDLE file;
  SAY("files: a missing one gives %08X", open("game:\\tour\\nothing.txt", &file));
  SAY("files: opening gives %08X", open("GAME:\\Tour\\WORDS.txt", &file));

  char text[8];
  IO_STATUS status;
  /* Seven bytes at most are read, so that text[status.information] stays inside the buffer. */
  while (NtReadFile(file, 0, 0, 0, &status, text, sizeof(text) - 1, 0) == 0) {
    text[status.information] = 0;
    SAY("files: read '%s'", text);
  }
  SAY("files: at the end reading gives %08X", status.status);

  const u64 third_word = 8;
  NtReadFile(file, 0, 0, 0, &status, text, 5, &third_word);
  text[5] = 0;
  SAY("files: from byte 8 on '%s'", text);
  SAY("files: closing gives %d", NtClose(file));
}
