#pragma once

#include <qel/system/xam/app_manager.h>

#include <array>
#include <atomic>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "kernel/xam/apps/app_ids.h"

namespace qel::kernel::xam::apps {

class MessageRecord;

// The console's music player. It plays no audio, but keeps the state and sends the notifications
// that a title expects when it drives its soundtrack through the player.
class XmpApp : public system::xam::App {
 public:
  explicit XmpApp(system::KernelState* kernel_state) : App(kernel_state, kXmpAppId) {}

  X_HRESULT DispatchMessageSync(u32 message, u32 buffer_ptr, u32 buffer_length) override;

 private:
  enum class State : u32 { kIdle, kPlaying, kPaused };

  struct Song {
    u32 handle;
    std::u16string file_path;
    std::array<std::u16string, 5> texts;
    std::array<u32, 3> values;
  };

  struct Playlist {
    std::u16string name;
    u32 flags;
    std::vector<Song> songs;
  };

  struct Behavior {
    u32 playback_mode = 0;
    u32 repeat_mode = 0;
    u32 playback_flags = 0;
  };

  X_HRESULT XMPCreateTitlePlaylist(const MessageRecord& record);
  X_HRESULT XMPDeleteTitlePlaylist(u32 playlist_handle);
  X_HRESULT XMPPlayTitlePlaylist(u32 playlist_handle, u32 flags);
  X_HRESULT XMPStop(u32 unknown);
  X_HRESULT XMPContinue();
  X_HRESULT XMPPause();
  X_HRESULT XMPNext();
  X_HRESULT XMPPrevious();
  X_HRESULT XMPGetStatus(u32 state_ptr);
  X_HRESULT XMPGetInfo(const MessageRecord& record);
  X_HRESULT XMPSetPlaybackBehavior(const MessageRecord& record);
  X_HRESULT XMPGetPlaybackBehavior(const MessageRecord& record);
  X_HRESULT XMPSetPlaybackController(const MessageRecord& record);

  X_HRESULT Skip(int step);
  std::optional<Song> ActiveSong();
  // Needs the lock, so that the notifications are in the order of the changes.
  void SetState(State state);

  std::atomic<u32> last_playlist_handle_ = 1;
  std::atomic<u32> last_song_handle_ = 1;
  std::atomic<float> volume_ = 1.0f;

  std::recursive_mutex mutex_;  // guards all that follows; taken before the global critical region
  State state_ = State::kIdle;
  bool title_has_control_ = true;
  Behavior behavior_;
  std::unordered_map<u32, Playlist> playlists_;
  const Playlist* active_playlist_ = nullptr;
  std::size_t active_song_ = 0;
};

}  // namespace qel::kernel::xam::apps
