#include "codegen/output/function_names.h"

#include <fmt/format.h>
#include <qel/logging.h>
#include <qel/platform/dynamic_library.h>

#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>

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

// What the SDK's headers declare or define as macros, and what the linker adds to every program.
constexpr std::string_view kHostNames[] = {
#include "host_names.inc"
};

// Generated code defines a function under its name with this prefix. The plain name is an alias,
// which the project's own code can replace.
const std::string kOriginal = "__imp__";

// Such as "r31", "cr6" and "s1", which a function calls its copies of the registers.
bool IsRegister(std::string_view name) {
  constexpr std::string_view kDigits = "0123456789";
  const std::size_t number = name.find_last_not_of(kDigits) + 1;
  const std::string_view file = name.substr(0, number);
  return number < name.size() &&
         (file == "r" || file == "f" || file == "s" || file == "v" || file == "cr");
}

class NameTable {
 public:
  NameTable() : names_{"main", "xstart"} {
    for (const std::string_view name : kReservedNames) names_.emplace(name);
    for (const std::string_view name : kHostNames) names_.emplace(name);
    if (!c_library_.Load("libm.so.6")) {
      QEL_LOG_WARN(log::codegen,
                   "Cannot load libm.so.6: function names may collide with the C library's");
    }
  }

  void Add(std::string name) { names_.insert(std::move(name)); }

  bool Accepts(const std::string& name, const FunctionNode& function) const {
    if (!IsIdentifier(name) || IsRegister(name) || names_.contains(name)) return false;
    // The project's sources may include headers that declare more of the C library.
    if (c_library_.GetRawSymbol(name.c_str())) return false;
    // The name may be that of an import, which is free for the import itself.
    const std::string original = kOriginal + name;
    return original == function.name || !names_.contains(original);
  }

 private:
  platform::DynamicLibrary c_library_;
  std::unordered_set<std::string> names_;
};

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

  NameTable taken;
  for (const FunctionNode& function : context.graph.functions()) taken.Add(function.name);
  for (const auto& [address, configured] : context.config.functions) {
    FunctionNode* function = context.graph.getFunction(address);
    if (!function || configured.name.empty() || configured.name == function->name ||
        replaced.contains(address)) {
      continue;
    }
    if (!taken.Accepts(configured.name, *function)) {
      QEL_LOG_WARN(
          log::codegen,
          "Function 0x{:08X} is written as {}: its configured name '{}' is taken or no name "
          "in C++",
          address, function->name, configured.name);
      continue;
    }
    taken.Add(configured.name);
    taken.Add(kOriginal + configured.name);
    function->given_name = configured.name;
  }
  return replaced;
}

}  // namespace qel::codegen
