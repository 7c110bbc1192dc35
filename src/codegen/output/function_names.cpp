#include "codegen/output/function_names.h"

#include <fmt/format.h>
#include <qel/logging.h>
#include <qel/platform/dynamic_library.h>

#include <iterator>
#include <string>
#include <string_view>
#include <unordered_set>

#include "codegen/analysis/codegen_context.h"
#include "codegen/log.h"
#include "codegen/output/escape.h"

namespace qel::codegen {
namespace {

// The keywords of C++, and the names that a function has for its own variables.
constexpr std::string_view kReservedNames[] = {"alignas",       "alignof",     "and",
                                               "and_eq",        "asm",         "auto",
                                               "bitand",        "bitor",       "bool",
                                               "break",         "case",        "catch",
                                               "char",          "char8_t",     "char16_t",
                                               "char32_t",      "class",       "compl",
                                               "concept",       "const",       "consteval",
                                               "constexpr",     "constinit",   "const_cast",
                                               "continue",      "co_await",    "co_return",
                                               "co_yield",      "decltype",    "default",
                                               "delete",        "do",          "double",
                                               "dynamic_cast",  "else",        "enum",
                                               "explicit",      "export",      "extern",
                                               "false",         "float",       "for",
                                               "friend",        "goto",        "if",
                                               "inline",        "int",         "long",
                                               "mutable",       "namespace",   "new",
                                               "noexcept",      "not",         "not_eq",
                                               "nullptr",       "operator",    "or",
                                               "or_eq",         "private",     "protected",
                                               "public",        "register",    "reinterpret_cast",
                                               "requires",      "return",      "short",
                                               "signed",        "sizeof",      "static",
                                               "static_assert", "static_cast", "struct",
                                               "switch",        "template",    "this",
                                               "thread_local",  "throw",       "true",
                                               "try",           "typedef",     "typeid",
                                               "typename",      "union",       "unsigned",
                                               "using",         "virtual",     "void",
                                               "volatile",      "wchar_t",     "while",
                                               "xor",           "xor_eq",      "base",
                                               "ctr",           "ctx",         "ea",
                                               "env",           "reserved",    "temp",
                                               "vTemp",         "xer"};

}  // namespace

std::unordered_set<u32> SettleFunctionNames(CodegenContext& context) {
  std::unordered_set<u32> replaced;
  for (const auto& [name, address] : context.config.qelcrt) {
    if (!context.graph.hasFunction(address)) {
      QEL_LOG_WARN(log::codegen, "[qelcrt] {} replaces nothing: no function starts at 0x{:08X}",
                   name, address);
      continue;
    }
    replaced.insert(address);
    context.graph.renameFunction(address, fmt::format("qelcrt_{}", name));
  }

  // The standard headers declare what the C library defines, and C++ allows one C function of a
  // name.
  platform::DynamicLibrary c_library;
  if (!c_library.Load("libm.so.6"))
    QEL_LOG_WARN(log::codegen,
                 "Cannot load libm.so.6: function names may collide with the C library's");
  std::unordered_set<std::string_view> taken(std::begin(kReservedNames), std::end(kReservedNames));
  taken.insert({"main", "xstart"});
  for (const FunctionNode& function : context.graph.functions()) {
    if (function.authority != FunctionAuthority::config) taken.insert(function.name);
  }
  for (FunctionNode& function : context.graph.functions()) {
    if (function.authority != FunctionAuthority::config) continue;
    const bool usable =
        IsIdentifier(function.name) && !c_library.GetRawSymbol(function.name.c_str());
    if (usable && taken.insert(function.name).second) continue;
    std::string name = fmt::format("sub_{:08X}", function.address);
    if (name == function.name) continue;
    QEL_LOG_WARN(log::codegen,
                 "Function 0x{:08X} is written as {}: its configured name '{}' is taken or no name "
                 "in C++",
                 function.address, name, function.name);
    function.setName(std::move(name));
  }
  return replaced;
}

}  // namespace qel::codegen
