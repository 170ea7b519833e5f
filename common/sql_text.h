// The texts of the statements that are made from declarations. Values never become part of them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace bl::sqlite_wrappers {

// Names come from declarations and hold no quotes.
std::string QuoteIdentifier(std::string_view name);

// Collects the columns of a create statement and the constraints that follow them.
class CreateTableBuilder {
 public:
  explicit CreateTableBuilder(std::string_view table) : m_columns(QuoteIdentifier(table) + " (") {}

  void AddTextColumn(std::string_view name) { AddColumn(name, "text"); }
  void AddTextNotNullColumn(std::string_view name) { AddColumn(name, "text not null"); }
  void AddIntegerColumn(std::string_view name) { AddColumn(name, "integer"); }
  void AddIntegerNotNullColumn(std::string_view name) { AddColumn(name, "integer not null"); }
  void AddBlobNotNullColumn(std::string_view name) { AddColumn(name, "blob not null"); }
  void AddForeignKey(std::string_view name, std::string_view table, std::string_view column);
  void AddOptionalForeignKey(std::string_view name, std::string_view table,
                             std::string_view column);
  // These two belong to what was added last.
  void AddPrimaryKey() { m_columns += " primary key"; }
  void AddOnDeleteCascade() { m_constraints += " on delete cascade"; }

  // Everything after "create table ", without the closing ";".
  std::string Text() const;

 private:
  void AddColumn(std::string_view name, std::string_view type);
  void AddReference(std::string_view name, std::string_view table, std::string_view column);

  std::string m_columns;
  std::string m_constraints;
  bool m_first = true;
};

enum class InsertConflict : std::uint32_t { None, Rollback, Abort, Replace, Fail, Ignore };

// Names no columns: the values come in the order of the table's columns.
std::string InsertText(std::string_view table, std::size_t values,
                       InsertConflict conflict = InsertConflict::None);

enum class ConditionType : std::uint32_t { Equal, NotEqual, Less, Greater };

struct Condition {
  std::string_view column;
  ConditionType type = ConditionType::Equal;
};

// Their values are bound in the order of the conditions.
std::string SelectText(std::string_view table, const std::vector<std::string_view>& columns,
                       const std::vector<Condition>& conditions);
std::string DeleteText(std::string_view table, const std::vector<Condition>& conditions);

}  // namespace bl::sqlite_wrappers
