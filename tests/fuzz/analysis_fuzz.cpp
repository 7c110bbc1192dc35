/*
 * Runs the code analysis on changed copies of the demo program. The demo is loaded once into a
 * static Demo, and the first byte of each input decides whether the rest damages the joined bytes
 * of its sections or replaces its executable ones. Either way Demo::With builds a new BinaryView,
 * so the loaded one stays intact for the next input. The outcome of the analysis is dropped, so an
 * error that it returns is acceptable.
 */
#include <qel/kernel/export_tables.h>
#include <qel/system/export_resolver.h>
#include <qel/system/function_dispatcher.h>
#include <qel/system/xex_module.h>
#include <qel/system/xmemory.h>

#include <algorithm>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "codegen/analysis/analyze.h"
#include "codegen/analysis/codegen_context.h"
#include "damaged_file.h"

namespace {

using namespace qel;
using codegen::BinaryView;
using codegen::Section;

// The demo program, which holds one of everything that the analysis looks for.
struct Demo {
  Demo() {
    memory::Memory memory;
    if (!memory.Initialize()) std::abort();
    kernel::xam::RegisterExportTable(&exports);
    kernel::xboxkrnl::RegisterExportTable(&exports);
    runtime::FunctionDispatcher dispatcher(&memory, &exports);
    runtime::XexModule module(&dispatcher);
    const std::string file = test::ReadAll(QEL_DEMO_IMAGE);
    if (!module.Load("demo", "demo", file.data(), file.size()) || !module.LoadContinue()) {
      std::abort();
    }
    view = BinaryView::fromModule(module);
  }

  // Joins the sections in the order of the view, without gaps or addresses. With walks them in the
  // same order to split the bytes again.
  std::string Bytes() const {
    std::string bytes;
    for (const Section& section : view.sections) {
      bytes.append(section.data.begin(), section.data.end());
    }
    return bytes;
  }

  // The demo with other bytes in its sections; those that are missing are cut off.
  BinaryView With(std::span<const char> bytes) const {
    BinaryView other;
    other.imports = view.imports;
    other.base_address = view.base_address;
    other.image_size = view.image_size;
    other.entry_point = view.entry_point;
    other.exception_directory_address = view.exception_directory_address;
    other.exception_directory_size = view.exception_directory_size;
    for (const Section& section : view.sections) {
      // Given 120 bytes, sections of 100 and 50 get 100 and 20. Once the bytes run out, later
      // sections are still added, but empty.
      const auto part = bytes.first(std::min<std::size_t>(bytes.size(), section.size()));
      bytes = bytes.subspan(part.size());
      other.sections.push_back(
          {section.name, section.address, {part.begin(), part.end()}, section.executable});
    }
    return other;
  }

  // A member, unlike the memory and the module, because every analysis context gets a pointer to
  // it.
  runtime::ExportResolver exports;
  BinaryView view;
};

void Analyze(const Demo& demo, BinaryView view) {
  codegen::CodegenContext context(std::move(view), {});
  context.export_resolver = &demo.exports;
  (void)codegen::Analyze(context);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  static const Demo demo;
  static test::DamagedFile sections(demo.Bytes());
  if (size == 0) return 0;
  const std::span input(data + 1, size - 1);
  if (data[0] % 2 == 0) {
    Analyze(demo, demo.With(test::ReadAll(sections.Damage(input))));
  } else {  // The input is the code.
    BinaryView view = demo.With(demo.Bytes());
    for (Section& section : view.sections) {
      // Each executable section gets the whole input, whatever its former size.
      if (section.executable) section.data.assign(input.begin(), input.end());
    }
    Analyze(demo, std::move(view));
  }
  return 0;
}
