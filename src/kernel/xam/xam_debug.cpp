/*
 * Passes four kinds of debug text from the title to the log, each marked with its function's name.
 * A null text is ignored. The text is an argument, not the format string, so braces in it are
 * logged as they are.
 */
#include <qel/logging.h>
#include <qel/memory/byte_order.h>
#include <qel/ppc/export.h>

#include <algorithm>
#include <string>

// A title's debug output is written to the log.

namespace qel::kernel::xam {

void OutputDebugStringA_entry(MappedPtr<const char> text) {
  if (text) QEL_LOG_INFO(log::krnl, "OutputDebugStringA: {}", text.value());
}
QEL_EXPORT(OutputDebugStringA)

void OutputDebugStringW_entry(MappedPtr<const char16_t> text) {
  if (!text) return;
  const auto wide = memory::load_and_swap<std::u16string>(text.host_address());
  // One character per UTF-16 unit: ASCII is kept and anything else becomes "?", so a surrogate
  // pair gives two.
  std::string narrow(wide.size(), '?');
  std::ranges::transform(wide, narrow.begin(),
                         [](char16_t unit) { return unit < 128 ? static_cast<char>(unit) : '?'; });
  QEL_LOG_INFO(log::krnl, "OutputDebugStringW: {}", narrow);
}
QEL_EXPORT(OutputDebugStringW)

void RtlOutputDebugString_entry(MappedPtr<const char> text) {
  if (text) QEL_LOG_INFO(log::krnl, "RtlOutputDebugString: {}", text.value());
}
QEL_EXPORT(RtlOutputDebugString)

void RtlDebugTrace_entry(MappedPtr<const char> text) {
  if (text) QEL_LOG_INFO(log::krnl, "RtlDebugTrace: {}", text.value());
}
QEL_EXPORT(RtlDebugTrace)

}  // namespace qel::kernel::xam
