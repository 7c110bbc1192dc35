/*
 * Measures how many functions a second the code generator's analysis gets through as a program
 * grows. The program is loaded once through a runtime in tool mode, then repeated 1, 4 and 16
 * times. Each timed call builds its own enlarged copy and context, so that building is part of the
 * time.
 */
#include <fmt/core.h>
#include <qel/kernel/initialize_kernel.h>
#include <qel/memory/byte_order.h>
#include <qel/runtime.h>

#include <cstdlib>
#include <filesystem>
#include <utility>
#include <vector>

#include "bench.h"
#include "codegen/analysis/analyze.h"
#include "codegen/analysis/codegen_context.h"

namespace qel::bench {
namespace {

using codegen::BinaryView;
using codegen::Section;

// The program's code so many times in a row, with the list of its functions.
BinaryView Repeat(const BinaryView& program, u32 times) {
  // Both sections must exist, as the results are dereferenced unchecked.
  const Section& code = *program.findSectionByName(".text");
  const Section& list = *program.findSectionByName(".pdata");
  Section all_code{.name = code.name, .address = code.address, .executable = true};
  Section full_list{.name = list.name, .address = 0x10000};
  for (u32 i = 0; i < times; ++i) {
    all_code.data.insert(all_code.data.end(), code.data.begin(), code.data.end());
    std::vector<u8> entries = list.data;
    for (std::size_t offset = 0; offset < entries.size(); offset += 8) {
      u8* start = entries.data() + offset;
      // An 8-byte entry begins with the big-endian address of its function. Copy i moves it by i
      // code sizes: with 0x1000 bytes of code, 0x82000000 becomes 0x82002000 in copy 2. The second
      // word stays as it is.
      memory::store_and_swap<u32>(start, memory::load_and_swap<u32>(start) + i * code.size());
    }
    full_list.data.insert(full_list.data.end(), entries.begin(), entries.end());
  }
  BinaryView view;
  view.entry_point = program.entry_point;
  view.exception_directory_address = full_list.address;
  view.exception_directory_size = full_list.size();
  view.sections = {std::move(all_code), std::move(full_list), {.name = ".rdata"}};
  return view;
}

}  // namespace

// Finds the functions of programs up to the size of a large game.
void analysis() {
  const std::filesystem::path folder = QEL_BENCH_PROGRAM_FOLDER;
  Runtime runtime(folder, {}, {}, {}, {});
  std::ignore = runtime.Setup({.kernel_hook = kernel::InitializeKernel, .tool_mode = true});
  const auto program = codegen::CodegenContext::Create(folder / "functions.toml", &runtime);
  if (!program) {
    fmt::print("{}\n", program.error().ToString());
    return;
  }
  for (u32 times : {1, 4, 16}) {
    std::size_t count = 0;
    const double time = Measure([&] {
      codegen::CodegenContext context(Repeat(*program->binary_view, times), {});
      context.export_resolver = program->export_resolver;
      // A failed analysis must not pass for a fast one.
      if (!codegen::Analyze(context)) std::abort();
      count = context.graph.functions().size();
    });
    // The time is in nanoseconds: 2,000 functions in 1,000,000 ns are 2,000,000 a second.
    fmt::print("{:<40} {:>10.0f} functions a second\n",
               fmt::format("analysis of {} functions", count),
               static_cast<double>(count) / time * 1e9);
  }
}

}  // namespace qel::bench
