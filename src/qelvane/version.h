#pragma once

#include <string_view>

namespace qelvane {

// The version that projects require and are stamped with.
extern const std::string_view kSdkVersion;
// Part of what generated code depends on.
extern const std::string_view kDevelopmentVersion;
// For people: in four parts, with the commit that the program was built from.
extern const std::string_view kFullSdkVersion;

}  // namespace qelvane
