#pragma once

#include <qel/types.h>

namespace qel::ui {

// The part of a window that a presenter paints to. Used on the UI thread only.
class Surface {
 public:
  enum TypeIndex : u32 { kWin32Hwnd = 3 };
  // A set of surface types has bit N set for type N.
  static constexpr u32 kTypeFlagWin32Hwnd = 1u << kWin32Hwnd;

  virtual ~Surface() = default;

  virtual TypeIndex GetType() const = 0;

  // The size in pixels. Returns false, with 0 x 0, when there is no area to paint.
  bool GetSize(u32& width, u32& height) const {
    if (GetSizeImpl(width, height) && width && height) return true;
    width = height = 0;
    return false;
  }

  // The id of the display that shows the surface, or 0 when it is on none.
  virtual u32 GetMonitor() const = 0;

 protected:
  virtual bool GetSizeImpl(u32& width, u32& height) const = 0;
};

// A surface that DXGI can create a swap chain for. The Direct3D 12 layer takes an SDL_Window* as
// its window handle.
class Win32HwndSurface final : public Surface {
 public:
  explicit Win32HwndSurface(void* hwnd) : hwnd_(hwnd) {}

  TypeIndex GetType() const override { return kWin32Hwnd; }
  u32 GetMonitor() const override;
  void* hwnd() const { return hwnd_; }

 private:
  bool GetSizeImpl(u32& width, u32& height) const override;

  void* const hwnd_;
};

}  // namespace qel::ui
