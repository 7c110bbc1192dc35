#pragma once

#include <qel/system/xobject.h>

#include <string>
#include <string_view>

namespace qel::system {

// A link in the guest's file namespace. One that the object added lasts as long as the object.
class XSymbolicLink : public XObject {
 public:
  static constexpr Type kObjectType = Type::kSymbolicLink;

  explicit XSymbolicLink(KernelState* kernel_state);
  ~XSymbolicLink() override;

  void Initialize(std::string_view path, std::string_view target);
  const std::string& path() const { return path_; }
  const std::string& target() const { return target_; }

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XSymbolicLink> Restore(KernelState* kernel_state, stream::ByteStream* stream);

 private:
  std::string path_;
  std::string target_;
  bool registered_ = false;
};

}  // namespace qel::system
