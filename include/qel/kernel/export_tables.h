#pragma once

namespace qel::runtime {
class ExportResolver;
}

// Tells a resolver what each of the console's own modules exports under which ordinal. The records
// live for the whole process; resolvers share them.
namespace qel::kernel {

namespace xboxkrnl {
void RegisterExportTable(runtime::ExportResolver* resolver);
}
namespace xam {
void RegisterExportTable(runtime::ExportResolver* resolver);
}
namespace xbdm {
void RegisterExportTable(runtime::ExportResolver* resolver);
}

}  // namespace qel::kernel
