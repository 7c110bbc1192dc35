#pragma once

#include <qel/types.h>

#include <nlohmann/json_fwd.hpp>
#include <unordered_set>

namespace qel::codegen {

struct CodegenContext;

// What the templates of a module's fixed files are rendered with. `replaced` holds the addresses of
// the functions that the runtime has in place of the module's own. The list "recomp_files" is still
// empty.
nlohmann::json BuildTemplateData(const CodegenContext& context,
                                 const std::unordered_set<u32>& replaced);

}  // namespace qel::codegen
