/*
 * Checks how a title sends messages to system apps, follows overlapped requests and receives
 * notifications. A request's state lives in guest memory: its result stays 997 until a completion
 * writes result, extended error and length, and the waiting and cancelling calls go by that
 * record. Where the last error or a queued APC matters, OnThread keeps several calls together on
 * one kernel thread. The player tests send small word records and read the effects back from an
 * info record and a listener.
 */
#include <qel/log_config.h>
#include <spdlog/logger.h>

#include <algorithm>

#include "captured_log.h"
#include "kernel/xam/xam_fixture.h"

namespace {

using namespace qel;
using namespace qel::test;
using system::XThread;

constexpr u32 kMediaPlayer = 0xFA, kXgi = 0xFB, kLiveBase = 0xFC, kUnknownApp = 0xFD, kXam = 0xFE;

TEST_CASE_METHOD(XamFixture, "a message to an unknown app fails as its export prescribes") {
  OnThread([&] {
    // The 7 is a marker. The two process calls and the third call, which fails with its own code,
    // must leave it alone, while the fourth replaces it with 0x490.
    XThread::SetLastError(7);
    CHECK(Call("XMsgInProcessCall", kUnknownApp, 1, 0, 0) == 0x80070490);
    CHECK(Call("XMsgSystemProcessCall", kUnknownApp, 1, 0, 0) == 0x80070490);
    CHECK(Call("XMsgStartIORequest", kXam, 0x20010, 0, 0, 0) == 0x80004005);
    CHECK(XThread::GetLastError() == 7);
    CHECK(Call("XMsgStartIORequest", kUnknownApp, 1, 0, 0, 0) == 0x80070057);
    CHECK(XThread::GetLastError() == 0x490);

    // With a request to report through, the same unknown app no longer fails at the call. The
    // error appears when the result is fetched, and length keeps its 7.
    const Overlapped request = NewOverlapped();
    CHECK(Call("XMsgStartIORequestEx", kUnknownApp, 1, request, 0, 0, 0) == 997);
    CHECK(XThread::GetLastError() == 0);
    const auto length = New<be_u32>(7);
    CHECK(Call("XamGetOverlappedResult", request, length, 1) == 0x80070057);
    CHECK(*length == 7);
  });
}

TEST_CASE_METHOD(XamFixture, "a request that only the title completes needs an event to wait for") {
  // Filled by hand, so nothing in the runtime will ever complete it. Even when told to wait, the
  // call returns 996 for lack of an event, but still copies the length. A bad handle gives 6.
  const auto request = New<system::XAM_OVERLAPPED>({.result = 997, .length = 5});
  const auto length = New<be_u32>();
  CHECK(Run("XamGetOverlappedResult", request, length, 1) == 996);
  CHECK(*length == 5);
  request->event = 0x7770;
  CHECK(Run("XamGetOverlappedResult", request, length, 1) == 6);
}

TEST_CASE_METHOD(XamFixture, "a look at a request returns at once and leaves its event alone") {
  constexpr u32 kAutoReset = 1;
  const auto event = New<be_u32>();
  REQUIRE(Run("NtCreateEvent", event, 0, kAutoReset, 0) == 0);
  const auto request = New<system::XAM_OVERLAPPED>({.result = 997, .event = *event});
  CHECK(Run("XamGetOverlappedResult", request, 0, 0) == 996);
  CHECK(Run("XMsgCompleteIORequest", request, 5, 6, 7) == 0);
  const auto length = New<be_u32>();
  CHECK(Run("XamGetOverlappedResult", request, length, 0) == 5);
  CHECK(*length == 7);
  // The event resets itself when waited on, so this succeeds only if the look above did not
  // consume it. It is clear afterwards, and the cancel below must return because the request is
  // complete.
  CHECK(Run("NtWaitForSingleObjectEx", *event, 1, 0, New<be_u64>()) == 0);
  CHECK(Run("XMsgCancelIORequest", request, 1) == 0);
}

TEST_CASE_METHOD(XamFixture, "a title completes a request, and cancelling it then does not block") {
  const Overlapped request = NewOverlapped();
  request->result = 997;
  CHECK(Run("XMsgCancelIORequest", request, 0) == 0);
  CHECK(Run("XMsgCompleteIORequest", request, 5, 6, 7) == 0);
  CHECK(Run("XMsgCancelIORequest", request, 1) == 0);
  CHECK((request->result == 5 && request->extended_error == 6 && request->length == 7));
}

TEST_CASE_METHOD(XamFixture, "a request is waited for although its event is still set") {
  const Overlapped request = NewOverlapped();
  const auto data = New(Package("slot"));
  // The second round reuses the request while its event is still set from the first, so a wait
  // that trusted the event alone could return before 183 is written.
  for (const u32 expected : {0, 183}) {
    CHECK(Run("XamContentCreate", 0, NewText("save"), data, 1, 0, 0, request) == 997);
    CHECK(Await(request) == expected);
    CHECK(Await(request) == expected);
  }
}

TEST_CASE_METHOD(XamFixture, "the runtime's requests can be waited for without an event") {
  const auto request = New<system::XAM_OVERLAPPED>();
  const auto create = [&] {
    return Run("XamContentCreate", 0, NewText("save"), New(Package("slot")), 4, 0, 0, request);
  };
  CHECK(create() == 997);
  CHECK(Await(request) == 0);
  CHECK(request->length == 1);

  // Cancelling waits too, also if the thread has an APC meanwhile.
  REQUIRE(dispatcher.SetFunction(kCode, [](PPCContext&, u8*) {}));
  OnThread([&] {
    CHECK(Call("XamContentCreate", 0, NewText("save"), New(Package("slot")), 4, 0, 0, request) ==
          997);
    // Queued between start and cancel, so that it is pending during the wait. A wait cut short by
    // it could leave result at 997 instead of 183.
    XThread::GetCurrentThread()->EnqueueApc(kCode, 0, 0, 0);
    CHECK(Call("XMsgCancelIORequest", request, 1) == 0);
    CHECK(request->result == 183);
  });
}

TEST_CASE_METHOD(XamFixture, "no message fails on address 0, as its record or inside it") {
  // With the log on, so that every format meets its fields. Most messages are unknown, and nobody
  // needs to read hundreds of errors about that.
  const auto logger = GetLogger(log::krnl());
  const auto set_output = [&](spdlog::level::level_enum level) {
    // Muting the sinks instead of the logger keeps debug messages enabled, so their arguments are
    // still formatted although nothing is printed.
    for (const spdlog::sink_ptr& sink : logger->sinks()) sink->set_level(level);
  };
  logger->set_level(spdlog::level::debug);
  set_output(spdlog::level::off);
  const auto zeros = NewArray<be_u32>(32);
  const struct {
    u32 app, first, last;
  } ranges[] = {{kMediaPlayer, 0x70000, 0x7003D},
                {kXgi, 0xB0000, 0xB0071},
                {kLiveBase, 0x58004, 0x58046},
                {kXam, 0x2000E, 0x20021}};
  OnThread([&] {
    for (const auto& [app, first, last] : ranges) {
      for (u32 message = first; message <= last; ++message) {
        // The result for a null record is the yardstick: a record of zeros, whose inner addresses
        // are all 0, must give the same. Zeroing it again removes whatever a message wrote into
        // it.
        const u64 without_record = Call("XMsgInProcessCall", app, message, 0, 128);
        CHECK(Call("XMsgInProcessCall", app, message, zeros, 128) == without_record);
        zeros.Zero(128);
      }
    }
    CHECK(Call("XMsgInProcessCall", kLiveBase, 0x58007, 0, 0) == 0x80151802);
  });
  set_output(spdlog::level::trace);
  const CapturedLog log;
  // The second and third words are logged as one 64-bit value: 2 and 3 become 0000000200000003.
  CHECK(Run("XMsgInProcessCall", kXgi, 0xB0025, NewWords({1, 2, 3, 4, 5}), 20) == 0);
  CHECK(std::ranges::count(log.Messages(),
                           "XSessionWriteStats(00000001, 0000000200000003, 00000004, 00000005)") ==
        1);
  logger->set_level(spdlog::level::info);
}

struct PlayerFixture : XamFixture {
  enum Message : u32 {
    kPlay = 0x70002,
    kPause = 0x70005,
    kNext,
    kPrevious,
    kInfo = 0x7000E,
    kDelete = 0x70013,
    kSetController = 0x7001A,
  };
  static constexpr u32 kState = 0x0A000001;

  u32 Send(u32 message, u32 word1 = 0, u32 word2 = 0) {
    return Run("XMsgInProcessCall", kMediaPlayer, message, NewWords({2, word1, word2}), 12);
  }
  MappedPtr<be_u32> CreatePlaylist(u32 song_count) {
    // A song takes nine words, with the address of its title in the second. The extra word keeps
    // the array from being empty when there are no songs.
    const auto songs = NewArray<be_u32>(9 * song_count + 1);
    for (u32 i = 0; i < song_count; ++i) {
      songs.host_address()[9 * i + 1] = NewWideText(std::u16string(30, u'a')).guest_address();
    }
    const auto storage = New<be_u32>();
    CHECK(Run("XMsgInProcessCall", kMediaPlayer, 0x7000D,
              NewWords({2, storage, 0, songs, song_count, 0, 0, 0, 0}), 36) == 0);
    return storage;
  }
  // Returns 0 if the query fails, which the tests read as "nothing is playing".
  u32 ActiveSong() { return Send(kInfo, 0, info) == 0 ? info->get() : 0; }

  const MappedPtr<be_u32> info = NewArray<be_u32>(197);
  const u32 listener = Run("XamNotifyCreateListener", 0x20, 10);
};

TEST_CASE_METHOD(PlayerFixture, "the media player steps through a playlist in both directions") {
  // Songs and playlists fit one running count: song 1, playlist 2, then songs 3 to 5. Stepping
  // back from 3 therefore wraps to 5, and stepping on from 5 returns to 3.
  CHECK(*CreatePlaylist(1) == 2);
  const auto playlist = CreatePlaylist(3);
  CHECK(Send(kNext) == 0x80070490);
  CHECK(Send(kPause) == 0);
  CHECK(Drain(listener) == Notifications{{kState, 0}});

  REQUIRE(Send(kPlay, playlist) == 0);
  CHECK(ActiveSong() == 3);
  // The long text fills its slot and stops there.
  CHECK((info.host_address()[612 / 4] == 0x00610061 && info.host_address()[616 / 4] == 0));
  Send(kPrevious);
  CHECK(ActiveSong() == 5);
  Send(kNext);
  CHECK(ActiveSong() == 3);

  Drain(listener);
  CHECK(Send(kDelete, playlist) == 0);
  CHECK(Drain(listener) == Notifications{{kState, 0}});
  CHECK(ActiveSong() == 0);
  CHECK(Send(kPlay, playlist) == 0x80070490);
}

TEST_CASE_METHOD(PlayerFixture, "the media player plays nothing without songs or control") {
  REQUIRE(Send(kPlay, CreatePlaylist(0)) == 0);
  CHECK(Send(kNext) == 0x80070490);
  CHECK(ActiveSong() == 0);

  Drain(listener);
  Send(kSetController, 0, 0);
  CHECK(Send(kPlay, CreatePlaylist(1)) == 0);
  CHECK(Drain(listener) == Notifications{{0x0A000003, 1}});
}

TEST_CASE_METHOD(XamFixture, "a notification can be taken by its id") {
  const u32 listener = Run("XamNotifyCreateListener", 1, 200);
  const auto id = New<be_u32>(), data = New<be_u32>();
  // Takes the first entry with id 10 from behind the two with id 9. Another 10 stays queued, as
  // the final list shows, so a match removes one entry only.
  CHECK(Run("XNotifyGetNext", listener, 10, id, data) == 1);
  CHECK((*id == 10 && *data == 1));
  // A handle that is no listener also clears both outputs, so no stale id is left behind.
  CHECK(Run("XNotifyGetNext", NewEvent(), 0, id, data) == 0);
  CHECK((*id == 0 && *data == 0));
  CHECK(Run("XNotifyGetNext", listener, 11, id, data) == 0);
  CHECK(*id == 0);
  CHECK(Run("XNotifyGetNext", listener, 0, 0, data) == 0);
  kernel->BroadcastNotification(11 << 16, 0);  // newer than any listener
  CHECK(Drain(listener) ==
        Notifications{{9, 1}, {9, 0}, {10, 1}, {18, 0}, {18, 0}, {19, 0}, {19, 0}});
}

}  // namespace
