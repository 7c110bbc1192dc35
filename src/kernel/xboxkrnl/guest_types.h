#pragma once

#include <qel/memory/byte_order.h>
#include <qel/ppc/export.h>
#include <qel/system/guest_records.h>
#include <qel/system/kernel_state.h>
#include <qel/system/object_table.h>
#include <qel/system/spin_lock.h>
#include <qel/system/thread_state.h>
#include <qel/system/xmemory.h>
#include <qel/types.h>

#include <cstddef>
#include <string_view>

#include "kernel/guest_access.h"

// Types and helpers shared by the exports of all families: guest strings, results, and the look-up
// of objects by handle or record.
namespace qel::kernel::xboxkrnl {

// Text with a length. Lengths count bytes, for wide text too.
struct X_ANSI_STRING {
  be_u16 length;
  be_u16 maximum_length;
  be_u32 buffer;
};
using X_UNICODE_STRING = X_ANSI_STRING;

struct X_OBJECT_ATTRIBUTES {
  be_u32 root_directory;
  be_u32 name;  // an X_ANSI_STRING, or 0
  be_u32 attributes;
};

struct X_IO_STATUS_BLOCK {
  be_u32 status;
  be_u32 information;
};

inline std::string_view Text(const X_ANSI_STRING* string) {
  if (!string || !string->buffer) return {};
  return {FromGuest<const char>(string->buffer), string->length};
}

// An object's name in the form that the file system and the object table use.
std::string_view ObjectName(const X_ANSI_STRING* name);
inline std::string_view ObjectName(const X_OBJECT_ATTRIBUTES* attributes) {
  return attributes ? ObjectName(FromGuest<const X_ANSI_STRING>(attributes->name))
                    : std::string_view();
}

// The object attached to a record that guest code points to.
template <typename T>
system::object_ref<T> ObjectOf(void* record) {
  return system::XObject::GetNativeObject<T>(system::kernel_state(), record);
}

// The header of a waitable record at that address, as guest code would initialise it. It detaches
// any object from the record.
constexpr system::X_DISPATCH_HEADER MakeDispatchHeader(u32 address, u32 type, u32 record_size,
                                                       u32 signal_state) {
  const u32 wait_list = address + u32{offsetof(system::X_DISPATCH_HEADER, wait_list)};
  return {.type = static_cast<u8>(type),
          .size = static_cast<u8>(record_size / sizeof(u32)),
          .signal_state = signal_state,
          .wait_list = {wait_list, wait_list}};
}

}  // namespace qel::kernel::xboxkrnl
