/*
 * Writes C++ for a range of seeds in one run, and in another executes that C++ beside an
 * interpreter and compares the outcomes. Both runs make the programs anew from their seeds, so the
 * library only has to carry the first seed, the count and one table of functions. In that table
 * the rows of each program end with an empty row, and the checker walks it in step with the seeds.
 * The interpreter and the recompiled code start from the same prepared state and use the same
 * guest memory, one after the other.
 */
#include <dlfcn.h>
#include <fmt/format.h>
#include <qel/image_info.h>
#include <qel/log_config.h>
#include <qel/memory/byte_order.h>
#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <nlohmann/json.hpp>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "codegen/analysis/analyze.h"
#include "codegen/analysis/codegen_context.h"
#include "codegen/builders/emit_environment.h"
#include "codegen/guest_image.h"
#include "codegen/templates/template_registry.h"
#include "death.h"
#include "interpreter.h"
#include "random_program.h"

// Compares recompiled programs with an interpreter.
//   random_programs write FILE SEED COUNT  writes the C++ form of that many programs
//   random_programs check LIBRARY          runs them, as compiled into a library

namespace qel::codegen {
namespace {

// The settings that programs are recompiled with, in turn.
struct Variant {
  const char* name;
  // Stands for non_volatile_as_local alone.
  bool preserved_as_local;
  // Turns on the seven other settings together, skip_lr and skip_msr among them.
  bool others_as_local;
  bool lists_functions;  // Names, sizes, and entries in their middle.
};
constexpr Variant kVariants[] = {
    {"default settings", false, false, false},
    {"listed functions", false, false, true},
    {"non_volatile_as_local", true, false, false},
    {"the other *_as_local", false, true, false},
    {"all *_as_local", true, true, false},
    {"all *_as_local and listed functions", true, true, true},
};
// The seed alone picks the row, so the checker can name the settings without reading them from the
// library. With six rows, seed 8 gives row 2, non_volatile_as_local. A library has to be written
// again when rows are added or moved.
const Variant& VariantOf(u64 seed) { return kVariants[seed % std::size(kVariants)]; }

RecompilerConfig Configuration(const RandomProgram& program, const Variant& variant) {
  RecompilerConfig config;
  config.non_volatile_as_local = variant.preserved_as_local;
  config.skip_lr = config.ctr_as_local = config.xer_as_local = config.reserved_as_local =
      config.skip_msr = config.cr_as_local = config.non_argument_as_local = variant.others_as_local;
  if (variant.lists_functions) {
    for (std::size_t i = 0; i < program.functions.size(); ++i) {
      const u32 start = program.functions[i];
      const auto listed = program.directory.find(start);
      // Functions with an even index get a name and no size. Those with an odd index get a size
      // and no name, provided that the directory has one for them.
      if (i % 2 == 0) {
        config.functions[start] = {.name = fmt::format("Named{}", i)};
      } else if (listed != program.directory.end()) {
        // Bits 8 to 29 of the flags count the function's instructions, of four bytes each. Flags
        // of 0x40001203 give 0x12 instructions, which are 72 bytes; the mask removes the two bits
        // above the count.
        config.functions[start] = {.size = (listed->second >> 8 & 0x3FFFFF) * 4};
      }
    }
    // An entry with neither name nor size, for an address inside a function.
    if (!program.places_in_middle.empty()) config.functions[program.places_in_middle[0]] = {};
    // Lists only every third place, beginning with the first, so that a program with several has
    // listed and unlisted ones.
    for (std::size_t i = 0; i < program.places_behind_calls.size(); i += 3) {
      config.indirect_calls.insert(program.places_behind_calls[i]);
    }
  }
  return config;
}

// The program's functions in a namespace of their own, and their rows in the table of all programs.
bool Recompile(u64 seed, std::string& functions, std::string& table) {
  const RandomProgram program = MakeRandomProgram(seed);
  std::vector<u32> directory;
  for (const auto& [start, flags] : program.directory) {
    // Flattens the map into pairs of words, start and then flags, in ascending order of the
    // starts.
    directory.insert(directory.end(), {start, flags});
  }
  BinaryView view = GuestView(program.text, program.tables, directory);
  view.entry_point = program.entry_point;
  view.exports = program.exports;
  // The context takes over the view, so its entry point and exports must be set before this.
  CodegenContext context(std::move(view), Configuration(program, VariantOf(seed)));
  if (const auto result = Analyze(context); !result) {
    fmt::print(stderr, "Program {}: {}\n", seed, result.error().ToString());
    return false;
  }
  // Emitting a function enters the names it refers to here, through referenced_names below.
  std::unordered_set<std::string> called;
  const EmitEnvironment environment{.binary_view = context.binary_view.get(),
                                    .config = &context.config,
                                    .graph = &context.graph,
                                    .entry_point = program.entry_point,
                                    .referenced_names = &called};
  std::string declarations, definitions;
  const auto add = [&](const FunctionNode& function) {
    const std::string name = function.generatedName(program.entry_point);
    declarations += fmt::format("static QEL_FUNC({});\n", name);
    definitions += function.emitCpp(environment);
    table += fmt::format("    {{0x{:X}, program_{}::{}}},\n", function.address, seed, name);
  };
  const auto is_helper = [](const FunctionNode& function) {
    return function.authority == FunctionAuthority::helper;
  };
  for (const FunctionNode& function : context.graph.functions()) {
    if (!is_helper(function)) add(function);
  }
  // Most of the many routines that save and restore registers are not called.
  for (const FunctionNode& function : context.graph.functions()) {
    // This loop has to come after the other one, since only emitting the other functions fills the
    // set that it looks in.
    if (is_helper(function) && called.contains(function.name)) add(function);
  }
  // The namespace lets programs use the same function names. All declarations precede the
  // definitions, so functions can call each other whatever their order.
  functions += fmt::format("namespace program_{} {{\n{}{}}}\n", seed, declarations, definitions);
  return true;
}

int Write(const char* path, u64 seed, u64 count) {
  InitLogging({.level = spdlog::level::err});  // The analysis warns of much that is intended here.
  std::string functions, table;
  int status = EXIT_SUCCESS;
  for (u64 i = 0; i < count; ++i) {
    // A program that fails makes the exit status a failure, but the rest are still written.
    if (!Recompile(seed + i, functions, table)) status = EXIT_FAILURE;
    // An empty row has a null host_function, which ends the program's rows. It is added even after
    // a failure, so that later programs keep their place in the table.
    table += "    {},\n";
  }
  // The numbers are hexadecimal. Base and size add up to 0x82110000, where RunRecompiled puts the
  // dispatch table, so its kDispatchTable must change along with them.
  const nlohmann::json image{{"image_base", "82010000"},
                             {"image_size", "100000"},
                             {"code_base", "82010000"},
                             {"code_size", "10000"}};
  // The second macro makes definitions static, like the declarations that Recompile writes. The
  // extern "C" before each of the last variables gives a constant external linkage and an
  // unmangled name, without which Symbol could not find it.
  std::ofstream(path) << fmt::format(
      "#define DECLARE_QEL_FUNC(name)\n"
      "#define DEFINE_QEL_FUNC(name) static QEL_FUNC(name)\n"
      "{}\n#include <qel/image_info.h>\n#include <qel/ppc.h>\n\n{}\n"
      "extern \"C\" const u64 first_program = {}, program_count = {};\n"
      "extern \"C\" const PPCFuncMapping program_functions[] = {{\n{}}};\n",
      TemplateRegistry().render("test/ppc_config_h", image), functions, seed, count, table);
  return status;
}

// Guest memory, which child processes share.
u8* MapGuestMemory() {
  // At four gigabytes, any 32-bit guest address is a valid offset. Pages take up memory only once
  // they are touched.
  void* const memory = mmap(nullptr, u64{1} << 32, PROT_READ | PROT_WRITE,
                            MAP_SHARED | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) {
    std::perror("No room for the guest's memory");
    std::exit(EXIT_FAILURE);
  }
  return static_cast<u8*>(memory);
}

// Sets up the data with which a program starts, and returns its registers.
PPCContext Prepare(const RandomProgram& program, u8* memory) {
  u8* const data = memory + RandomProgram::kData;
  // Keeps the low byte of the product, so byte 7 is 259 - 256 = 3. The loops below replace
  // everything from kDoubles on.
  for (u32 i = 0; i < RandomProgram::kDataSize; ++i) data[i] = static_cast<u8>(37 * i);
  // These 24 doubles take 0xC0 bytes and end exactly where the moved floats begin.
  for (u32 i = 0; i < 24; ++i) {
    // Half of them are denormal, also when it is taken for a float.
    const double number = i % 2 == 0 ? std::bit_cast<double>(u64{i} << 47) : 1.25 * i - 7;
    // An even i is at most 22, which shifted by 47 stays below bit 52 and leaves the exponent
    // zero. For an odd one, such as 1, the number is 1.25 - 7 = -5.75.
    memory::store_and_swap<double>(data + RandomProgram::kDoubles + 8 * i, number);
  }
  // The first 16 words are the moved floats, and the other 64 fill the vectors up to kDataSize.
  for (u32 i = 0; i < 80; ++i) {
    // Every other word is denormal. The rest are signalling NaNs among the moved floats, and small
    // numbers among the vectors.
    const u32 exponent = i % 2 == 0 ? 0 : i < 16 ? 0x7F800000 : 0x01000000;
    // The product is at most 0x5B05D0, so it never reaches the exponent. In the first 16 words it
    // also leaves the quiet bit, 0x400000, clear: word 1 becomes 0x7F82468A, a signalling NaN.
    memory::store_and_swap<u32>(data + RandomProgram::kMovedFloats + 4 * i,
                                exponent | 0x00012345 * (i + 1));
  }
  std::ranges::copy(GuestBytes(program.tables), memory + kRdata);
  std::ranges::copy(GuestBytes(program.functions), data + RandomProgram::kPointers);

  PPCContext context{};
  for (u32 i = 0; i < 32; ++i) {
    (&context.r3)[i].u64 = 1000 + i;
    (&context.f0)[i].f64 = 0.5 * i;
  }
  // One word of each vector is set and the others stay zero: v5 has 0x05050505 in word 1.
  for (u32 i = 0; i < 128; ++i) (&context.v0)[i].u32[i % 4] = 0x01010101 * i;
  // Comes after the loops, which give the registers plain numbers. The stack grows down from the
  // address at which the data begins.
  context.r1.u64 = RandomProgram::kData;
  context.r13.u64 = RandomProgram::kData;
  return context;
}

// Runs the recompiled program in a child process, which leaves the registers in guest memory.
// Returns the errors that it reported.
std::string RunRecompiled(const PPCFuncMapping* functions, u32 entry_point, PPCContext& context,
                          u8* memory) {
  constexpr u32 kDispatchTable = 0x82110000;  // Where generated code looks for functions.
  constexpr u32 kContext = 0x40000;
  const test::Death death = test::RunToDeath([&] {
    alarm(10);  // A wrong loop may not end.
    PPCFunc* entry = nullptr;
    for (; functions->host_function; ++functions) {
      const u32 offset = static_cast<u32>(functions->guest_address) - kText;
      // A slot has eight bytes for each four-byte instruction, hence the doubled offset: the
      // function at kText + 0x10 has its slot at kDispatchTable + 0x20.
      std::memcpy(memory + kDispatchTable + 2 * offset, &functions->host_function, 8);
      if (functions->guest_address == entry_point) entry = functions->host_function;
    }
    context.fpscr.InitHost();
    entry(context, memory);
    // The child changes its own copy of the context, so the parent can only get the registers
    // through the shared memory.
    std::memcpy(memory + kContext, &context, sizeof context);
  });
  // After a signal these bytes need not come from this run. Check then has an error to report and
  // does not compare the registers.
  std::memcpy(&context, memory + kContext, sizeof context);
  return death.signal == 0 ? "" : fmt::format("signal {}: {}", death.signal, death.errors);
}

// What a call may not change, and the program's data.
std::string Difference(const PPCContext& expected, const PPCContext& actual,
                       const u8* expected_data, const u8* data) {
  for (u32 i = 14; i < 32; ++i) {
    if ((&expected.r3)[i].u64 != (&actual.r3)[i].u64) return fmt::format("r{}", i);
    // Compares the bits, so equal NaNs match, while 0.0 and -0.0 differ.
    if ((&expected.f0)[i].u64 != (&actual.f0)[i].u64) return fmt::format("f{}", i);
  }
  for (u32 i = 14; i < 128; ++i) {
    // Calls may change v32 to v63, so only v14 to v31 and v64 to v127 are compared.
    if (i >= 32 && i < 64) continue;
    if (std::memcmp(&(&expected.v0)[i], &(&actual.v0)[i], 16) != 0) return fmt::format("v{}", i);
  }
  for (u32 i = 0; i < RandomProgram::kDataSize; ++i) {
    if (expected_data[i] != data[i]) return fmt::format("the data at 0x{:X}", i);
  }
  return "";
}

// Ends the process when the symbol is missing, so callers need not test for null.
template <typename T>
const T* Symbol(void* library, const char* name) {
  const void* const symbol = dlsym(library, name);
  if (!symbol) {
    fmt::print(stderr, "{}\n", dlerror());
    std::exit(EXIT_FAILURE);
  }
  return static_cast<const T*>(symbol);
}

int Check(const char* path) {
  // RTLD_NOW makes a library with unresolved functions fail here rather than in the middle of a
  // program.
  void* const library = dlopen(path, RTLD_NOW);
  if (!library) {
    fmt::print(stderr, "{}\n", dlerror());
    return EXIT_FAILURE;
  }
  const u64 first = *Symbol<u64>(library, "first_program");
  const u64 count = *Symbol<u64>(library, "program_count");
  const auto* functions = Symbol<PPCFuncMapping>(library, "program_functions");
  u8* const memory = MapGuestMemory();
  const u8* const data = memory + RandomProgram::kData;
  u64 wrong = 0;
  for (u64 seed = first; seed < first + count; ++seed) {
    const RandomProgram program = MakeRandomProgram(seed);
    PPCContext expected = Prepare(program, memory);
    Interpret(program, expected, memory);
    // Has to be copied before the next Prepare, which puts the starting data back into the same
    // bytes.
    const std::vector<u8> expected_data(data, data + RandomProgram::kDataSize);

    PPCContext actual = Prepare(program, memory);
    std::string difference = RunRecompiled(functions, program.entry_point, actual, memory);
    if (difference.empty()) difference = Difference(expected, actual, expected_data.data(), data);
    if (!difference.empty()) {
      fmt::print("Program {} with {}: {}\n", seed, VariantOf(seed).name, difference);
      ++wrong;
    }
    while (functions->host_function) ++functions;
    // Steps over the empty row to the next program's first one. RunRecompiled moved only its own
    // copy of the pointer.
    ++functions;
  }
  fmt::print("{} of {} programs are wrong\n", wrong, count);
  return wrong == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace
}  // namespace qel::codegen

int main(int argc, char** argv) {
  using namespace qel::codegen;
  const std::string_view command = argc > 1 ? argv[1] : "";
  if (command == "write" && argc == 5) {
    // Base 0 also accepts other notations: 0x10 is sixteen and 010 is eight.
    return Write(argv[2], std::strtoull(argv[3], nullptr, 0), std::strtoull(argv[4], nullptr, 0));
  }
  if (command == "check" && argc == 3) return Check(argv[2]);
  fmt::print(stderr, "random_programs write FILE SEED COUNT, or check LIBRARY\n");
  return EXIT_FAILURE;
}
