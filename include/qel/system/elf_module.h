#pragma once

#include <qel/system/module.h>
#include <qel/types.h>

#include <cstddef>
#include <string>
#include <string_view>

namespace qel::memory {
class Memory;
}  // namespace qel::memory

namespace qel::runtime {

// A program as compilers for the guest's processor link it, without the console's container.
class ElfModule final : public Module {
 public:
  // The program is loaded into the dispatcher's memory, at the address in the file.
  explicit ElfModule(FunctionDispatcher* dispatcher);
  ~ElfModule() override;

  // Called once. Whatever is wrong with the file ends in a line of the log and a false.
  [[nodiscard]] bool Load(std::string_view name, std::string_view path, const void* data,
                          std::size_t size);

  const std::string& name() const override { return name_; }
  bool is_executable() const override { return true; }
  u32 base_address() const override { return base_address_; }
  u32 image_size() const override { return image_size_; }
  u32 entry_point() const override { return entry_point_; }

 private:
  memory::Memory* const memory_;
  std::string name_;
  u32 base_address_ = 0;
  u32 image_size_ = 0;
  u32 entry_point_ = 0;
};

}  // namespace qel::runtime
