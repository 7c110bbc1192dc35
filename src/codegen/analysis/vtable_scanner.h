#pragma once

#include <qel/types.h>

#include <string>
#include <vector>

namespace qel::codegen {

class BinaryView;

struct VTableRecord {
  u32 address = 0;                  // Of the first slot.
  u32 complete_object_locator = 0;  // Ties the table to its class.
  std::string class_name;           // Without the decoration of a simple name.
  std::vector<u32> slots;           // The virtual functions.
};

// Finds the tables of virtual functions by the run-time type information that the guest's compiler
// writes in front of them. Nothing but these tables leads to many of those functions.
class VTableScanner {
 public:
  explicit VTableScanner(const BinaryView& view) : view_(view) {}

  // In order of their locators.
  std::vector<VTableRecord> scan() const;
  std::vector<u32> findCompleteObjectLocators() const;

 private:
  const BinaryView& view_;
};

}  // namespace qel::codegen
