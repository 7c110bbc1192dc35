#pragma once

#include <qel/d3d12/d3d12.h>

namespace qel::graphics::d3d12 {

// Logs why the device was removed and, where it keeps them, its last operations and page fault.
void LogDeviceRemovalDiagnostics(IUnknown* device, HRESULT reason);

}  // namespace qel::graphics::d3d12
