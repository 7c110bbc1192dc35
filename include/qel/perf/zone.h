#pragma once

// QEL_PROFILE_ZONE("name") shows the rest of its block as a named stretch of time in the Tracy
// profiler. It is empty unless the build found that.
#ifdef QEL_HAS_TRACY
#include <tracy/Tracy.hpp>
#define QEL_PROFILE_ZONE(name) ZoneNamedN(qel_profile_zone, name, TracyIsStarted)
#else
#define QEL_PROFILE_ZONE(name) static_cast<void>(0)
#endif
