#pragma once

#include <qel/d3d12/d3d12.h>
#include <qel/types.h>

#include <atomic>
#include <string_view>

namespace qel::d3d12_vulkan {

// Reference counting and QueryInterface for an object that implements `Interface`, which derives
// from `Bases`.
template <typename Interface, typename... Bases>
class ComObject : public Interface {
 public:
  ComObject() = default;
  ComObject(const ComObject&) = delete;
  ComObject& operator=(const ComObject&) = delete;

  HRESULT QueryInterface(const IID& iid, void** object) override {
    const bool found =
        iid == IUnknown::kIid || ((iid == Interface::kIid) || ... || (iid == Bases::kIid));
    if (found) AddRef();
    *object = found ? static_cast<Interface*>(this) : nullptr;
    return found ? S_OK : E_NOINTERFACE;
  }
  u32 AddRef() override { return ++references_; }
  u32 Release() override {
    const u32 references = --references_;
    if (references == 0) delete this;
    return references;
  }

 protected:
  virtual ~ComObject() = default;

 private:
  std::atomic<u32> references_ = 1;
};

template <typename T, typename... Arguments>
ComPtr<T> MakeCom(Arguments&&... arguments) {
  return ComPtr<T>::Adopt(new T(std::forward<Arguments>(arguments)...));
}

// Ends a creation call. A null object has failed, and has logged why.
template <typename T>
HRESULT ReturnAs(const ComPtr<T>& object, const IID& iid, void** output) {
  if (object) return object->QueryInterface(iid, output);
  *output = nullptr;
  return E_FAIL;
}

// Logs that a call or an argument is not supported, the first time for each text, and returns
// E_NOTIMPL.
HRESULT Unsupported(std::string_view what);

}  // namespace qel::d3d12_vulkan
