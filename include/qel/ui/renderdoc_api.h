#pragma once

#include <qel/platform/dynamic_library.h>

#include <memory>

namespace qel::ui {

// A connection to the in-application API of the RenderDoc graphics debugger.
class RenderDocAPI {
 public:
  // Null, silently, when the library is missing or refuses API version 1.0.0.
  static std::unique_ptr<RenderDocAPI> CreateIfConnected();

 private:
  platform::DynamicLibrary library_;
  void* function_table_ = nullptr;
};

}  // namespace qel::ui
