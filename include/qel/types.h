#pragma once

#include <cstddef>
#include <cstdint>

// Short names for the widths that guest registers and guest records are made of. They stand at
// global scope because generated code uses them unqualified.
using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using i8 = std::int8_t;
using i16 = std::int16_t;
using i32 = std::int32_t;
using i64 = std::int64_t;
using f32 = float;
using f64 = double;

// The guest's result codes; qel/status.h has their values.
using X_STATUS = u32;
using X_RESULT = u32;
using X_HRESULT = u32;
