// One table over a plain record type: declared once, then created, filled, read and trimmed without
// SQL written by hand.
//
//   TableSchema<Entry> schema("Data");
//   schema.AddColumn("key", &Entry::key).AddColumn("value", &Entry::value).SetKeyColumn("key");
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "common/sql_text.h"
#include "common/sqlite_db.h"

namespace bl::sqlite_wrappers {

// What does not depend on the record type.
std::uint64_t CountRows(SqliteDb& db, const std::string& table);
// Removes the rows whose time lies before the threshold, then the oldest until `count` are gone in
// all, and gives the space back.
void DeleteByLimits(SqliteDb& db, const std::string& table, const std::string& timeColumn,
                    std::optional<std::uint32_t> count, std::optional<std::uint64_t> threshold);

template <class Record>
class TableSchema {
 public:
  explicit TableSchema(std::string name) : m_name(std::move(name)) {}

  // The member is a byte vector, a borrowed byte range (never read back) or an unsigned 64-bit
  // number.
  template <class Member>
  TableSchema& AddColumn(const char* name, Member Record::*member) {
    Column column;
    column.name = name;
    column.define = [=](CreateTableBuilder& builder) {
      if constexpr (std::is_same_v<Member, std::uint64_t>) {
        builder.AddIntegerNotNullColumn(name);
      } else {
        builder.AddBlobNotNullColumn(name);
      }
    };
    column.bind = [=](Statement& statement, const Record& record) {
      statement.Bind(record.*member);
    };
    if constexpr (!std::is_same_v<Member, std::span<const std::uint8_t>>) {
      column.read = [=](const Statement& row, int index, Record& record) {
        ReadColumn(row, index, record.*member);
      };
    }
    m_columns.push_back(std::move(column));
    MakeTexts();
    return *this;
  }

  // The column that records are looked up by: it has an index, and no value twice.
  TableSchema& SetKeyColumn(std::string name) {
    m_keyColumn = std::move(name);
    MakeTexts();
    return *this;
  }
  // The column that tells a record's age.
  TableSchema& SetTimeColumn(std::string name) {
    m_timeColumn = std::move(name);
    return *this;
  }

  void CreateTables(SqliteDb& db) const {
    CreateTableBuilder builder(m_name);
    for (const Column& column : m_columns) column.define(builder);
    db.Exec("create table if not exists " + builder.Text() + ";");
    if (m_keyColumn.empty()) return;
    db.Exec("create unique index if not exists \"key_index\" on " + QuoteIdentifier(m_name) + "(" +
            QuoteIdentifier(m_keyColumn) + ");");
  }

  void InsertRecord(SqliteDb& db, const Record& record, InsertConflict conflict) const {
    Statement insert = db.Prepare(InsertText(m_name, m_columns.size(), conflict));
    for (const Column& column : m_columns) column.bind(insert, record);
    insert.StepDone();
  }

  template <class Key>
  std::vector<Record> SelectByKey(SqliteDb& db, const Key& key) const {
    Statement select = db.Prepare(m_selectByKey);
    select.Bind(key);
    std::vector<Record> records;
    while (select.Step().HasRow()) {
      int index = 0;
      Record& record = records.emplace_back();
      for (const Column& column : m_columns) {
        if (column.read) column.read(select, index++, record);
      }
    }
    return records;
  }

  template <class Key>
  void DeleteByKey(SqliteDb& db, const Key& key) const {
    db.Prepare(m_deleteByKey).Bind(key).StepDone();
  }

  std::uint64_t CountRows(SqliteDb& db) const { return sqlite_wrappers::CountRows(db, m_name); }
  void DeleteByLimits(SqliteDb& db, std::optional<std::uint32_t> count,
                      std::optional<std::uint64_t> threshold) const {
    sqlite_wrappers::DeleteByLimits(db, m_name, m_timeColumn, count, threshold);
  }

 private:
  struct Column {
    std::string name;
    std::function<void(CreateTableBuilder&)> define;
    std::function<void(Statement&, const Record&)> bind;
    std::function<void(const Statement&, int, Record&)> read;  // may be empty
  };

  // Once: putting a text together takes a good part of the time of a look-up.
  void MakeTexts() {
    std::vector<std::string_view> names;
    for (const Column& column : m_columns) {
      if (column.read) names.push_back(column.name);
    }
    m_selectByKey = SelectText(m_name, names, {{m_keyColumn}});
    m_deleteByKey = DeleteText(m_name, {{m_keyColumn}});
  }

  std::string m_name;
  std::string m_selectByKey;
  std::string m_deleteByKey;
  std::vector<Column> m_columns;
  std::string m_keyColumn;
  std::string m_timeColumn;
};

}  // namespace bl::sqlite_wrappers
