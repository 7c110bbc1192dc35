/*
 * Tries three kernel objects that hand out entries in order: notification listeners, lists linked
 * through guest memory, and enumerators that copy items into a caller's buffer. The kernel comes
 * from the fixture; each case fills an object, empties it and checks how it reports that nothing
 * is left.
 */
#include <qel/system/guest_records.h>
#include <qel/system/native_list.h>
#include <qel/system/xenumerator.h>
#include <qel/system/xnotifylistener.h>

#include <catch2/catch_test_macros.hpp>
#include <vector>

#include "system/kernel_fixture.h"

namespace {

using namespace qel;
using namespace qel::system;
using test::KernelFixture;

// A timeout of zero, so a wait returns at once: 0 if the listener is signaled, 0x102 if not.
constexpr u64 kNow = 0;

object_ref<XNotifyListener> Listen(KernelState* kernel, u64 mask, u32 max_version) {
  auto listener = make_object<XNotifyListener>(kernel);
  listener->Initialize(mask, max_version);
  return listener;
}

TEST_CASE_METHOD(KernelFixture, "a listener hears of the areas and versions that it asked for") {
  const auto listener = Listen(kernel, 1 << 5, 2);
  constexpr u32 kArea = 5 << 25;
  // The area is in the bits from 25 up, the version in those from 16 up. Number 3 has version 3,
  // above the limit of 2, and number 4 belongs to area 6, so 1, 2 and 5 get through.
  const u32 ids[] = {kArea | 1, kArea | 2 << 16 | 2, kArea | 3 << 16 | 3, 6 << 25 | 4, kArea | 5};
  for (const u32 id : ids) kernel->BroadcastNotification(id, id & 0xFFFF);
  CHECK(listener->Wait(0, 0, 0, &kNow) == 0);
  u32 data = 0;
  // Asking for an id takes it out of turn; the others keep their order.
  CHECK(listener->DequeueNotification(kArea | 5, &data));
  CHECK(data == 5);
  CHECK_FALSE(listener->DequeueNotification(kArea | 5, &data));
  std::vector<u32> heard;
  for (u32 id; listener->DequeueNotification(&id, &data);) heard.push_back(data);
  CHECK(heard == std::vector<u32>{1, 2});
  CHECK(listener->Wait(0, 0, 0, &kNow) == 0x102);
}

TEST_CASE_METHOD(KernelFixture, "a listener without a handle hears nothing more") {
  const auto listener = Listen(kernel, 1 << 5, 0);
  // The reference still keeps the object alive, but the kernel no longer delivers to it.
  listener->ReleaseHandle();
  kernel->BroadcastNotification(5 << 25, 0);
  u32 data;
  CHECK_FALSE(listener->DequeueNotification(5 << 25, &data));
}

TEST_CASE_METHOD(KernelFixture, "a list in guest memory keeps the order of its entries") {
  util::NativeList& list = *kernel->dpc_list();
  const u32 entries = memory.SystemHeapAlloc(3 * sizeof(X_LIST_ENTRY));
  for (u32 i = 0; i < 3; ++i) list.Insert(entries + i * u32{sizeof(X_LIST_ENTRY)});
  // Taken from the middle, so its neighbors must be linked to each other.
  list.Remove(entries + sizeof(X_LIST_ENTRY));
  CHECK(list.Shift() == entries);
  CHECK_FALSE(list.IsEmpty());
  CHECK(list.Shift() == entries + 2 * sizeof(X_LIST_ENTRY));
  CHECK(list.IsEmpty());
  CHECK(list.Shift() == 0);
}

TEST_CASE_METHOD(KernelFixture, "an enumerator gives its items batch by batch") {
  const auto enumerator = make_object<XStaticEnumerator<be_u32>>(kernel, 2);
  void* extra;
  CHECK(enumerator->Initialize(3, 0xFE, 0x20005, 0x20007, 1, 8, &extra) == 0);
  auto* const record = memory.TranslateVirtual<X_KENUMERATOR*>(enumerator->guest_object());
  // The 8 extra bytes lie directly behind the record.
  CHECK(record + 1 == extra);
  CHECK((record->app_id == 0xFE && record->close_message == 0x20007 && record->user_index == 3));
  CHECK(record->items_per_enumerate == 2);
  CHECK(XObject::GetNativeObject(kernel, record) == enumerator);

  for (u32 i = 1; i <= 3; ++i) *enumerator->AppendItem() = i;
  be_u32 batch[2] = {};
  const auto next = [&](u32* count) {
    return enumerator->WriteItems(0, reinterpret_cast<u8*>(batch), count);
  };
  u32 count = 0;
  CHECK(next(&count) == 0);
  CHECK((count == 2 && batch[0] == 1 && batch[1] == 2));
  CHECK(next(&count) == 0);
  // One item was left, so the second place still holds the 2 of the first batch.
  CHECK((count == 1 && batch[0] == 3 && batch[1] == 2));
  CHECK(next(&count) == 18);
}

}  // namespace
