#pragma once

#include <qel/system/module.h>
#include <qel/types.h>

#include <map>
#include <string>
#include <string_view>

namespace qel::codegen {

struct CodegenContext;

// A flat image of guest code, as the instruction tests use them, in the form in which the
// recompiler takes every module. The bytes stay the caller's.
class TestModule : public runtime::Module {
 public:
  TestModule() : Module(nullptr) {}

  void Load(u32 base, std::string_view image);
  void set_name(std::string name) { name_ = std::move(name); }

  const std::string& name() const override { return name_; }
  bool is_executable() const override { return true; }
  bool ContainsAddress(u32 address) override { return address - base_ < size_; }
  u32 base_address() const override { return base_; }
  u32 image_size() const override { return size_; }
  u32 entry_point() const override { return base_; }

 private:
  std::string name_ = "test";
  u32 base_ = 0;
  u32 size_ = 0;
};

// Creates a function for every symbol that begins with "test_", up to the next such symbol or the
// end of the image, and records the branches between them. Their names consist of the stem and
// their address. The symbols are those of the context's image, by address.
void AddTestFunctions(CodegenContext& context, std::string_view stem,
                      const std::map<u32, std::string>& symbols);

}  // namespace qel::codegen
