/*
 * Merges the known keys of one parsed TOML table into a RecompilerConfig that may already hold
 * values from earlier tables. ApplyToml wraps the table, the target and the source name in a Layer
 * and passes it to one step per group of keys. Plain settings run through small arrays of key and
 * member pointer into the merge helpers, while lists and keyed tables are read entry by entry and
 * stored under an address, number or name. Nothing but the configuration carries over between
 * calls, so the order of the calls decides which value wins: the later table.
 */
#include "codegen/config/config_keys.h"

#include <fmt/format.h>

#include <cstdlib>
#include <limits>
#include <optional>
#include <utility>

#include "codegen/log.h"

namespace qel::codegen {
namespace {

// The member pointer lets one loop in ApplyScalars serve every row. A new text setting needs a
// field in RecompilerConfig and a row here.
constexpr struct {
  std::string_view key;
  std::string RecompilerConfig::* field;
} kTexts[] = {
    {"project_name", &RecompilerConfig::project_name},
    {"file_path", &RecompilerConfig::file_path},
    {"out_directory_path", &RecompilerConfig::out_directory_path},
    {"template_dir", &RecompilerConfig::template_dir},
};

// Plain bool fields. `is_dll` is an optional, so it has another type and is read apart from these.
constexpr struct {
  std::string_view key;
  bool RecompilerConfig::* field;
} kSwitches[] = {
    {"skip_lr", &RecompilerConfig::skip_lr},
    {"skip_msr", &RecompilerConfig::skip_msr},
    {"ctr_as_local", &RecompilerConfig::ctr_as_local},
    {"xer_as_local", &RecompilerConfig::xer_as_local},
    {"reserved_as_local", &RecompilerConfig::reserved_as_local},
    {"cr_as_local", &RecompilerConfig::cr_as_local},
    {"non_argument_as_local", &RecompilerConfig::non_argument_as_local},
    {"non_volatile_as_local", &RecompilerConfig::non_volatile_as_local},
    {"generate_exception_handlers", &RecompilerConfig::generate_exception_handlers},
};

// The key is a C string because ApplyScalars also uses it to index `routine_places`, whose keys
// are std::string. A string_view would not convert implicitly.
constexpr struct {
  const char* key;
  u32 RecompilerConfig::* field;
} kRoutines[] = {
    {"longjmp_address", &RecompilerConfig::longjmp_address},
    {"setjmp_address", &RecompilerConfig::setjmp_address},
};

// ApplyAnalysis looks these up inside [analysis], not at the top level.
constexpr struct {
  std::string_view key;
  u32 RecompilerConfig::* field;
} kAnalysisLimits[] = {
    {"max_jump_extension", &RecompilerConfig::max_jump_extension},
    {"data_region_threshold", &RecompilerConfig::data_region_threshold},
    {"large_function_threshold", &RecompilerConfig::large_function_threshold},
};

// One table that is being applied.
struct Layer {
  // Both references are borrowed from the caller of ApplyToml, so a Layer must not outlive that
  // call.
  const toml::table& table;
  RecompilerConfig& config;
  std::string_view source;

  const toml::table* Table(std::string_view key) const { return table[key].as_table(); }
  // The elements of a list; none when the value is no list.
  const toml::array& List(std::string_view key) const {
    // An empty array instead of a null pointer lets callers loop without a check. It is static
    // because it is returned by reference.
    static const toml::array none;
    const toml::array* list = table[key].as_array();
    return list ? *list : none;
  }

  template <typename... Args>
  void Report(const toml::node& node, fmt::format_string<Args...> format, Args&&... args) const {
    // The finished message goes in as an argument, so braces in a user's key or name are not taken
    // for placeholders.
    QEL_LOG_ERROR(log::codegen, "{} ({})", fmt::format(format, std::forward<Args>(args)...),
                  PlaceOf(node, source));
  }
};

// Addresses may be written as any whole number; their low half is meant.
std::optional<u32> AddressFrom(const toml::node* node) {
  // Reading 64 bits and then cutting to 32 accepts spellings that the `value<u32>()` reads below
  // refuse: -1 becomes 0xFFFFFFFF and 0x182000000 becomes 0x82000000. A null node or a value that
  // is no number gives nothing.
  const auto value = node ? node->value<i64>() : std::nullopt;
  return value ? std::optional(static_cast<u32>(*value)) : std::nullopt;
}

// An empty `next` stands for a missing key, so a later table can replace a text but not clear it.
// A default counts as an earlier value: replacing the initial project name "qel" is logged as an
// override.
void MergeScalar(std::string_view name, std::string& value, const std::string& next) {
  if (next.empty() || next == value) return;
  if (!value.empty()) {
    QEL_LOG_DEBUG(log::codegen, "[config]   {}: \"{}\" -> \"{}\" (overridden)", name, value, next);
  }
  value = next;
}

// Here 0 stands for a missing key. With 16 in place, a `next` of 0 keeps 16, while 8 replaces it
// and logs "16 -> 8".
void MergeScalar(std::string_view name, u32& value, u32 next) {
  if (next == 0 || next == value) return;
  if (value != 0) {
    QEL_LOG_DEBUG(log::codegen, "[config]   {}: {} -> {} (overridden)", name, value, next);
  }
  value = next;
}

// The optional keeps a missing key apart from an explicit false, so a later table can turn a
// switch off again.
void MergeBool(std::string_view name, bool& value, std::optional<bool> next) {
  if (!next || *next == value) return;
  QEL_LOG_DEBUG(log::codegen, "[config]   {}: {} -> {} (overridden)", name, value, *next);
  value = *next;
}

void ApplyScalars(const Layer& layer) {
  const toml::table& table = layer.table;
  RecompilerConfig& config = layer.config;
  for (const auto& [key, field] : kTexts) {
    MergeScalar(key, config.*field, table[key].value_or(std::string()));
  }
  for (const auto& [key, field] : kSwitches) {
    // `value_exact` accepts real TOML booleans only; `skip_lr = 1` counts as missing.
    MergeBool(key, config.*field, table[key].value_exact<bool>());
  }
  // Stays empty until some table states it, so "not stated" remains distinct from false.
  if (const auto is_dll = table["is_dll"].value_exact<bool>()) config.is_dll = is_dll;
  for (const auto& [key, field] : kRoutines) {
    const toml::node* node = table.get(key);
    const u32 address = AddressFrom(node).value_or(0);
    // A nonzero address proves that `node` is not null. The place is written even when the address
    // equals the earlier one, so messages point to the latest table that gives it.
    if (address != 0) config.routine_places[key] = PlaceOf(*node, layer.source);
    MergeScalar(key, config.*field, address);
  }
}

void ApplyAnalysis(const Layer& layer) {
  const toml::table* analysis = layer.Table("analysis");
  if (!analysis) return;
  for (const auto& [key, field] : kAnalysisLimits) {
    // A missing, negative or too large number turns into 0, which MergeScalar ignores.
    MergeScalar(fmt::format("analysis.{}", key), layer.config.*field,
                (*analysis)[key].value<u32>().value_or(0));
  }
  if (const toml::array* handlers = (*analysis)["exception_handler_funcs"].as_array()) {
    // Handlers are appended to those of earlier tables. FinalizeConfig in config_loader.cpp sorts
    // them and drops duplicates. Elements that are no number are passed over without a message.
    for (const toml::node& handler : *handlers) {
      if (const auto address = AddressFrom(&handler)) {
        layer.config.exception_handler_funcs.push_back(*address);
      }
    }
  }
}

void ApplyRuntimeFunctions(const Layer& layer) {
  const toml::table* table = layer.Table("qelcrt");
  if (!table) return;
  std::size_t count = 0;
  for (const auto& [key, value] : *table) {
    const std::string name(key.str());
    const auto address = AddressFrom(&value);
    // Unlike the routine addresses in ApplyScalars, an address of 0 is stored here, because only a
    // value that cannot be read is skipped.
    if (!address) continue;
    layer.config.routine_places[name] = PlaceOf(value, layer.source);
    // `try_emplace` leaves an existing entry untouched, so the old address is still there for the
    // message before it is replaced.
    const auto [entry, is_new] = layer.config.qelcrt.try_emplace(name, *address);
    if (!is_new) {
      QEL_LOG_DEBUG(log::codegen, "[config]   [qelcrt] {} overridden: 0x{:08X} -> 0x{:08X}", name,
                    entry->second, *address);
      entry->second = *address;
    }
    ++count;
  }
  if (count > 0) {
    QEL_LOG_DEBUG(log::codegen, "[config]   [qelcrt] added/updated {} entries from {}", count,
                  layer.source);
  }
}

// With or without "0x" in front. Reading stops at the first character that is no digit.
std::optional<u32> ParseFunctionKey(std::string_view key) {
  std::string digits(key);
  // The key is hexadecimal in both spellings: "1000" and "0x1000" both give 4096.
  if (digits.starts_with("0x") || digits.starts_with("0X")) digits.erase(0, 2);
  char* end = nullptr;
  const unsigned long long value = std::strtoull(digits.c_str(), &end, 16);
  // No digits, as in "0x" alone, leave `end` at the start. On overflow strtoull returns its
  // largest value, which the range check refuses too, so errno need not be read.
  if (end == digits.c_str() || value > std::numeric_limits<u32>::max()) return {};
  return static_cast<u32>(value);
}

void ApplyFunctions(const Layer& layer) {
  const toml::table* table = layer.Table("functions");
  if (!table) return;
  std::size_t count = 0;
  for (const auto& [key, value] : *table) {
    const auto address = ParseFunctionKey(key.str());
    if (!address) {
      layer.Report(value, "Invalid function address key: {}", key.str());
      continue;
    }
    const toml::table* entry = value.as_table();
    if (!entry) {
      layer.Report(value, "Invalid [functions] entry at 0x{:08X}: expected table", *address);
      continue;
    }
    // The entry is built from this table alone. A later entry that gives just a name therefore
    // drops the size from an earlier one instead of inheriting it.
    FunctionConfig function{
        .size = (*entry)["size"].value<u32>().value_or(0),
        .end = (*entry)["end"].value<u32>().value_or(0),
        .name = (*entry)["name"].value_or(std::string()),
        .parent = (*entry)["parent"].value<u32>().value_or(0),
        .share_registers = (*entry)["share_registers"].value_or(false),
        .place = PlaceOf(value, layer.source),
    };
    // FunctionConfig::sizeAt would prefer `size` and silently ignore `end`. Giving neither is
    // accepted and makes the size 0.
    if (function.size != 0 && function.end != 0) {
      layer.Report(value, "Function 0x{:08X}: cannot specify both 'size' and 'end'", *address);
      continue;
    }
    // `end` is exclusive, so an entry at 0x1000 needs an end of at least 0x1001. A refused entry
    // leaves one from an earlier table in place.
    if (function.end != 0 && function.end <= *address) {
      layer.Report(value, "Function 0x{:08X}: 'end' (0x{:08X}) must be greater than address",
                   *address, function.end);
      continue;
    }
    // `second` is false when the address was already present, which makes this an override.
    if (!layer.config.functions.insert_or_assign(*address, std::move(function)).second) {
      QEL_LOG_DEBUG(log::codegen, "[config]   [functions] 0x{:08X} overridden from {}", *address,
                    layer.source);
    }
    ++count;
  }
  if (count > 0) {
    QEL_LOG_DEBUG(log::codegen, "[config]   [functions] added/updated {} entries from {}", count,
                  layer.source);
  }
}

// Called after the entry has been replaced, so the message gives the key and not the old value.
void LogOverride(const Layer& layer, std::string_view list, u32 key) {
  QEL_LOG_DEBUG(log::codegen, "[config]   [[{}]] 0x{:08X} overridden from {}", list, key,
                layer.source);
}

void ApplyInvalidInstructions(const Layer& layer) {
  for (const toml::node& node : layer.List("invalid_instructions")) {
    const toml::table* entry = node.as_table();
    if (!entry) {
      layer.Report(node, "Invalid [[invalid_instructions]] entry: expected table");
      continue;
    }
    const auto data = (*entry)["data"].value<u32>();
    const auto size = (*entry)["size"].value<u32>();
    // Presence is tested, not the value, so an explicit 0 is accepted for both. When both are
    // missing, the message names `data`.
    if (!data || !size) {
      layer.Report(node, "Missing '{}' in [[invalid_instructions]] entry", data ? "size" : "data");
      continue;
    }
    if (!layer.config.invalid_instructions.insert_or_assign(*data, *size).second) {
      LogOverride(layer, "invalid_instructions", *data);
    }
  }
}

void ApplySwitchTables(const Layer& layer) {
  for (const toml::node& node : layer.List("switch_tables")) {
    const toml::table* entry = node.as_table();
    if (!entry) {
      layer.Report(node, "Invalid [[switch_tables]] entry: expected table");
      continue;
    }
    const auto address = (*entry)["address"].value<u32>();
    const auto index_register = (*entry)["register"].value<u32>();
    const toml::array* labels = (*entry)["labels"].as_array();
    if (!address || !index_register || !labels) {
      layer.Report(node, "Missing '{}' in [[switch_tables]] entry",
                   !address          ? "address"
                   : !index_register ? "register"
                                     : "labels");
      continue;
    }
    // Must come before the cast to u8 below, which would turn 256 into register 0.
    if (*index_register > 31) {
      layer.Report(node, "Invalid 'register' {} in [[switch_tables]] at 0x{:08X}: expected 0 to 31",
                   *index_register, *address);
      continue;
    }
    JumpTable jump_table{.bctr_address = *address,
                         .index_register = static_cast<u8>(*index_register)};
    for (const toml::node& label : *labels) {
      if (const auto target = AddressFrom(&label)) jump_table.targets.push_back(*target);
    }
    // Tested after reading, so a list without a single readable number is refused just like an
    // empty one.
    if (jump_table.targets.empty()) {
      layer.Report(node, "Empty 'labels' array in [[switch_tables]] at 0x{:08X}", *address);
      continue;
    }
    // Taken now because the next statement moves the targets away.
    const std::size_t count = jump_table.targets.size();
    if (!layer.config.switch_tables.insert_or_assign(*address, std::move(jump_table)).second) {
      LogOverride(layer, "switch_tables", *address);
    }
    QEL_LOG_DEBUG(log::codegen, "Loaded manual switch table at 0x{:08X} with {} labels", *address,
                  count);
  }
}

MidAsmHook ReadHook(const toml::table& entry, std::string name) {
  // Missing keys become false or 0, and a jump address of 0 means no jump. `place` stays empty
  // here; ApplyHooks fills it.
  MidAsmHook hook{
      .name = std::move(name),
      .return_ = entry["return"].value_or(false),
      .return_on_true = entry["return_on_true"].value_or(false),
      .return_on_false = entry["return_on_false"].value_or(false),
      .jump_address = entry["jump_address"].value<u32>().value_or(0),
      .jump_address_on_true = entry["jump_address_on_true"].value<u32>().value_or(0),
      .jump_address_on_false = entry["jump_address_on_false"].value<u32>().value_or(0),
      .after_instruction = entry["after_instruction"].value_or(false),
  };
  if (const toml::array* registers = entry["registers"].as_array()) {
    for (const toml::node& node : *registers) {
      // The order of the list is kept, since it is the order in which the hook receives its
      // arguments.
      if (auto text = node.value<std::string>()) hook.registers.push_back(std::move(*text));
    }
  }
  return hook;
}

void ApplyHooks(const Layer& layer) {
  for (const toml::node& node : layer.List("midasm_hook")) {
    const toml::table* entry = node.as_table();
    if (!entry) {
      layer.Report(node, "Invalid [[midasm_hook]] entry: expected table");
      continue;
    }
    const auto address = (*entry)["address"].value<u32>();
    const auto name = (*entry)["name"].value<std::string>();
    if (!address || !name) {
      layer.Report(node, "Missing '{}' in [[midasm_hook]] entry", address ? "name" : "address");
      continue;
    }
    MidAsmHook hook = ReadHook(*entry, *name);
    hook.place = PlaceOf(node, layer.source);
    // The conflict is a return and a jump for the same outcome. `return_on_true` together with
    // `jump_address_on_false` passes, because each answer then has one destination.
    if ((hook.return_ && hook.jump_address) || (hook.return_on_true && hook.jump_address_on_true) ||
        (hook.return_on_false && hook.jump_address_on_false)) {
      layer.Report(node, "{}: can't return and jump at the same time", *name);
    }
    // A direct return or jump happens whatever the hook answers, so it leaves nothing for a
    // condition to decide.
    if ((hook.return_ || hook.jump_address) && hook.isConditional()) {
      layer.Report(node, "{}: can't mix direct and conditional return/jump", *name);
    }
    if (!layer.config.midasm_hooks.insert_or_assign(*address, std::move(hook)).second) {
      LogOverride(layer, "midasm_hook", *address);
    }
  }
}

void ApplyIndirectCalls(const Layer& layer) {
  for (const toml::node& node : layer.List("indirect_calls")) {
    const auto address = AddressFrom(&node);
    if (!address) continue;
    // A set, so an address listed again, here or in a later table, changes nothing.
    layer.config.indirect_calls.insert(*address);
    QEL_LOG_DEBUG(log::codegen, "Loaded known indirect call hint at 0x{:08X}", *address);
  }
}

}  // namespace

std::string PlaceOf(const toml::node& node, std::string_view source) {
  // The line is where the node's value begins, as recorded by the TOML parser.
  return fmt::format("{}:{}", source, node.source().begin.line);
}

void ApplyToml(const toml::table& table, RecompilerConfig& config, std::string_view source) {
  // The steps write separate fields, except that ApplyScalars and ApplyRuntimeFunctions both add
  // to `routine_places`. Nothing is cleared first, which is what lets tables be layered.
  const Layer layer{table, config, source};
  ApplyScalars(layer);
  ApplyAnalysis(layer);
  ApplyRuntimeFunctions(layer);
  ApplyFunctions(layer);
  ApplyInvalidInstructions(layer);
  ApplySwitchTables(layer);
  ApplyHooks(layer);
  ApplyIndirectCalls(layer);
}

}  // namespace qel::codegen
