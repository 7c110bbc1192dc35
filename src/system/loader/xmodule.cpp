/*
 * Ties a kernel module object to a loader record in guest memory, whose address the title uses as
 * the module's handle. The constructor stores the object's real handle in that record, and
 * GetFromHModule follows it back to the object. Save and Restore carry a module through a stream.
 */
#include <qel/status.h>
#include <qel/stream/byte_stream.h>
#include <qel/string/utf8.h>
#include <qel/system/guest_records.h>
#include <qel/system/kernel_state.h>
#include <qel/system/user_module.h>
#include <qel/system/xmemory.h>
#include <qel/system/xmodule.h>

namespace qel::system {

XModule::XModule(KernelState* kernel_state, ModuleType module_type)
    : XObject(kernel_state, kObjectType, FirstHandle::kLater),
      module_type_(module_type),
      hmodule_ptr_(memory()->SystemHeapAlloc(sizeof(X_LDR_DATA_TABLE_ENTRY))) {
  // The title knows a module by the address of its record.
  kernel_state->object_table()->AddHiddenHandle(this);
  if (hmodule_ptr_) loader_record()->handle = handle();
}

XModule::~XModule() {
  if (hmodule_ptr_) memory()->SystemHeapFree(hmodule_ptr_);
}

X_LDR_DATA_TABLE_ENTRY* XModule::loader_record() const {
  return memory()->TranslateVirtual<X_LDR_DATA_TABLE_ENTRY*>(hmodule_ptr_);
}

// A plain module has no sections to offer, so this always fails.
X_STATUS XModule::GetSection(std::string_view, u32*, u32*) { return status::kUnsuccessful; }

// Accepts the file name at the end of the path, the module's name or the whole path, each without
// regard to case.
bool XModule::Matches(std::string_view name) const {
  using namespace qel::string;
  return utf8_equal_case(utf8_find_name_from_path(path(), '\\'), name) ||
         utf8_equal_case(this->name(), name) || utf8_equal_case(path(), name);
}

object_ref<XModule> XModule::GetFromHModule(KernelState* kernel_state, u32 hmodule) {
  if (hmodule == 0) return nullptr;
  const auto* record = kernel_state->memory()->TranslateVirtual<X_LDR_DATA_TABLE_ENTRY*>(hmodule);
  return kernel_state->object_table()->LookupObject<XModule>(record->handle);
}

bool XModule::Save(stream::ByteStream* stream) {
  // The path goes first, because Restore needs it before there is an object.
  stream->Write(path());
  return SaveObject(stream);
}

object_ref<XModule> XModule::Restore(KernelState* kernel_state, stream::ByteStream* stream) {
  const std::string path = stream->Read<std::string>();
  return UserModule::Restore(kernel_state, stream, path);
}

}  // namespace qel::system
