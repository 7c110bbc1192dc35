/*
 * Tests the table that maps guest handles to kernel objects, through counted handles, duplicates,
 * names, revocation, and saving and restoring. An object has a handle from its creation, while the
 * references that the tests hold are separate and keep it alive after its last handle is closed.
 * The last test writes the table ahead of the objects and reads them back in that order, so that
 * the objects return under the handles restored with the table.
 */
#include <qel/stream/byte_stream.h>
#include <qel/system/xevent.h>
#include <qel/system/xmutant.h>
#include <qel/system/xnotifylistener.h>
#include <qel/system/xsemaphore.h>
#include <qel/system/xsocket.h>

#include <catch2/catch_test_macros.hpp>
#include <vector>

#include "system/kernel_fixture.h"

namespace {

using namespace qel::system;
using qel::test::KernelFixture;

constexpr X_STATUS kInvalidHandle = 0xC0000008;

object_ref<XEvent> MakeEvent(KernelState* kernel, bool manual_reset, bool state) {
  auto event = make_object<XEvent>(kernel);
  event->Initialize(manual_reset, state);
  return event;
}

TEST_CASE_METHOD(KernelFixture, "a handle names its object until it is closed as often as opened") {
  const auto event = MakeEvent(kernel, false, false);
  const u32 handle = event->handle();
  CHECK(handle % 4 == 0);
  CHECK(table.LookupObject<XEvent>(handle) == event);
  CHECK_FALSE(table.LookupObject<XMutant>(handle));
  // Zero, the two pseudo-handle values, one that is not a multiple of 4 and one far from the
  // handle in use must find nothing.
  for (const u32 other : {0u, 0xFFFFFFFFu, 0xFFFFFFFEu, handle + 1, handle + 4000}) {
    CAPTURE(other);
    CHECK_FALSE(table.LookupObject(other));
  }

  // A handle starts with a count of 1, so this pair leaves it open, and one more release closes
  // it.
  CHECK(table.RetainHandle(handle) == 0);
  CHECK(table.ReleaseHandle(handle) == 0);
  u32 copy;
  CHECK(table.DuplicateHandle(handle, &copy) == 0);
  CHECK(table.GetObjectsByType<XEvent>().size() == 1);
  CHECK(table.ReleaseHandle(handle) == 0);
  CHECK(table.ReleaseHandle(handle) == kInvalidHandle);
  CHECK(event->handle() == copy);
  CHECK(table.RetainHandle(copy) == 0);
  // RemoveHandle closes the handle whatever its count, which is 2 here.
  CHECK(table.RemoveHandle(copy) == 0);
  CHECK(event->handle() == 0);
  CHECK(table.DuplicateHandle(copy, &copy) == kInvalidHandle);
}

TEST_CASE_METHOD(KernelFixture,
                 "a revoked handle leads nowhere, and stays taken until it is closed") {
  auto event = MakeEvent(kernel, false, false);
  const u32 record = event->GetOrCreateGuestObject();
  const u32 handle = event->handle();
  table.AddNameMapping("Taken", handle);
  // The count of handle is now 2, and copy will have 1. Revoking does not alter these, so handle
  // must still be released twice and copy once before the numbers can be given out again.
  table.RetainHandle(handle);
  u32 copy;
  table.DuplicateHandle(handle, &copy);
  table.Revoke(event.get());
  CHECK(event->handle() == 0);
  event.reset();
  // The guest record must keep its type after the reference to the revoked event is dropped.
  CHECK(memory.TranslateVirtual<X_DISPATCH_HEADER*>(record)->type == kSynchronizationEvent);
  CHECK_FALSE(table.LookupObject(handle));
  CHECK_FALSE(table.LookupObject(copy));
  CHECK(table.GetObjectByName("Taken", &copy) == 0xC0000034);
  CHECK(table.GetObjectsByType<XEvent>().empty());

  const auto next = MakeEvent(kernel, false, false);
  CHECK((next->handle() != handle && next->handle() != copy));
  CHECK(table.ReleaseHandle(handle) == 0);
  CHECK(table.ReleaseHandle(handle) == 0);
  CHECK(table.ReleaseHandle(handle) == kInvalidHandle);
  CHECK(table.ReleaseHandle(copy) == 0);
  // Of the two freed numbers, copy was closed last and comes back first. The reference to this
  // event is dropped at once, but its open handle keeps copy taken, so the next event gets handle.
  CHECK(MakeEvent(kernel, false, false)->handle() == copy);
  CHECK(MakeEvent(kernel, false, false)->handle() == handle);
  CHECK(table.LookupObject(next->handle()) == next);
}

TEST_CASE_METHOD(KernelFixture, "a name opens its object while that has a handle") {
  const auto event = MakeEvent(kernel, false, false);
  const u32 handle = event->handle();
  CHECK(table.AddNameMapping("Loaded", handle) == 0);
  CHECK(table.AddNameMapping("loaded", handle) == 0xC0000035);
  u32 found;
  // Opening by name ignores case and adds a count to the same handle. Two releases are therefore
  // needed before the name goes, even though event still refers to the object.
  CHECK(table.GetObjectByName("LOADED", &found) == 0);
  CHECK(found == handle);
  table.ReleaseHandle(handle);
  CHECK(event->object_name() == "Loaded");
  table.ReleaseHandle(handle);
  CHECK(table.GetObjectByName("Loaded", &found) == 0xC0000034);
}

TEST_CASE_METHOD(KernelFixture, "saved objects come back under their handles, in their states") {
  auto* const record = memory.TranslateVirtual<X_DISPATCH_HEADER*>(
      memory.SystemHeapAlloc(sizeof(X_DISPATCH_HEADER)));
  record->signal_state = 1;
  const auto event = XObject::GetNativeObject<XEvent>(kernel, record);
  const u32 event_handle = event->handle();
  u32 second_handle;
  table.AddHandle(event.get(), &second_handle);
  table.AddNameMapping("Loaded", event_handle);
  auto semaphore = make_object<XSemaphore>(kernel);
  REQUIRE(semaphore->Initialize(2, 5));
  auto listener = make_object<XNotifyListener>(kernel);
  listener->Initialize(1 << 5, 3);
  listener->EnqueueNotification(0x0A000001, 7);

  std::vector<u8> state(1000);
  qel::stream::ByteStream out(state.data(), state.size());
  CHECK(table.Save(&out));
  for (XObject* object :
       {static_cast<XObject*>(event.get()), static_cast<XObject*>(semaphore.get()),
        static_cast<XObject*>(listener.get())}) {
    // The type goes ahead of the object's own data because the restore has to know it before it
    // can read the rest.
    out.Write(object->type());
    CHECK(object->Save(&out));
  }
  CHECK_FALSE(make_object<XSocket>(kernel)->Save(&out));
  auto mutant = make_object<XMutant>(kernel);
  mutant->Initialize(true);
  CHECK_FALSE(mutant->Save(&out));

  table.Reset();
  qel::stream::ByteStream in(state.data(), state.size());
  CHECK(table.Restore(&in));
  // The type is read before Restore runs, so the stream then stands at the object's data. The
  // calls must follow the order of saving: event, semaphore, listener.
  const auto restore = [&] { return XObject::Restore(kernel, in.Read<XObject::Type>(), &in); };
  const auto restored = XObject::object_cast<XEvent>(restore());
  REQUIRE(restored);
  CHECK(table.LookupObject(event_handle) == restored);
  CHECK(table.LookupObject(second_handle) == restored);
  CHECK(restored->handle() == event_handle);
  CHECK(restored->object_name() == "Loaded");
  CHECK(XObject::GetNativeObject(kernel, record) == restored);
  // Set returns the former state, the 1 that signal_state was given above.
  CHECK(restored->Set(0, false) == 1);
  const auto restored_semaphore = XObject::object_cast<XSemaphore>(restore());
  REQUIRE(restored_semaphore);
  CHECK(restored_semaphore->count() == 2);
  CHECK(restored_semaphore->maximum_count() == 5);
  const auto restored_listener = XObject::object_cast<XNotifyListener>(restore());
  REQUIRE(restored_listener);
  u32 data;
  CHECK(restored_listener->DequeueNotification(0x0A000001, &data));

  qel::stream::ByteStream again(state.data(), state.size());
  // Restoring the table a second time succeeds, but the event must not be restored again while the
  // first restored one is still held.
  CHECK(table.Restore(&again));
  CHECK_FALSE(XObject::Restore(kernel, again.Read<XObject::Type>(), &again));
}

}  // namespace
