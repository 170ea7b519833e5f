/*
 * Puts SQL statements together by appending to strings, with a question mark in the place of each
 * value to be bound. A create statement grows in two strings, one for columns and one for foreign
 * keys, because SQLite wants table constraints after the last column; Text joins them. Select and
 * delete share one builder for their conditions.
 */
#include "common/sql_text.h"

#include "qon/trace.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl::sqlite_wrappers {
namespace {

// Without an operator SQLite refuses the statement.
const char* OperatorOf(ConditionType type) {
  switch (type) {
    case ConditionType::Equal:
      return " = ";
    case ConditionType::NotEqual:
      return " != ";
    case ConditionType::Less:
      return " < ";
    case ConditionType::Greater:
      return " > ";
  }
  QON_TRACE(ModuleTracer(), 300) << "Unsupported condition type: " << type;
  return "";
}

// Equal on a and Less on b give: where "a" = ? AND "b" < ?. Without conditions the clause is empty
// and the statement concerns every row.
std::string BuildWhereClause(const std::vector<Condition>& conditions) {
  std::string text;
  for (const Condition& condition : conditions) {
    text += text.empty() ? " where " : " AND ";
    text += QuoteIdentifier(condition.column);
    text += OperatorOf(condition.type);
    text += '?';
  }
  return text;
}

}  // namespace

// In quotes even a keyword such as order can be a name.
std::string QuoteIdentifier(std::string_view name) {
  std::string text;
  text.reserve(name.size() + 2);
  text += '"';
  text += name;
  text += '"';
  return text;
}

void CreateTableBuilder::AddColumn(std::string_view name, std::string_view type) {
  // The constructor has already put the table name and a parenthesis into m_columns, so its being
  // empty can't tell the first column.
  if (!m_first) m_columns += ',';
  m_first = false;
  m_columns += QuoteIdentifier(name);
  m_columns += ' ';
  m_columns += type;
}

// Starts a new constraint at the end of m_constraints. AddOnDeleteCascade appends there too, so it
// has to be called before the next reference is added.
void CreateTableBuilder::AddReference(std::string_view name, std::string_view table,
                                      std::string_view column) {
  if (!m_constraints.empty()) m_constraints += ',';
  m_constraints += "foreign key(";
  m_constraints += name;
  m_constraints += ") references ";
  m_constraints += table;
  m_constraints += '(';
  m_constraints += column;
  m_constraints += ')';
}

void CreateTableBuilder::AddForeignKey(std::string_view name, std::string_view table,
                                       std::string_view column) {
  AddIntegerNotNullColumn(name);
  AddReference(name, table, column);
}

// SQLite doesn't check a foreign key that is NULL, so a row may do without a parent.
void CreateTableBuilder::AddOptionalForeignKey(std::string_view name, std::string_view table,
                                               std::string_view column) {
  AddIntegerColumn(name);
  AddReference(name, table, column);
}

// The closing parenthesis goes only into the result, so the builder can still take columns
// afterwards.
std::string CreateTableBuilder::Text() const {
  return m_columns + (m_constraints.empty() ? "" : ",") + m_constraints + ")";
}

std::string InsertText(std::string_view table, std::size_t values, InsertConflict conflict) {
  // Indexed by the value of InsertConflict, so both must keep the same order. A value past the end
  // adds no clause, as None does.
  static constexpr const char* kConflicts[] = {
      "", " or rollback", " or abort", " or replace", " or fail", " or ignore"};
  const auto index = static_cast<std::size_t>(conflict);
  std::string text = "insert";
  if (index < std::size(kConflicts)) text += kConflicts[index];
  text += " into ";
  text += QuoteIdentifier(table);
  text += " values (";
  // Three values give ?,?,? here.
  for (std::size_t i = 0; i < values; ++i) text += i == 0 ? "?" : ",?";
  text += ");";
  return text;
}

std::string SelectText(std::string_view table, const std::vector<std::string_view>& columns,
                       const std::vector<Condition>& conditions) {
  std::string text = "select ";
  for (const std::string_view& column : columns) {
    // Compares addresses, so a column that is named twice still gets its comma.
    if (&column != &columns.front()) text += ',';
    text += QuoteIdentifier(column);
  }
  return text + " from " + QuoteIdentifier(table) + " " + BuildWhereClause(conditions) + ";";
}

std::string DeleteText(std::string_view table, const std::vector<Condition>& conditions) {
  return "delete from " + QuoteIdentifier(table) + " " + BuildWhereClause(conditions) + ";";
}

}  // namespace bl::sqlite_wrappers
