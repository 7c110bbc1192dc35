/*
 * Drives a kernel through loading, ending, saving and restoring, and checks what has to survive
 * each step and what has to be gone. WriteTitle packs the guest library and an achievement table
 * into title.xex, which a runtime then loads from its game directory. Guest functions are lambdas
 * without captures, so they reach a test's data only through static variables, which are set
 * before the threads that read them start. Host threads take ordinary closures, and a test joins
 * them before the captured locals go away.
 */
#include <qel/stream/byte_stream.h>
#include <qel/system/achievement_manager.h>
#include <qel/system/guest_records.h>
#include <qel/system/user_module.h>
#include <qel/system/xevent.h>
#include <qel/system/xnotifylistener.h>
#include <qel/system/xsemaphore.h>
#include <qel/system/xtimer.h>
#include <qel/thread/host_code.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "captured_log.h"
#include "system/image_fixture.h"
#include "system/thread_fixture.h"
#include "system/xdbf_fixture.h"

namespace {

using namespace qel;
using namespace qel::system;
using runtime::xex2_header_keys;
using std::chrono::milliseconds;
using std::chrono::steady_clock;
using test::ThreadFixture;

constexpr u32 kTitleId = 0x1234ABCD;

// A program with two achievements.
void WriteTitle(const test::TempDir& game) {
  using util::XdbfSection;
  constexpr u64 kAchievements = 0x58414348;
  // Twelve zero bytes stand before the count. The entries' label ids 1 and 2 pick "First" and
  // "Second" from the string table below.
  mkxex::Bytes achievements(12);
  mkxex::AppendRecord(achievements, be_u16(2));
  for (const u16 id : {1, 2}) {
    mkxex::AppendRecord(achievements, util::XdbfAchievementTableEntry{.id = id, .label_id = id});
  }
  const auto data = test::WriteXdbf(
      {test::StringTable(XLanguage::kEnglish, {{0x8000, "Title"}, {1, "First"}, {2, "Second"}}),
       {XdbfSection::kMetadata, kAchievements, achievements}});
  const runtime::xex2_opt_execution_info info{.title_id = kTitleId};
  // The title id appears twice: as the name of the XDBF data, in eight hex digits ("1234ABCD"),
  // and in the execution info.
  const auto file =
      WriteXex(mkxex::MakeProgram(test::ReadLibrary(), {{fmt::format("{:08X}", kTitleId), data}}),
               {.records = {{xex2_header_keys::kExecutionInfo, mkxex::ToBytes(info)}}});
  game.Write("title.xex", {reinterpret_cast<const char*>(file.data()), file.size()});
}

struct TitleFixture : ThreadFixture {
  // The base class has already set up the runtime here, but the file must be in the game directory
  // before the load looks for it.
  TitleFixture() {
    WriteTitle(game);
    REQUIRE(runtime.LoadXexImage("game:\\title.xex") == 0);
  }
};

TEST_CASE_METHOD(TitleFixture, "the title's image describes its process and its threads") {
  const auto* process = memory.TranslateVirtual<X_KPROCESS*>(kernel->GetTitleProcess());
  CHECK(process->default_stack_size == 0x40000);
  CHECK(process->tls_data_size == 4);
  CHECK(kernel->title_id() == kTitleId);
  // The file was written as title.xex, so the lookup by name has to ignore case.
  CHECK(kernel->GetModule("TITLE.xex").get() == kernel->GetExecutableModule().get());
  const auto thread = Start(AddFunction([](PPCContext&, u8*) {}), 0, XThread::kCreateSuspended);
  // The variable that the image has in every thread.
  const u32 storage = memory.TranslateVirtual<X_KPCR*>(thread->pcr_address())->tls_static_address;
  CHECK(*memory.TranslateVirtual<be_u32*>(storage) == 5);
  CHECK(runtime.PrepareModuleLaunch()->active_cpu() == 0);
}

TEST_CASE_METHOD(ThreadFixture, "threads that are older than the title get its thread-local data") {
  // The thread exists before any title does, so loading the title has to give it its static data
  // afterwards.
  const auto thread =
      make_object<XHostThread>(kernel, 0, XThread::kCreateSuspended, [] { return 0; });
  REQUIRE(thread->Create() == 0);
  WriteTitle(game);
  REQUIRE(runtime.LoadXexImage("game:\\title.xex") == 0);
  // Slot 0 and the image's variable are separate storage: the slot must read 7 while the variable
  // keeps its 5.
  REQUIRE(thread->SetTLSValue(0, 7));
  const u32 variable = memory.TranslateVirtual<X_KPCR*>(thread->pcr_address())->tls_static_address;
  CHECK(*memory.TranslateVirtual<be_u32*>(variable) == 5);
  const u32 slots = thread->guest_record<X_KTHREAD>()->tls_address;
  CHECK(*memory.TranslateVirtual<be_u32*>(slots) == 7);
}

TEST_CASE("unlocked achievements are there in the next run") {
  const test::TempDir game;
  WriteTitle(game);
  const std::string save = "achievements/1234ABCD.toml";
  // Each run has a runtime of its own on the same directory, so only files carry anything from one
  // run to the next.
  const auto run = [&](const std::function<void(KernelState&)>& play) {
    Runtime runtime(game.path(), {}, {}, {}, {});
    REQUIRE(runtime.Setup({.tool_mode = true}) == 0);
    REQUIRE(runtime.LoadXexImage("game:\\title.xex") == 0);
    play(*runtime.kernel_state());
  };
  const auto labels = [](const KernelState& kernel) {
    std::vector<std::string> labels;
    for (const AchievementInfo& info : kernel.loaded_achievements()) labels.push_back(info.label);
    return labels;
  };

  u64 time = 0;
  run([&](KernelState& kernel) {
    CHECK(labels(kernel) == std::vector<std::string>{"First", "Second"});
    std::vector<u32> heard;
    kernel.RegisterAchievementUnlockCallback([&](const auto& info) { heard.push_back(info.id); });
    // The second unlock of 2 and the unknown id 9 must not reach the callback, which therefore
    // hears one 2.
    for (const u32 id : {2, 2, 9}) kernel.UnlockAchievement(id);
    CHECK(heard == std::vector<u32>{2});
    time = kernel.GetAchievementUnlockTime(2);
  });
  CHECK(test::ReadAll(game.path() / save) ==
        fmt::format("# Achievement unlock state - managed by Qelvane runtime\n\n"
                    "[unlocked.2]\nfiletime = {}\n\n",
                    time));

  // Entries here add to those of the title or replace them by id: 2 gets a new label, the entry
  // without an id is dropped, and 3.0 counts as the whole number 3. "First" stays as the title has
  // it.
  game.Write("achievements.toml",
             "[[achievements]]\nid = 2\nlabel = 'New'\n"
             "[[achievements]]\nlabel = 'none'\n"
             "[[achievements]]\nid = 3.0\nlabel = 'Third'\n");
  run([&](KernelState& kernel) {
    CHECK(labels(kernel) == std::vector<std::string>{"First", "New", "Third"});
    CHECK(kernel.GetAchievementUnlockTime(2) == time);
    CHECK_FALSE(kernel.IsAchievementUnlocked(1));
  });

  // An older form, which has no times.
  game.Write(save, "unlocked = [3, 0, 4.0, 'x']");
  // The ids 3 and 4.0 count as unlocked. Achievement 2 is locked again, since its unlock was
  // recorded only in the file that has just been overwritten.
  run([&](KernelState& kernel) {
    CHECK(kernel.IsAchievementUnlocked(3));
    CHECK(kernel.IsAchievementUnlocked(4));
    CHECK_FALSE(kernel.IsAchievementUnlocked(2));
  });
  // The run unlocked nothing itself, so the old list has been converted to the newer form without
  // a new unlock.
  CHECK(test::ReadAll(game.path() / save).contains("[unlocked.4]"));

  // Whatever has happened to the file, a new unlock does not cost the old ones.
  game.Write(save, "[unlocked.2");
  run([](KernelState& kernel) { kernel.UnlockAchievement(1); });
  // The table header lacks its closing bracket, so the file cannot be parsed. The new unlock goes
  // into a fresh file, and the old bytes are kept unchanged beside it.
  CHECK(test::ReadAll(game.path() / save).contains("[unlocked.1]"));
  CHECK(test::ReadAll(game.path() / (save + ".damaged")) == "[unlocked.2");
}

TEST_CASE_METHOD(TitleFixture,
                 "a call that completes later does so in order, and tells everybody") {
  static std::vector<u32> calls;
  calls.clear();
  // Packs both arguments into one number: result 5 with length 7 gives 507, and result 8 with
  // length 0 gives 800.
  const u32 routine =
      AddFunction([](PPCContext& ctx, u8*) { calls.push_back(ctx.r3.u32 * 100 + ctx.r4.u32); });
  const u32 address = memory.SystemHeapAlloc(2 * sizeof(XAM_OVERLAPPED));
  auto* const records = memory.TranslateVirtual<XAM_OVERLAPPED*>(address);
  const auto event = make_object<XEvent>(kernel);
  event->Initialize(true, false);
  const auto thread = make_object<XHostThread>(kernel, 0, 0, [&] {
    records[0].completion_routine = routine;
    records[1].completion_routine = routine;
    records[1].event = event->handle();
    kernel->CompleteOverlappedDeferredEx([] {}, address, 5, 6, 7);
    kernel->CompleteOverlappedDeferred([] { return 8u; }, address + sizeof(XAM_OVERLAPPED));
    // 997 is ERROR_IO_PENDING, which the record shows until the deferred call has run.
    CHECK(records[1].result == 997);
    // Only the second record has an event. Completion is in order, so once it is set the first
    // record is finished too.
    event->Wait(0, 0, 0, nullptr);
    CHECK((records[0].result == 5 && records[0].extended_error == 6 && records[0].length == 7));
    // The second call returned nothing but a result, so the extended error repeats the 8 and the
    // length is 0.
    CHECK((records[1].result == 8 && records[1].extended_error == 8 && records[1].length == 0));
    // The completion routines arrive as APCs of this thread, so it has to deliver them itself. The
    // negative delay is relative and in units of 100 ns, which makes 1 ms a round.
    while (calls.size() < 2) {
      XThread::GetCurrentThread()->Delay(0, 1, -10'000);
      XThread::GetCurrentThread()->DeliverAPCs();
    }
    CHECK(calls == std::vector<u32>{507, 800});

    kernel->CompleteOverlappedImmediate(address, 1);
    // The length must be overwritten as well, not keep the 7 of the earlier completion.
    CHECK((records[0].result == 1 && records[0].length == 0xFFFFFFFF));
    CHECK(records[0].context == XThread::GetCurrentThreadHandle());
    return 0;
  });
  REQUIRE(thread->Create() == 0);
  Join(thread);
}

TEST_CASE_METHOD(TitleFixture, "calls that never come to complete go with the kernel") {
  // Completing them all would take far longer than the test's time limit.
  constexpr int kCalls = 10'000;
  const auto completed = std::make_shared<std::atomic<int>>(0);
  const u32 record = memory.SystemHeapAlloc(sizeof(XAM_OVERLAPPED));
  {
    // With its handle released, the thread is kept by this reference and the copies in the queued
    // calls. After the block only the calls hold it, so dropping them during shutdown also lets go
    // of a kernel object.
    const auto held = make_object<XThread>(kernel, 0, 0, 0, 0, XThread::kCreateSuspended, true);
    REQUIRE(held->Create() == 0);
    held->ReleaseHandle();
    for (int i = 0; i < kCalls; ++i) {
      kernel->CompleteOverlappedDeferred([held, completed] { ++*completed; }, record, 0);
    }
  }
  runtime.Shutdown();
  CHECK(*completed < kCalls);
  // Each queued call held a copy of the pointer. A count of one proves that those that never ran
  // were destroyed as well.
  CHECK(completed.use_count() == 1);
}

TEST_CASE_METHOD(ThreadFixture, "a title ends as soon as its threads wait") {
  static KernelState* kernel_state;
  static std::atomic<u64> turns;
  kernel_state = kernel;
  const auto event = make_object<XEvent>(kernel);
  event->Initialize(false, false);
  const auto semaphore = make_object<XSemaphore>(kernel);
  semaphore->Initialize(0, 4);
  // The timer is never initialized, and ending the title has to cope with such an object.
  const auto not_initialized_yet = make_object<XTimer>(kernel);
  const u32 waits = AddFunction([](PPCContext& ctx, u8*) {
    const thread::HostCodeScope host_code;
    const u32 handle = ctx.r3.u32;
    XObject::WaitFor(kernel_state->object_table()->LookupObject(handle), 0, 0, 0, nullptr);
  });
  const u32 sleeps = AddFunction([](PPCContext&, u8*) {
    const thread::HostCodeScope host_code;
    // This is 10,000 seconds in units of 100 ns, so the thread can end in time only if the title's
    // end interrupts its sleep.
    XThread::GetCurrentThread()->Delay(0, 1, -100'000'000'000);
  });
  // This thread never waits and so offers no point at which it could be stopped.
  const u32 spins = AddFunction([](PPCContext&, u8*) {
    while (true) ++turns;
  });
  const auto waiting = Start(waits, event->handle());
  const auto sleeping = Start(sleeps);
  const auto spinning = Start(spins);
  for (const auto& thread : {waiting, sleeping, spinning}) {
    while (!thread->is_running()) std::this_thread::yield();
  }
  const auto begin = steady_clock::now();
  kernel->TerminateTitle();
  // The two waiting threads end quickly. The spinning one makes the call use up its period of
  // grace, at least 200 ms, before it gives up on it.
  CHECK(steady_clock::now() - begin >= milliseconds(200));
  CHECK_FALSE(kernel->is_terminating_title());
  Join(waiting);
  Join(sleeping);
  // Nobody released the semaphore. Ending the title raised its count from 0 to the maximum of 4.
  CHECK(semaphore->count() == 4);
  // Nobody waits for it any longer, but it goes on.
  CHECK_FALSE(kernel->GetThreadByID(spinning->thread_id()));
  // The counter is static, so the thread may go on using it after the test's locals are gone.
  const u64 before = turns;
  while (turns == before) std::this_thread::yield();
}

TEST_CASE_METHOD(ThreadFixture, "a title that ends itself leaves no thread behind") {
  static KernelState* kernel_state;
  kernel_state = kernel;
  // The compiler may assume that a loop without effects ends, and the fence keeps this one a real
  // endless loop.
  const u32 spins = AddFunction([](PPCContext&, u8*) {
    while (true) std::atomic_signal_fence(std::memory_order_seq_cst);
  });
  const u32 ends = AddFunction([](PPCContext&, u8*) {
    const thread::HostCodeScope host_code;
    kernel_state->TerminateTitle();
  });
  const auto spinning = Start(spins);
  // Two at once end each other.
  const auto first = Start(ends);
  // Each caller is itself a thread of the title that it ends, and may meet the other one doing the
  // same. The joins below return only if neither blocks the other and the spinning thread ends
  // too.
  const auto second = Start(ends);
  for (const auto& thread : {spinning, first, second}) Join(thread);
}

TEST_CASE_METHOD(ThreadFixture, "the end of a title leaves the memory of former records alone") {
  for (const u8 type : {kNotificationEvent, kMutant, kSemaphore, kNotificationTimer}) {
    CAPTURE(type);
    // One record type serves all four cases, because the test touches only the common header.
    auto* record = memory.TranslateVirtual<X_KSEMAPHORE*>(memory.SystemHeapAlloc(64));
    record->header.type = type;
    REQUIRE(XObject::GetNativeObject(kernel, record));
    // Ending a title signals objects like the semaphore above. Here that would write into memory
    // that no longer belongs to an object.
    record->header.signal_state = 0x12345678;  // The guest uses the memory for something else.
    kernel->TerminateTitle();
    CHECK(record->header.signal_state == 0x12345678);
  }
}

TEST_CASE_METHOD(ThreadFixture, "a thread whose function is unknown ends with a failure") {
  // This test has added no function at that address, so the thread has nothing to run.
  const auto thread = Start(kCode + 0x800);
  Join(thread);
  CHECK(thread->exit_status() != 0);
}

TEST_CASE_METHOD(ThreadFixture, "one listener hears of what was there before it") {
  const auto listen = [&](u64 mask) {
    auto listener = make_object<XNotifyListener>(kernel);
    listener->Initialize(mask, 0);
    std::vector<u32> heard;
    u32 id;
    // Drains the listener and packs each notification into a number: id 9 with data 1 becomes 91,
    // and id 18 with data 0 becomes 180.
    for (u32 data; listener->DequeueNotification(&id, &data);) heard.push_back(id * 10 + data);
    return heard;
  };
  // A listener whose mask does not match must not use up the waiting notifications. The next one
  // gets them all, and a third finds none left.
  CHECK(listen(2).empty());
  CHECK(listen(1) == std::vector<u32>{91, 90, 101, 101, 180, 180, 190, 190});
  CHECK(listen(1).empty());
}

TEST_CASE_METHOD(ThreadFixture, "a saved kernel has its ended threads, but no running ones") {
  // The value left in r3 becomes the thread's exit status, which has to come back after the
  // restore.
  auto ended = Start(AddFunction([](PPCContext& ctx, u8*) { ctx.r3.u64 = 7; }));
  ended->set_name("Worker");
  Join(ended);
  const auto running = Start(AddFunction([](PPCContext&, u8*) {
    while (true) std::atomic_signal_fence(std::memory_order_seq_cst);
  }));
  while (!running->is_running()) std::this_thread::yield();
  const auto event = make_object<XEvent>(kernel);
  event->Initialize(false, true);
  const u32 event_handle = event->handle();

  std::vector<u8> state(10000);
  stream::ByteStream out(state.data(), state.size());
  REQUIRE(kernel->Save(&out));
  // The state was saved while this thread still ran. It must end before the table is reset, and
  // the restored kernel must not know its id.
  running->Terminate(0);
  const u32 thread_id = ended->thread_id();
  const u32 thread_handle = ended->handle();
  table.Reset();
  // Its records would be restored with the guest's memory. Here they stay, and the restored thread
  // frees them, so this object is never destroyed. The pointer prevents a leak report.
  [[maybe_unused]] static XThread* volatile kept;
  kept = ended.release();

  stream::ByteStream in(state.data(), out.offset());
  REQUIRE(kernel->Restore(&in));
  CHECK(in.offset() == out.offset());
  const auto restored = kernel->GetThreadByID(thread_id);
  REQUIRE(restored);
  CHECK(restored->handle() == thread_handle);
  // The name comes back with the handle that was appended to it, once and not a second time.
  CHECK(restored->name() == fmt::format("Worker ({:08X})", thread_handle));
  CHECK(restored->exit_status() == 7);
  CHECK_FALSE(kernel->GetThreadByID(running->thread_id()));
  const u64 now = 0;
  // The absolute time 0 has long passed, so the wait cannot block. It succeeds only if the event
  // came back signaled.
  CHECK(table.LookupObject<XEvent>(event_handle)->Wait(0, 0, 0, &now) == 0);

  // Changing one bit at the start must make the restore fail instead of reading on.
  state[0] ^= 1;
  in.set_offset(0);
  CHECK_FALSE(kernel->Restore(&in));
}

}  // namespace
