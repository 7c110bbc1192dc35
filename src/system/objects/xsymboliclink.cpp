/*
 * Makes a symbolic link of the file system live as long as its kernel object. Initialize registers
 * the link and notes whether that worked, and the destructor removes only what was registered.
 */
#include <qel/filesystem/vfs.h>
#include <qel/stream/byte_stream.h>
#include <qel/system/kernel_state.h>
#include <qel/system/xsymboliclink.h>

namespace qel::system {

XSymbolicLink::XSymbolicLink(KernelState* kernel_state) : XObject(kernel_state, kObjectType) {}

XSymbolicLink::~XSymbolicLink() {
  // Without the check, an object whose path was already in use would remove the link that some
  // other owner had registered.
  if (registered_) kernel_state()->file_system()->UnregisterSymbolicLink(path_);
}

void XSymbolicLink::Initialize(std::string_view path, std::string_view target) {
  path_ = path;
  target_ = target;
  filesystem::VirtualFileSystem& files = *kernel_state()->file_system();
  // An existing link takes precedence, so a second one would have no effect.
  std::string existing;
  registered_ = !files.FindSymbolicLink(path, existing) && files.RegisterSymbolicLink(path, target);
}

bool XSymbolicLink::Save(stream::ByteStream* stream) {
  if (!SaveObject(stream)) return false;
  // Whether the link was registered is not saved, because Initialize finds that out anew on
  // restoring.
  stream->Write(path_);
  stream->Write(target_);
  return true;
}

object_ref<XSymbolicLink> XSymbolicLink::Restore(KernelState* kernel_state,
                                                 stream::ByteStream* stream) {
  auto link = make_object<XSymbolicLink>(kernel_state);
  if (!link->RestoreObject(stream)) return nullptr;
  // The path comes first in the stream, so it is read before the call whose argument reads the
  // target.
  const auto path = stream->Read<std::string>();
  link->Initialize(path, stream->Read<std::string>());
  return link;
}

}  // namespace qel::system
