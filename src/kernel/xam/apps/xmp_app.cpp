/*
 * Models the title's media player without producing sound. DispatchMessageSync decodes each guest
 * record and calls the matching method; playlists are copied out of guest memory on creation and
 * later found by handle. The playlists, the active playlist and song, the state, the behavior and
 * the controller flag are shared under mutex_, while the volume is accessed without it. Changes
 * are announced to the title by notifications, most of them through SetState. A playlist must be
 * created before it can be played, and played before next, previous or song info can succeed.
 */
#include "kernel/xam/apps/xmp_app.h"

#include <qel/logging.h>
#include <qel/system/notifications.h>
#include <qel/system/xthread.h>
#include <qel/thread/thread.h>

#include <algorithm>
#include <bit>
#include <chrono>
#include <utility>

#include "kernel/xam/apps/message_record.h"
#include "kernel/xam/guest_text.h"

namespace qel::kernel::xam::apps {
namespace {

using namespace std::chrono_literals;
namespace notification = system::notification;

// Word 0 of every record names the requester, and is ignored.
enum Message : u32 {
  kPlayTitlePlaylist = 0x70002,
  kContinue = 0x70003,
  kStop = 0x70004,
  kPause = 0x70005,
  kNext = 0x70006,
  kPrevious = 0x70007,
  kSetPlaybackBehavior = 0x70008,
  kGetStatus = 0x70009,
  kGetVolume = 0x7000B,
  kSetVolume = 0x7000C,
  kCreateTitlePlaylist = 0x7000D,
  kGetInfo = 0x7000E,
  kDeleteTitlePlaylist = 0x70013,
  kSetPlaybackController = 0x7001A,
  kGetPlaybackController = 0x7001B,
  kGetPlaybackBehavior = 0x70029,
  kGetPlaylistStorageSize = 0x7002E,
  kCaptureOutput = 0x7003D,
};

// One element of the song array that a title passes when it creates a playlist. The texts are
// given as addresses of wide strings, and all fields are big-endian.
struct XMP_SONG_DESCRIPTOR {
  be_u32 file_path_address;
  be_u32 text_addresses[5];
  be_u32 values[3];
};
// One address, five text addresses and three values: 4 + 20 + 12. The size is also the stride of
// the guest's array.
static_assert(sizeof(XMP_SONG_DESCRIPTOR) == 36);

// The output record of XMPGetInfo, which leaves the unused bytes as they are.
struct XMP_SONG_INFO {
  be_u32 handle;
  u8 unused[572];
  be_u16 texts[5][20];  // without terminators
  be_u32 values[3];
};
// 4 + 572 puts the texts at offset 576; they take 5 * 20 * 2 = 200 bytes, so the values begin at
// 776 and end at 788.
static_assert(sizeof(XMP_SONG_INFO) == 788);

// Titles poll the player from a background thread in a tight loop.
void ThrottlePolling(std::chrono::milliseconds pause) {
  const system::XThread* thread = system::XThread::GetCurrentThread();
  // The main thread is never delayed, and neither is a caller without an XThread.
  if (thread && !thread->main_thread()) thread::Sleep(pause);
}

X_HRESULT RejectUnknownPlaylist(u32 handle) {
  QEL_LOG_ERROR(log::krnl, "Playlist {:08X} not found", handle);
  return hresult::kNotFound;
}

X_HRESULT XMPGetPlaybackController(const MessageRecord& record) {
  QEL_LOG_DEBUG(log::krnl, "XMPGetPlaybackController({:08X}, {:08X}, {:08X})", record.word(0),
                record.word(1), record.word(2));
  // Both answers are constant zeros, so this needs neither the player nor its lock.
  record.Follow(1).set_word(0, 0);
  record.Follow(2).set_word(0, 0);
  ThrottlePolling(10ms);
  return hresult::kSuccess;
}

}  // namespace

// Callers hold mutex_, so the notification goes out before another thread can change the state
// again. It is sent even if the new state equals the old one.
void XmpApp::SetState(State state) {
  state_ = state;
  kernel_state_->BroadcastNotification(notification::kMediaPlayerStateChanged,
                                       std::to_underlying(state));
}

// The title provides storage for each playlist. Its first word receives the handle, and later
// messages name the playlist by the storage's address.
X_HRESULT XmpApp::XMPCreateTitlePlaylist(const MessageRecord& record) {
  const u32 storage_ptr = record.word(1);
  const u32 songs_ptr = record.word(3);
  const u32 song_count = record.word(4);
  const u32 name_ptr = record.word(5);
  const u32 song_handles_ptr = record.word(7);
  // The title gets back the address of its own storage, not the handle, because later messages
  // pass that address.
  record.Follow(8).set_word(0, storage_ptr);
  Playlist playlist = {.name = ReadWideText(name_ptr), .flags = record.word(6)};
  QEL_LOG_DEBUG(log::krnl,
                "XMPCreateTitlePlaylist({:08X}, {:08X}, {:08X}({}), {:08X}, {:08X}, {:08X})",
                songs_ptr, song_count, name_ptr, string::to_utf8(playlist.name), playlist.flags,
                song_handles_ptr, storage_ptr);

  const auto* const descriptors = FromGuest<XMP_SONG_DESCRIPTOR>(songs_ptr);
  // Without a song array the playlist is still created, but empty. It can be played, while Skip
  // and ActiveSong treat it like no playlist at all.
  for (u32 i = 0; descriptors && i < song_count; ++i) {
    Song& song = playlist.songs.emplace_back();
    song.handle = ++last_song_handle_;
    song.file_path = ReadWideText(descriptors[i].file_path_address);
    // Reads the five strings now, so the playlist does not depend on the title keeping them in
    // memory. song.texts needs room for as many entries.
    std::ranges::transform(descriptors[i].text_addresses, song.texts.begin(), ReadWideText);
    std::ranges::copy(descriptors[i].values, song.values.begin());
    // Song i's handle goes to word i of the title's handle array, or nowhere if the title passed
    // no array.
    MessageRecord(song_handles_ptr).set_word(i, song.handle);
  }
  const u32 handle = ++last_playlist_handle_;
  MessageRecord(storage_ptr).set_word(0, handle);
  // Taken only for the insertion, after the guest memory has been read, so other player calls
  // don't wait for that.
  const std::lock_guard lock(mutex_);
  playlists_.emplace(handle, std::move(playlist));
  return hresult::kSuccess;
}

X_HRESULT XmpApp::XMPDeleteTitlePlaylist(u32 playlist_handle) {
  QEL_LOG_DEBUG(log::krnl, "XMPDeleteTitlePlaylist({:08X})", playlist_handle);
  const std::lock_guard lock(mutex_);
  const auto found = playlists_.find(playlist_handle);
  if (found == playlists_.end()) return RejectUnknownPlaylist(playlist_handle);
  // Must precede the erase, which would leave active_playlist_ dangling. XMPStop locks mutex_
  // again on this thread, so the mutex has to be recursive.
  if (&found->second == active_playlist_) XMPStop(0);
  playlists_.erase(found);
  return hresult::kSuccess;
}

X_HRESULT XmpApp::XMPPlayTitlePlaylist(u32 playlist_handle, u32 flags) {
  QEL_LOG_DEBUG(log::krnl, "XMPPlayTitlePlaylist({:08X}, {:08X})", playlist_handle, flags);
  const std::lock_guard lock(mutex_);
  const auto found = playlists_.find(playlist_handle);
  if (found == playlists_.end()) return RejectUnknownPlaylist(playlist_handle);
  // While the system has control, the request succeeds but changes nothing and sends no
  // notification. An unknown handle fails in either case, as it is checked first.
  if (!title_has_control_) {
    QEL_LOG_WARN(log::krnl, "XMPPlayTitlePlaylist: System playback is enabled!");
    return hresult::kSuccess;
  }
  QEL_LOG_WARN(log::krnl, "Playlist playback not supported");
  // Points into the map's element, so it holds only until that playlist is erased. Insertions must
  // not move elements either.
  active_playlist_ = &found->second;
  active_song_ = 0;
  SetState(State::kPlaying);
  kernel_state_->BroadcastNotification(notification::kMediaPlayerBehaviorChanged, 1);
  return hresult::kSuccess;
}

X_HRESULT XmpApp::XMPStop(u32 unknown) {
  QEL_LOG_DEBUG(log::krnl, "XMPStop({:08X})", unknown);
  const std::lock_guard lock(mutex_);
  // Without an active playlist, Skip and ActiveSong find nothing. The song index may keep its old
  // value, since playing a playlist resets it to 0.
  active_playlist_ = nullptr;
  SetState(State::kIdle);
  return hresult::kSuccess;
}

// Continue and pause notify the title even if they change nothing.
X_HRESULT XmpApp::XMPContinue() {
  QEL_LOG_DEBUG(log::krnl, "XMPContinue()");
  const std::lock_guard lock(mutex_);
  // Only a paused player resumes. An idle one stays idle, so this can't start playback without a
  // playlist.
  SetState(state_ == State::kPaused ? State::kPlaying : state_);
  return hresult::kSuccess;
}

X_HRESULT XmpApp::XMPPause() {
  QEL_LOG_DEBUG(log::krnl, "XMPPause()");
  const std::lock_guard lock(mutex_);
  // Only a playing player is paused, so a later continue can't wake one that was idle.
  SetState(state_ == State::kPlaying ? State::kPaused : state_);
  return hresult::kSuccess;
}

X_HRESULT XmpApp::Skip(int step) {
  const std::lock_guard lock(mutex_);
  if (!active_playlist_ || active_playlist_->songs.empty()) return hresult::kNotFound;
  const std::size_t count = active_playlist_->songs.size();
  // Wraps at both ends. Adding count first lets a step of -1 work from song 0: with three songs,
  // (0 + 3 - 1) % 3 is 2, and a step of 1 from song 2 gives (2 + 3 + 1) % 3, which is 0.
  active_song_ = (active_song_ + count + step) % count;
  // Skipping also resumes a paused player.
  SetState(State::kPlaying);
  return hresult::kSuccess;
}

X_HRESULT XmpApp::XMPNext() {
  QEL_LOG_DEBUG(log::krnl, "XMPNext()");
  return Skip(1);
}

X_HRESULT XmpApp::XMPPrevious() {
  QEL_LOG_DEBUG(log::krnl, "XMPPrevious()");
  return Skip(-1);
}

X_HRESULT XmpApp::XMPGetStatus(u32 state_ptr) {
  // Sleeps before taking the lock, so a polling thread doesn't hold up the others.
  ThrottlePolling(1ms);
  QEL_LOG_TRACE(log::krnl, "XMPGetStatus({:08X})", state_ptr);
  std::unique_lock lock(mutex_);
  const State state = state_;
  // The state is copied, so the guest write needs no lock.
  lock.unlock();
  MessageRecord(state_ptr).set_word(0, std::to_underlying(state));
  return hresult::kSuccess;
}

std::optional<XmpApp::Song> XmpApp::ActiveSong() {
  const std::lock_guard lock(mutex_);
  if (!active_playlist_ || active_playlist_->songs.empty()) return std::nullopt;
  // Returns a copy, because another thread may delete the playlist as soon as the lock is
  // released.
  return active_playlist_->songs[active_song_];
}

X_HRESULT XmpApp::XMPGetInfo(const MessageRecord& record) {
  QEL_LOG_ERROR(log::krnl, "XMPGetInfo?({:08X}, {:08X})", record.word(1), record.word(2));
  const std::optional<Song> song = ActiveSong();
  // No active song is a failure, whereas a missing output address below still counts as success.
  if (!song) return kUnspecifiedFailure;
  auto* const info = FromGuest<XMP_SONG_INFO>(record.word(2));
  if (!info) return hresult::kSuccess;
  info->handle = song->handle;
  for (std::size_t i = 0; i < song->texts.size(); ++i) {
    // Each field holds 20 code units. A text of 25 is cut to 20; one of 7 fills only the first 7
    // and leaves the other 13 as the title had them.
    const std::size_t length = std::min(song->texts[i].size(), std::size(info->texts[i]));
    memory::copy_and_swap_16_unaligned(info->texts[i], song->texts[i].data(), length);
  }
  // Assigning to be_u32 stores each value in guest byte order.
  std::ranges::copy(song->values, info->values);
  return hresult::kSuccess;
}

X_HRESULT XmpApp::XMPSetPlaybackBehavior(const MessageRecord& record) {
  // Words 1 to 3 are the values themselves here, but addresses for the results in
  // XMPGetPlaybackBehavior.
  const Behavior behavior = {record.word(1), record.word(2), record.word(3)};
  QEL_LOG_DEBUG(log::krnl, "XMPSetPlaybackBehavior({:08X}, {:08X}, {:08X})", behavior.playback_mode,
                behavior.repeat_mode, behavior.playback_flags);
  const std::lock_guard lock(mutex_);
  behavior_ = behavior;
  kernel_state_->BroadcastNotification(notification::kMediaPlayerBehaviorChanged, 0);
  return hresult::kSuccess;
}

X_HRESULT XmpApp::XMPGetPlaybackBehavior(const MessageRecord& record) {
  QEL_LOG_DEBUG(log::krnl, "XMPGetPlaybackBehavior({:08X}, {:08X}, {:08X})", record.word(1),
                record.word(2), record.word(3));
  std::unique_lock lock(mutex_);
  // Copied as a whole under the lock, so the three results come from the same set call.
  const Behavior behavior = behavior_;
  lock.unlock();
  record.Follow(1).set_word(0, behavior.playback_mode);
  record.Follow(2).set_word(0, behavior.repeat_mode);
  record.Follow(3).set_word(0, behavior.playback_flags);
  return hresult::kSuccess;
}

X_HRESULT XmpApp::XMPSetPlaybackController(const MessageRecord& record) {
  const u32 playback_client = record.word(2);
  QEL_LOG_DEBUG(log::krnl, "XMPSetPlaybackController({:08X}, {:08X})", record.word(1),
                playback_client);
  const std::lock_guard lock(mutex_);
  // Any nonzero client gives the title control, which XMPPlayTitlePlaylist requires. Word 1 is
  // only logged.
  title_has_control_ = playback_client != 0;
  // The argument is inverted: client 1 sends 0, and client 0 sends 1.
  kernel_state_->BroadcastNotification(notification::kMediaPlayerControllerChanged,
                                       !title_has_control_);
  return hresult::kSuccess;
}

X_HRESULT XmpApp::DispatchMessageSync(u32 message, u32 buffer_ptr, u32 buffer_length) {
  constexpr u32 kStorageBytesPerSong = 128;
  const MessageRecord record(buffer_ptr);
  switch (message) {
    case kCreateTitlePlaylist:
      return XMPCreateTitlePlaylist(record);
    case kDeleteTitlePlaylist:
      // Word 1 is the address of the playlist's storage, whose first word holds the handle written
      // at creation. If storage at 0x40001000 contains 5, this passes 5.
      return XMPDeleteTitlePlaylist(record.Follow(1).word(0));
    case kPlayTitlePlaylist:
      return XMPPlayTitlePlaylist(record.Follow(1).word(0), record.word(2));
    case kContinue:
      return XMPContinue();
    case kStop:
      return XMPStop(record.word(1));
    case kPause:
      return XMPPause();
    case kNext:
      return XMPNext();
    case kPrevious:
      return XMPPrevious();
    case kGetStatus:
      return XMPGetStatus(record.word(1));
    case kGetInfo:
      return XMPGetInfo(record);
    case kSetPlaybackBehavior:
      return XMPSetPlaybackBehavior(record);
    case kGetPlaybackBehavior:
      return XMPGetPlaybackBehavior(record);
    case kSetPlaybackController:
      return XMPSetPlaybackController(record);
    case kGetPlaybackController:
      return XMPGetPlaybackController(record);
    case kGetVolume:
      QEL_LOG_DEBUG(log::krnl, "XMPGetVolume({:08X})", record.word(1));
      // The guest receives the bits of the float, not a rounded integer: 1.0 is stored as
      // 0x3F800000. kSetVolume converts the other way.
      record.Follow(1).set_word(0, std::bit_cast<u32>(volume_.load()));
      return hresult::kSuccess;
    case kSetVolume:
      volume_ = std::bit_cast<float>(record.word(1));
      QEL_LOG_DEBUG(log::krnl, "XMPSetVolume({:g})", volume_.load());
      return hresult::kSuccess;
    case kGetPlaylistStorageSize:
      // One word for the handle that creation stores first, plus 128 bytes per song: ten songs
      // need 4 + 1280 = 1284 bytes.
      record.Follow(2).set_word(0, u32{sizeof(u32)} + kStorageBytesPerSong * record.word(1));
      return hresult::kSuccess;
    case kCaptureOutput:
      QEL_LOG_DEBUG(log::krnl, "XMPCaptureOutput(...)");
      return kUnspecifiedFailure;
  }
  return RejectUnknownMessage("XMP", app_id(), message, buffer_ptr, buffer_length);
}

}  // namespace qel::kernel::xam::apps
