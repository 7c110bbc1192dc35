#include <qel/ppc/export.h>

#include <algorithm>
#include <iterator>

#include "kernel/xboxkrnl/calls.h"

namespace qel::kernel::xboxkrnl {
namespace {

struct ErrorCode {
  X_STATUS status;
  u32 error;
};

// In ascending order.
constexpr ErrorCode kErrorCodes[] = {
    {0x00000102, 258},   // a wait timed out
    {0x00000103, 997},   // still going on
    {0x80000002, 998},   // misaligned data
    {0x80000005, 234},   // more data than fits
    {0x80000006, 18},    // no more files
    {0x80000011, 170},   // device busy
    {0x8000001A, 259},   // no more entries
    {0xC0000001, 31},    // unsuccessful
    {0xC0000002, 1},     // not implemented
    {0xC0000003, 87},    // invalid information class
    {0xC0000004, 24},    // wrong length of a record
    {0xC0000005, 998},   // access violation
    {0xC0000006, 999},   // a page could not be read
    {0xC0000008, 6},     // invalid handle
    {0xC000000B, 87},    // no such thread
    {0xC000000D, 87},    // invalid parameter
    {0xC000000E, 2},     // no such device
    {0xC000000F, 2},     // no such file
    {0xC0000010, 1},     // the device does not do that
    {0xC0000011, 38},    // end of file
    {0xC0000012, 34},    // wrong volume
    {0xC0000013, 21},    // no medium
    {0xC0000014, 1785},  // unrecognised medium
    {0xC0000015, 27},    // no such sector
    {0xC0000017, 8},     // no memory
    {0xC0000018, 487},   // conflicting addresses
    {0xC0000019, 487},   // not mapped
    {0xC000001A, 87},    // memory cannot be freed
    {0xC000001C, 1},     // no such system call
    {0xC0000021, 5},     // committed already
    {0xC0000022, 5},     // access denied
    {0xC0000023, 122},   // buffer too small
    {0xC0000024, 6},     // object of another type
    {0xC000002D, 487},   // not committed
    {0xC0000030, 87},    // parameters that exclude each other
    {0xC0000032, 1393},  // disk damaged
    {0xC0000033, 123},   // invalid name
    {0xC0000034, 2},     // name not found
    {0xC0000035, 183},   // name taken
    {0xC0000037, 6},     // disconnected
    {0xC0000039, 161},   // invalid path
    {0xC000003A, 3},     // path not found
    {0xC000003B, 161},   // malformed path
    {0xC000003E, 23},    // damaged data
    {0xC000003F, 23},    // wrong checksum
    {0xC0000043, 32},    // in use by others
    {0xC0000044, 1816},  // quota exceeded
    {0xC0000045, 87},    // invalid page protection
    {0xC0000046, 288},   // mutant owned by another thread
    {0xC0000047, 298},   // semaphore limit exceeded
    {0xC000004A, 156},   // suspended too often
    {0xC000004B, 5},     // thread is ending
    {0xC0000054, 33},    // part of the file locked
    {0xC0000055, 33},    // lock not granted
    {0xC0000056, 5},     // about to be deleted
    {0xC000007A, 127},   // no such procedure
    {0xC000007F, 112},   // disk full
    {0xC000009A, 1450},  // no resources
    {0xC000009C, 23},    // device reports damaged data
    {0xC000009D, 1167},  // device not connected
    {0xC000009F, 487},   // freed in the middle
    {0xC00000A0, 487},   // not allocated
    {0xC00000A2, 19},    // write-protected
    {0xC00000A3, 21},    // device not ready
    {0xC00000B5, 121},   // a transfer timed out
    {0xC00000BA, 5},     // is a folder
    {0xC00000BB, 50},    // not supported
    {0xC00000D4, 17},    // on another device
    {0xC00000EF, 87},    // invalid first parameter
    {0xC00000F0, 87},    // invalid second parameter
    {0xC00000F1, 87},    // invalid third parameter
    {0xC00000F2, 87},    // invalid fourth parameter
    {0xC0000101, 145},   // folder not empty
    {0xC0000102, 1392},  // file damaged
    {0xC0000103, 267},   // no folder
    {0xC0000106, 206},   // name too long
    {0xC0000120, 995},   // cancelled
    {0xC0000121, 5},     // cannot be deleted
    {0xC0000123, 5},     // deleted
    {0xC0000128, 6},     // closed
    {0xC0000135, 126},   // library not found
    {0xC0000138, 182},   // no such ordinal in the library
    {0xC0000139, 127},   // no such name in the library
    {0xC0000142, 1114},  // library refused to start
    {0xC0000225, 1168},  // not found
    {0xC0000236, 1225},  // connection refused
    {0xC0000263, 127},   // entry point not found
};
static_assert(std::ranges::is_sorted(kErrorCodes, {}, &ErrorCode::status));

}  // namespace

u32 plRtlNtStatusToDosError(X_STATUS status) {
  constexpr u32 kApplicationDefined = 0x20000000;
  constexpr u32 kFacility = 0x0FFF0000;
  constexpr u32 kErrorFacility = 0x00070000;  // carries an error code in its lower half
  constexpr u32 kNoMessage = 317;
  if (status == 0 || status & kApplicationDefined) return status;
  if ((status & kFacility) == kErrorFacility) return status & 0xFFFF;
  const auto found = std::ranges::lower_bound(kErrorCodes, status, {}, &ErrorCode::status);
  return found != std::end(kErrorCodes) && found->status == status ? found->error : kNoMessage;
}

u32 RtlNtStatusToDosError_entry(X_STATUS status) { return plRtlNtStatusToDosError(status); }
QEL_EXPORT(RtlNtStatusToDosError)

}  // namespace qel::kernel::xboxkrnl
