/*
 * Checks how the kernel gives out and takes back slots of thread-local storage, and how threads
 * store values in them. The test writes the process's bitmap of free slots itself and then runs
 * its checks inside a host thread, because the allocation calls want a thread's context.
 */
#include <qel/system/guest_records.h>
#include <qel/system/thread_state.h>

#include "captured_log.h"
#include "system/thread_fixture.h"

namespace {

using namespace qel;
using namespace qel::system;
using test::ThreadFixture;

constexpr u32 kNone = 0xFFFFFFFF;

TEST_CASE_METHOD(ThreadFixture, "slots are given out from the first one, and come back empty") {
  be_u32* const free_slots =
      memory.TranslateVirtual<X_KPROCESS*>(kernel->GetTitleProcess())->free_tls_slots;
  // This thread is created suspended and serves only as a second owner of slots.
  const auto other = Start(AddFunction([](PPCContext&, u8*) {}), 0, XThread::kCreateSuspended);
  const auto thread = make_object<XHostThread>(kernel, 0, 0, [&] {
    PPCContext* context = runtime::current_ppc_context();
    CHECK(kernel->AllocateTLS(context) == kNone);
    // The highest bit of a word is its first slot: 0xF0000000 frees slots 0 to 3, and 0x8000 in
    // the second word is slot 32 + 16 = 48.
    free_slots[0] = 0xF0000000;
    free_slots[1] = 0x00008000;
    for (const u32 slot : {0u, 1u, 2u, 3u, 48u, kNone}) {
      CHECK(kernel->AllocateTLS(context) == slot);
    }

    // Host threads have slots too, because they run the guest's callbacks.
    XThread* const threads[] = {other.get(), XThread::GetCurrentThread()};
    for (XThread* const thread : threads) CHECK(thread->SetTLSValue(3, 7));
    // Freeing must zero the slot in both threads, or the next user would find the old 7.
    kernel->FreeTLS(context, 3);
    u32 value;
    for (const XThread* const thread : threads) {
      CHECK(thread->GetTLSValue(3, &value));
      CHECK(value == 0);
    }
    CHECK(kernel->AllocateTLS(context) == 3);

    // Without a word from the image there is room for 1024.
    CHECK(other->SetTLSValue(1023, 1));
    CHECK_FALSE(other->SetTLSValue(1024, 1));
    CHECK_FALSE(other->GetTLSValue(1024, &value));

    const test::CapturedLog log;
    kernel->FreeTLS(context, 48);
    kernel->FreeTLS(context, 48);
    kernel->FreeTLS(context, 300);
    CHECK(log.Messages() == std::vector<std::string>{"FreeTLS: slot 48 already free",
                                                     "FreeTLS: invalid TLS slot 300"});
    return 0;
  });
  REQUIRE(thread->Create() == 0);
  Join(thread);
}

}  // namespace
