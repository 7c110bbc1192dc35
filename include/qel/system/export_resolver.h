#pragma once

#include <qel/types.h>

#include <string>
#include <string_view>
#include <vector>

namespace qel::runtime {

// What a system module exports under one ordinal.
struct Export {
  enum class Type : u32 { kFunction = 0, kVariable = 1 };
  static constexpr u32 kImplemented = 1;

  // A name that is too long is cut.
  Export(u16 ordinal, Type type, const char* name, u32 tags = 0);

  bool is_implemented() const { return tags & kImplemented; }

  u16 ordinal;
  Type type;
  char name[96];
  u32 tags;
  u64 value = 0;  // a variable's guest address, once it has one
};

// Resolves imports by module and ordinal. The modules that build the tables own the records, which
// are never freed. Tables are registered during set-up and only read afterwards.
class ExportResolver {
 public:
  class Table {
   public:
    Table(std::string_view module_name, const std::vector<Export*>* exports_by_ordinal);

    const std::string& module_name() const { return module_name_; }
    const std::vector<Export*>& exports_by_ordinal() const { return *exports_by_ordinal_; }
    const std::vector<Export*>& exports_by_name() const { return exports_by_name_; }

   private:
    std::string module_name_;  // without folder and extension
    const std::vector<Export*>* exports_by_ordinal_;
    std::vector<Export*> exports_by_name_;
  };

  // The vector's index is the ordinal; it holds null where the module exports nothing.
  void RegisterTable(std::string_view module_name, const std::vector<Export*>* exports_by_ordinal);

  const std::vector<Table>& tables() const { return tables_; }
  const std::vector<Export*>& all_exports_by_name() const { return all_exports_by_name_; }

  // Uses the first table whose name is a prefix of the given one, ignoring case; so "xam.xex" and
  // "XAM" find "xam".
  Export* GetExportByOrdinal(std::string_view module_name, u16 ordinal) const;

  // Sets the guest address of an exported variable. Unknown exports are ignored.
  void SetVariableMapping(std::string_view module_name, u16 ordinal, u32 guest_address);

 private:
  std::vector<Table> tables_;
  std::vector<Export*> all_exports_by_name_;
};

}  // namespace qel::runtime
