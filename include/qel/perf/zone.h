#pragma once

// QEL_PROFILE_ZONE("name") shows the rest of its block as a named stretch of time in the Tracy
// profiler. It is empty unless the build found that.
#ifdef QEL_HAS_TRACY
#include <tracy/Tracy.hpp>
#define QEL_PROFILE_ZONE(name) ZoneNamedN(qel_profile_zone, name, TracyIsStarted)
// Marks the end of a guest frame.
#define QEL_PROFILE_FRAME()        \
  do {                             \
    if (TracyIsStarted) FrameMark; \
  } while (false)
#else
#define QEL_PROFILE_ZONE(name) static_cast<void>(0)
#define QEL_PROFILE_FRAME() static_cast<void>(0)
#endif

// QEL_PROFILE_FIBER(name) tells the profiler that the thread now runs the fiber of that name, which
// must stay valid; null means the thread itself. This requires a Tracy built with TRACY_FIBERS.
#if defined(QEL_HAS_TRACY) && defined(TRACY_FIBERS)
#define QEL_PROFILE_FIBER(name)                 \
  do {                                          \
    if (!TracyIsStarted) break;                 \
    if (const char* qel_fiber_name_ = (name)) { \
      TracyFiberEnter(qel_fiber_name_);         \
    } else {                                    \
      TracyFiberLeave;                          \
    }                                           \
  } while (false)
#else
#define QEL_PROFILE_FIBER(name) static_cast<void>(0)
#endif

// QEL_PROFILE_PLOT("name", value) adds an integer to the profiler's graph of that name.
#ifdef QEL_HAS_TRACY
#define QEL_PROFILE_PLOT(name, value)                                 \
  do {                                                                \
    if (TracyIsStarted) TracyPlot(name, static_cast<int64_t>(value)); \
  } while (false)
#else
#define QEL_PROFILE_PLOT(name, value) static_cast<void>(sizeof(value))
#endif
