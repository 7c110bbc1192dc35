/*
 * Measures an event's set-and-wait round trip three ways: on the host's event, through a kernel
 * handle, and through a dispatch header in guest memory. The kernel ways are printed as multiples
 * of the host time. A runtime in tool mode supplies the object table and the memory.
 */
#include <qel/runtime.h>
#include <qel/system/guest_records.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xevent.h>
#include <qel/system/xmemory.h>
#include <qel/thread/wait.h>

#include "bench.h"

namespace qel::bench {

using namespace qel::system;

// What guest code pays when it looks a handle up, or signals and waits, next to the host's event
// alone.
void kernel_objects() {
  Runtime runtime({}, {}, {}, {}, {});
  if (runtime.Setup({.tool_mode = true}) != 0) return;
  KernelState* const kernel = runtime.kernel_state();
  util::ObjectTable& table = *kernel->object_table();

  const auto host_event = thread::Event::CreateAutoResetEvent(false);
  // Setting first lets the endless wait return at once, and the auto reset leaves the event
  // unsignaled for the next pass.
  const double host = Measure([&] {
    host_event->Set();
    thread::Wait(host_event.get(), false, std::chrono::milliseconds(-1));
  });

  const auto event = make_object<XEvent>(kernel);
  event->Initialize(false, false);
  const u32 handle = event->handle();
  Print("object looked up by its handle", Measure([&] { table.LookupObject<XEvent>(handle); }));
  const double by_handle = Measure([&] {
    table.LookupObject<XEvent>(handle)->Set(0, false);
    XObject::WaitFor(table.LookupObject(handle), 0, 0, 0, nullptr);
  });
  Print("event set and waited for by handle", by_handle, "the host's", host);

  auto* const record = kernel->memory()->TranslateVirtual<X_DISPATCH_HEADER*>(
      kernel->memory()->SystemHeapAlloc(sizeof(X_DISPATCH_HEADER)));
  // The type marks the bare header as an auto-reset event before GetNativeObject first sees it.
  record->type = kSynchronizationEvent;
  const double by_record = Measure([&] {
    XObject::GetNativeObject<XEvent>(kernel, record)->Set(0, false);
    XObject::WaitFor(XObject::GetNativeObject(kernel, record), 0, 0, 0, nullptr);
  });
  Print("the same through a record of guest code", by_record, "the host's", host);
}

}  // namespace qel::bench
