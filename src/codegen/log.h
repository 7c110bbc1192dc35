#pragma once

#include <qel/logging.h>

namespace qel::log {

// The category of everything the recompiler's analysis and emission report.
inline LogCategoryId codegen() {
  static const LogCategoryId id = RegisterLogCategory("codegen");
  return id;
}

}  // namespace qel::log
