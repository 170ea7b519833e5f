#include "reporting/model/table_model.h"

namespace bl::reporting {

using sqlite_wrappers::CreateTableBuilder;
using sqlite_wrappers::InsertConflict;
using sqlite_wrappers::InsertText;
using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::Statement;

namespace {

void BindValue(Statement& statement, const ColumnValue& value) {
  if (const auto* number = std::get_if<std::int64_t>(&value)) {
    statement.Bind(*number);
  } else if (const auto* text = std::get_if<std::string>(&value)) {
    statement.Bind(*text);
  } else {
    statement.BindNull();
  }
}

}  // namespace

TableModel::TableModel(std::string name, const TableModel* parent, std::uint32_t id)
    : m_name(std::move(name)), m_parent(parent), m_id(id) {
  m_insertText = InsertText(m_name, m_parent != nullptr);
}

void TableModel::AddColumn(ColumnDescriptor column) {
  m_columns.push_back(std::move(column));
  m_insertText = InsertText(m_name, (m_parent != nullptr) + m_columns.size());
}

void TableModel::AddTimeColumn(const char* name) {
  m_timeColumn = name;
  AddColumn({[name](CreateTableBuilder& builder) { builder.AddIntegerNotNullColumn(name); },
             [](const RowContext& context) { return detail::ToColumnValue(context.time); }});
}

std::string TableModel::CreateText() const {
  CreateTableBuilder builder(m_name);
  if (m_parent) {
    builder.AddForeignKey(ParentColumn(), m_parent->Name(), "id");
    builder.AddOnDeleteCascade();
    builder.AddPrimaryKey();
  }
  for (const ColumnDescriptor& column : m_columns) column.define(builder);
  return builder.Text();
}

DbOperation TableModel::MakeInsert(const RowContext& context, InsertConflict conflict) const {
  DbOperation insertParent = m_parent ? m_parent->MakeInsert(context) : DbOperation();
  std::vector<ColumnValue> values;
  values.reserve(m_columns.size());
  for (const ColumnDescriptor& column : m_columns) values.push_back(column.value(context));

  return [this, conflict, insertParent = std::move(insertParent),
          values = std::move(values)](SqliteDb& db) {
    if (insertParent) insertParent(db);
    const std::size_t count = (m_parent != nullptr) + values.size();
    Statement insert = db.Prepare(
        conflict == InsertConflict::None ? m_insertText : InsertText(m_name, count, conflict));
    if (insertParent) insert.Bind(db.GetLastInsertRowId());
    for (const ColumnValue& value : values) BindValue(insert, value);
    insert.StepDone();
  };
}

}  // namespace bl::reporting
