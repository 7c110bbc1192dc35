#pragma once

#include <guest.h>

// The system library, for guest programs in C. Most calls return an error number, 0 for success. A
// call with an OVERLAPPED record returns ERROR_IO_PENDING and stores its result there. Wide text is
// written u"like this". Only achievements need a title id (--title-id).
//
// A function that needs GUEST_CALL is declared without parameters, and has a wrapper below it.

#define ERROR_PATH_NOT_FOUND 3u
#define ERROR_NO_MORE_FILES 18u
#define ERROR_INSUFFICIENT_BUFFER 122u
#define ERROR_IO_INCOMPLETE 996u
#define ERROR_IO_PENDING 997u
#define ERROR_DEVICE_NOT_CONNECTED 1167u
#define ERROR_CANCELLED 1223u

// ERROR_IO_INCOMPLETE while the request is pending. `wait` waits for it.
u32 XamGetOverlappedResult(OVERLAPPED* overlapped, u32* length, u32 wait);

// The title, the user and the locale.
u32 XamGetCurrentTitleId(void);
u32 XamUserGetName(u32 user, char* name, u32 capacity);
u32 XGetLanguage(void);
u32 XamGetLocale(void);
u32 XamGetLanguageLocaleString(u32 language, u32 locale, u32 capacity, u16* text);
void XamFormatDateString(void);
static inline void xam_format_date(u64 file_time, u16* text, u32 capacity) {
  GUEST_CALL(XamFormatDateString, 0, file_time, (u32)text, capacity);
}

// Runs `routine(message)` on a new thread. The routine must be a GUEST_ENTRY.
u32 XamTaskSchedule(void* routine, void* message, u32* unused, HANDLE* task);

// Notifications. A `match_id` of 0 takes the oldest.
#define XNOTIFY_SYSTEM 0x01u
#define XNOTIFY_MEDIA_PLAYER 0x20u
#define XN_SYS_UI 9u
u32 XNotifyGetNext(HANDLE listener, u32 match_id, u32* id, u32* data);
void XamNotifyCreateListener(void);
static inline HANDLE xam_create_listener(u64 areas) {
  return GUEST_CALL(XamNotifyCreateListener, areas, 10);
}

// Content. While a package is open under the root name "save", its files are "save:\NAME".
#define XCONTENT_HARD_DISK 1u
#define XCONTENT_SAVED_GAME 1u
#define XCONTENT_MARKETPLACE 2u
typedef struct {
  u32 device_id;
  u32 content_type;
  u16 display_name[128];
  char file_name[42];
  u8 padding[2];
} XCONTENT_DATA;
// `mode` is CREATE_ALWAYS or OPEN_EXISTING as for a file, or one of these.
#define CREATE_NEW 1u
#define OPEN_ALWAYS 4u
#define TRUNCATE_EXISTING 5u
// What `disposition` receives.
#define XCONTENT_CREATED 1u
#define XCONTENT_OPENED 2u
u32 XamContentCreate(u32 user, const char* root_name, const XCONTENT_DATA* content, u32 mode,
                     u32* disposition, u32* unused, OVERLAPPED* overlapped);
u32 XamContentClose(const char* root_name, OVERLAPPED* overlapped);
u32 CreateDirectoryA(const char* path, void* security);
u32 XamContentDelete(u32 user, const XCONTENT_DATA* content, OVERLAPPED* overlapped);
u32 XamContentSetThumbnail(u32 user, const XCONTENT_DATA* content, const void* png, u32 size,
                           OVERLAPPED* overlapped);
u32 XamContentGetThumbnail(u32 user, const XCONTENT_DATA* content, void* png, u32* size,
                           OVERLAPPED* overlapped);
// XamEnumerate then returns up to `count` XCONTENT_DATA at a time. Close the handle with NtClose.
u32 XamContentCreateEnumerator(u32 user, u32 device_id, u32 content_type, u32 flags, u32 count,
                               u32* buffer_size, HANDLE* enumerator);

// Profile settings. A title has three of its own, this id and the two below it.
#define XPROFILE_TITLE_SETTING 0x63E83FFFu
#define XPROFILE_TITLE_SETTING_SIZE 1000
#define XPROFILE_TYPE_BINARY 6
typedef struct {
  u32 source;  // 0: not set
  u32 unused_04;
  u64 user;
  u32 id;
  u32 unused_14;
  u8 type;
  u8 unused_19[7];
  u32 size;  // or the value of a number
  const void* data;
} XUSER_PROFILE_SETTING;
// What reading one setting returns.
typedef struct {
  u32 count;
  XUSER_PROFILE_SETTING* settings;
  XUSER_PROFILE_SETTING setting;
  u8 data[XPROFILE_TITLE_SETTING_SIZE];
} XUSER_SETTING_BUFFER;
u32 XamUserWriteProfileSettings(u32 title_id, u32 user, u32 count,
                                const XUSER_PROFILE_SETTING* settings, OVERLAPPED* overlapped);
static inline u32 xam_write_setting(u32 id, const void* data, u32 size) {
  const XUSER_PROFILE_SETTING setting = {
      .id = id, .type = XPROFILE_TYPE_BINARY, .size = size, .data = data};
  return XamUserWriteProfileSettings(0, 0, 1, &setting, 0);
}
void XamUserReadProfileSettings(void);
static inline u32 xam_read_setting(u32 id, XUSER_SETTING_BUFFER* buffer) {
  u32 size = sizeof(*buffer);
  return GUEST_CALL(XamUserReadProfileSettings, 0, 0, 0, 0, 1, (u32)&id, (u32)&size, (u32)buffer);
}

// Messages to the system apps.
#define XAPP_MEDIA_PLAYER 0xFAu
#define XAPP_XGI 0xFBu
u32 XMsgInProcessCall(u32 app, u32 message, const void* record, u32 size);
u32 XMsgStartIORequest(u32 app, u32 message, OVERLAPPED* overlapped, const void* record, u32 size);

// Achievements. They are described in the image; see samples/tour/achievements.S.
static inline u32 xam_unlock_achievement(u32 id) {
  const u32 user_and_id[] = {0, id};
  const u32 record[] = {1, (u32)user_and_id};
  return XMsgStartIORequest(XAPP_XGI, 0xB0008, 0, record, sizeof(record));
}
#define XACHIEVEMENT_UNLOCKED 0x00020000u
typedef struct {
  u32 id;
  const u16* label;
  const u16* description;
  const u16* unachieved;
  u32 image_id;
  u32 gamerscore;
  u32 unlock_time_low;
  u32 unlock_time_high;
  u32 flags;
} XACHIEVEMENT_DETAILS;
// What XamEnumerate returns for an enumerator of xam_list_achievements.
typedef struct {
  XACHIEVEMENT_DETAILS details;
  u16 texts[232];
} XACHIEVEMENT_BUFFER;
void XamUserCreateAchievementEnumerator(void);
// Lists them one at a time, with all their texts.
static inline u32 xam_list_achievements(HANDLE* enumerator) {
  u32 size;
  return GUEST_CALL(XamUserCreateAchievementEnumerator, 0, 0, 0, 7, 0, 1, (u32)&size,
                    (u32)enumerator);
}

// System dialogs. Without a window they answer with their defaults.
u32 XamIsUIActive(void);
void XamShowMessageBoxUI(void);
static inline u32 xam_message_box(const u16* title, const u16* text, u32 button_count,
                                  const u16* const* labels, u32 default_button, u32* button,
                                  OVERLAPPED* overlapped) {
  return GUEST_CALL(XamShowMessageBoxUI, 0, (u32)title, (u32)text, button_count, (u32)labels,
                    default_button, 0, (u32)button, (u32)overlapped);
}
// Cancelling shows only as the extended error ERROR_CANCELLED of an overlapped record.
u32 XamShowKeyboardUI(u32 user, u32 flags, const u16* default_text, const u16* title,
                      const u16* description, u16* text, u32 capacity, OVERLAPPED* overlapped);

// Controllers.
#define XINPUT_DPAD_UP 0x0001u
#define XINPUT_DPAD_DOWN 0x0002u
#define XINPUT_DPAD_LEFT 0x0004u
#define XINPUT_DPAD_RIGHT 0x0008u
#define XINPUT_START 0x0010u
#define XINPUT_BACK 0x0020u
#define XINPUT_LEFT_SHOULDER 0x0100u
#define XINPUT_RIGHT_SHOULDER 0x0200u
#define XINPUT_A 0x1000u
#define XINPUT_B 0x2000u
#define XINPUT_X 0x4000u
#define XINPUT_Y 0x8000u
typedef struct {
  u16 buttons;
  u8 left_trigger;
  u8 right_trigger;
  short left_x, left_y;
  short right_x, right_y;
} XINPUT_GAMEPAD;
typedef struct {
  u32 packet_number;
  XINPUT_GAMEPAD gamepad;
} XINPUT_STATE;
typedef struct {
  u16 left_motor;
  u16 right_motor;
} XINPUT_VIBRATION;
typedef struct {
  u8 type;
  u8 subtype;
  u16 flags;
  XINPUT_GAMEPAD gamepad;
  XINPUT_VIBRATION vibration;
} XINPUT_CAPABILITIES;
typedef struct {
  u16 virtual_key;
  u16 character;
  u16 flags;
  u8 user;
  u8 hid_code;
} XINPUT_KEYSTROKE;
u32 XamInputGetState(u32 user, u32 flags, XINPUT_STATE* state);
u32 XamInputSetState(u32 user, u32 unused, const XINPUT_VIBRATION* vibration);
u32 XamInputGetCapabilities(u32 user, u32 flags, XINPUT_CAPABILITIES* capabilities);
u32 XamInputGetKeystroke(u32 user, u32 flags, XINPUT_KEYSTROKE* keystroke);
