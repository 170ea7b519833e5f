#include "reporting/model/table_model.h"

namespace bl::reporting {

using sqlite_wrappers::CreateTableBuilder;
using sqlite_wrappers::InsertConflict;
using sqlite_wrappers::InsertText;
using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::Statement;

namespace {

// Small numbers take one byte.
void AppendNumber(std::string& packed, std::uint64_t number) {
  for (; number >= 0x80; number >>= 7) packed += static_cast<char>(number | 0x80);
  packed += static_cast<char>(number);
}

std::uint64_t TakeNumber(const char*& packed) {
  std::uint64_t number = 0;
  for (int shift = 0;; shift += 7) {
    const auto byte = static_cast<std::uint8_t>(*packed++);
    number |= std::uint64_t{byte & 0x7Fu} << shift;
    if (byte < 0x80) return number;
  }
}

enum class Packed : char { Null, Number, Text };

// Puts all values into one small block of memory. Rows are made in one thread, and read and freed
// in another: that takes time with each block and with its size.
std::string Pack(const std::vector<ColumnValue>& values) {
  std::string packed;
  for (const ColumnValue& value : values) {
    if (const auto* number = std::get_if<std::int64_t>(&value)) {
      packed += static_cast<char>(Packed::Number);
      AppendNumber(packed, *number);
    } else if (const auto* text = std::get_if<std::string>(&value)) {
      packed += static_cast<char>(Packed::Text);
      AppendNumber(packed, text->size());
      packed += *text;
    } else {
      packed += static_cast<char>(Packed::Null);
    }
  }
  packed.shrink_to_fit();
  return packed;
}

// Goes on to the next value.
void BindPacked(Statement& statement, const char*& packed) {
  switch (static_cast<Packed>(*packed++)) {
    case Packed::Null:
      statement.BindNull();
      return;
    case Packed::Number:
      statement.Bind(static_cast<std::int64_t>(TakeNumber(packed)));
      return;
    case Packed::Text: {
      const std::size_t size = TakeNumber(packed);
      statement.BindInPlace({packed, size});
      packed += size;
    }
  }
}

}  // namespace

void DbOperation::operator()(SqliteDb& db) const {
  if (const auto* row = std::get_if<PackedRow>(&m_work)) {
    const char* packed = row->values.data();
    row->table->Insert(db, packed, row->conflict);
  } else {
    std::get<std::function<void(SqliteDb&)>>(m_work)(db);
  }
}

DbOperation UpdateElseInsert(DbOperation update, DbOperation insert) {
  return [update = std::move(update), insert = std::move(insert)](SqliteDb& db) {
    update(db);
    if (db.GetChanges() == 0) insert(db);
  };
}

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
  std::vector<ColumnValue> values;
  AddValues(context, values);
  return PackedRow{this, conflict, Pack(values)};
}

void TableModel::AddValues(const RowContext& context, std::vector<ColumnValue>& values) const {
  if (m_parent) m_parent->AddValues(context, values);
  for (const ColumnDescriptor& column : m_columns) values.push_back(column.value(context));
}

void TableModel::Insert(SqliteDb& db, const char*& packed, InsertConflict conflict) const {
  if (m_parent) m_parent->Insert(db, packed, InsertConflict::None);
  const std::size_t count = (m_parent != nullptr) + m_columns.size();
  Statement insert = db.Prepare(
      conflict == InsertConflict::None ? m_insertText : InsertText(m_name, count, conflict));
  if (m_parent) insert.Bind(db.GetLastInsertRowId());
  for (std::size_t i = 0; i < m_columns.size(); ++i) BindPacked(insert, packed);
  insert.StepDone();
}

}  // namespace bl::reporting
