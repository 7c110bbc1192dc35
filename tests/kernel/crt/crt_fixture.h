#pragma once

#include <qel/platform/dynamic_library.h>

#include <stdexcept>
#include <string>

#include "kernel/export_fixture.h"

namespace qel::test {

// Calls the replacements of the game's C routines as recompiled code does.
struct CrtFixture : ExportFixture {
  static PPCFunc* Find(const char* name) {
    static const platform::DynamicLibrary runtime = [] {
      platform::DynamicLibrary library;
      if (!library.Load("libqelruntime.so")) throw std::runtime_error("no libqelruntime.so");
      return library;
    }();
    void* const function = runtime.GetRawSymbol((std::string("qelcrt_") + name).c_str());
    if (!function) throw std::invalid_argument(name);
    return reinterpret_cast<PPCFunc*>(function);
  }

  // A call that ends its thread drops this frame, so the name must not be a string to destroy.
  template <typename... Args>
  u64 Crt(const char* name, const Args&... args) {
    return Call(Find(name), args...);
  }
};

}  // namespace qel::test
