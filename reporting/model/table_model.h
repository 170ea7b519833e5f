// A table of the reports database: its columns, and how a record becomes one of its rows. Both the
// create statement and the inserts, which name no columns, follow the order of the declaration.
//
//   using Banner = AntiBannerUrlDetectedEvent;
//   Table<Banner> table("AntiBannerUrlDetectedEvent");
//   table.AddMemberColumns(&Banner::result, &Banner::url)
//       .AddComputedColumn("site", [](const Banner& banner) { return SiteOfUrl(banner.url); });
//
// The type of a value decides its column: texts, whole numbers, times and enumerations of the
// database, or a std::optional of these for a column that may be NULL.
#pragma once

#include <functional>
#include <optional>
#include <stdexcept>
#include <type_traits>
#include <variant>

#include "common/sql_text.h"
#include "common/sqlite_db.h"
#include "qon/datetime.h"
#include "qon/record.h"
#include "qon/utf.h"
#include "reporting/model/enum_model.h"
#include "wud_platform/bl/interfaces/reports_writer.h"

namespace bl::reporting {

class TableModel;

// A row for a table, and one for its parent, with all values in one small block of memory.
struct PackedRow {
  const TableModel* table;
  sqlite_wrappers::InsertConflict conflict;
  std::string values;
};

// Work for the writer's connection, made when an event is published and run in a batch later. It
// owns all that it needs, and may run again after a rollback. An empty one means: nothing to do.
// Most of it are rows. They do without a function's memory: what one thread makes takes another a
// while to read and to free.
class DbOperation {
 public:
  DbOperation() = default;
  DbOperation(PackedRow row) : m_work(std::move(row)) {}
  template <std::invocable<sqlite_wrappers::SqliteDb&> Function>
  DbOperation(Function function) : m_work(std::move(function)) {}

  explicit operator bool() const { return m_work.index() != 0; }
  void operator()(sqlite_wrappers::SqliteDb& db) const;
  // How much memory the values of a row take.
  std::size_t Size() const {
    const auto* row = std::get_if<PackedRow>(&m_work);
    return row ? row->values.size() : 0;
  }

 private:
  std::variant<std::monostate, PackedRow, std::function<void(sqlite_wrappers::SqliteDb&)>> m_work;
};

// For a row that follows a task. It is missing at first, and when a damaged file was replaced or
// the user has cleared a full disk since.
DbOperation UpdateElseInsert(DbOperation update, DbOperation insert);

// NULL, a whole number, or a text as UTF-8.
using ColumnValue = std::variant<std::monostate, std::int64_t, std::string>;

// What a row is made from. The rows of an event in its own table and in the base table share it.
struct RowContext {
  const ReportTaskInfo& task;
  const void* record;
  qon::FileTime time;
  EventSeverityEnum severity;
  std::uint32_t tableId;
};

struct ColumnDescriptor {
  std::function<void(sqlite_wrappers::CreateTableBuilder&)> define;
  std::function<ColumnValue(const RowContext&)> value;
};

class TableModel {
 public:
  // The rows of a table with a parent extend one row of the parent each, and go with it.
  explicit TableModel(std::string name, const TableModel* parent = nullptr, std::uint32_t id = 0);
  virtual ~TableModel() = default;
  TableModel(const TableModel&) = delete;
  TableModel& operator=(const TableModel&) = delete;

  const std::string& Name() const { return m_name; }
  // The number of an event table.
  std::uint32_t Id() const { return m_id; }
  // Empty for a table whose rows have no time of their own.
  const std::string& TimeColumn() const { return m_timeColumn; }
  // The text behind "create table ".
  std::string CreateText() const;

  void AddColumn(ColumnDescriptor column);
  const std::vector<ColumnDescriptor>& AllColumns() const { return m_columns; }

  // All values are taken from the record here, and refused here.
  DbOperation MakeInsert(const RowContext& context,
                         sqlite_wrappers::InsertConflict conflict = {}) const;
  // Takes the values of the parent's row and of its own from the packed ones.
  void Insert(sqlite_wrappers::SqliteDb& db, const char*& packed,
              sqlite_wrappers::InsertConflict conflict) const;

 protected:
  void AddTimeColumn(const char* name);

 private:
  std::string ParentColumn() const { return m_parent->Name() + "_id"; }
  // The parent's values come first.
  void AddValues(const RowContext& context, std::vector<ColumnValue>& values) const;

  const std::string m_name;
  const TableModel* const m_parent;
  const std::uint32_t m_id;
  std::string m_timeColumn;
  std::vector<ColumnDescriptor> m_columns;
  std::string m_insertText;
};

namespace detail {

template <class T>
concept Enumeration = requires(T value) {
  ModelOf(value);
};

template <class T>
ColumnValue ToColumnValue(const T& value) {
  if constexpr (qon::detail::IsOptional<T>::value) {
    return value ? ToColumnValue(*value) : ColumnValue();
  } else if constexpr (std::is_same_v<T, qon::datetime_t>) {
    return ToColumnValue(value.value);
  } else if constexpr (Enumeration<T>) {
    return ModelOf(value).Check(static_cast<std::int32_t>(value));
  } else if constexpr (std::is_integral_v<T>) {
    const auto number = static_cast<std::int64_t>(value);
    if (std::is_unsigned_v<T> && number < 0) throw std::logic_error("int64 overflow");
    return number;
  } else if constexpr (std::is_same_v<T, std::u16string>) {
    return qon::ToUtf8(value);
  } else {
    return std::string(value);
  }
}

template <class T>
void DefineColumn(sqlite_wrappers::CreateTableBuilder& builder, const char* name) {
  constexpr bool isOptional = qon::detail::IsOptional<T>::value;
  using Value = typename std::conditional_t<isOptional, T, std::optional<T>>::value_type;
  if constexpr (Enumeration<Value>) {
    const std::string& table = ModelOf(Value()).Name();
    isOptional ? builder.AddOptionalForeignKey(name, table, "value")
               : builder.AddForeignKey(name, table, "value");
  } else if constexpr (std::is_integral_v<Value> || std::is_same_v<Value, qon::datetime_t>) {
    isOptional ? builder.AddIntegerColumn(name) : builder.AddIntegerNotNullColumn(name);
  } else {
    isOptional ? builder.AddTextColumn(name) : builder.AddTextNotNullColumn(name);
  }
}

// The number that a row would hold for the value, for statements written by hand. Throws for what a
// row would refuse.
template <class T>
std::int64_t ToStoredNumber(const T& value) {
  return std::get<std::int64_t>(ToColumnValue(value));
}

// The name that the record's field list gives a member.
template <class Record, class Value, class Owner>
const char* FieldName(Value Owner::*member) {
  const Record sample;
  for (const qon::Field& field : Record::Type().fields) {
    if (field.locate(&sample) == &(sample.*member)) return field.name;
  }
  throw std::logic_error(std::string("Not a field of ") + Record::Type().name);
}

}  // namespace detail

template <class Record>
class Table : public TableModel {
 public:
  using TableModel::TableModel;

  // Columns that hold fields of the record and have the fields' names.
  template <class... Members>
  Table& AddMemberColumns(Members... members) {
    (AddComputedColumn(detail::FieldName<Record>(members), members), ...);
    return *this;
  }

  // A column whose value is made from the record, or from the record and what the row is made from.
  template <class Getter>
  Table& AddComputedColumn(const char* name, Getter getter) {
    const auto get = [getter](const RowContext& context) {
      const Record& record = *static_cast<const Record*>(context.record);
      if constexpr (std::is_invocable_v<Getter, const Record&>) {
        return std::decay_t<std::invoke_result_t<Getter, const Record&>>(
            std::invoke(getter, record));
      } else {
        return getter(record, context);
      }
    };
    using Value = std::invoke_result_t<decltype(get), const RowContext&>;
    AddColumn({[name](auto& builder) { detail::DefineColumn<Value>(builder, name); },
               [get](const RowContext& context) { return detail::ToColumnValue(get(context)); }});
    return *this;
  }

  // The columns of another record that the member holds. A record that holds anything else has no
  // row here. Columns that the group gets later do not come along.
  template <class Held>
  Table& AddHeldColumnGroup(const Table<Held>& group, qon::anyptr_t Record::*member) {
    for (const ColumnDescriptor& column : group.AllColumns()) {
      AddColumn({column.define, [value = column.value, member](const RowContext& context) {
                   const auto& record = *static_cast<const Record*>(context.record);
                   const Held* held = (record.*member).template As<Held>();
                   if (!held) throw std::logic_error("Invalid serial id");
                   RowContext inner = context;
                   inner.record = held;
                   return value(inner);
                 }});
    }
    return *this;
  }

  // A column with the time of the row, which is that of the record's member from here on. Without
  // it the time of a row is the time at which it is made.
  Table& SetTimeColumn(qon::datetime_t Record::*member) {
    AddTimeColumn(detail::FieldName<Record>(member));
    m_time = [member](const Record& record) { return (record.*member).value; };
    return *this;
  }

  // What the base table says of the events of this table: one severity, or a rule over the record.
  template <class Rule>
  Table& SetSeverity(Rule rule) {
    if constexpr (std::is_same_v<Rule, EventSeverityEnum>) {
      m_severity = [rule](const Record&) { return rule; };
    } else {
      m_severity = rule;
    }
    return *this;
  }

  DbOperation MakeEventInsert(const ReportTaskInfo& task, const Record& record,
                              sqlite_wrappers::InsertConflict conflict = {}) const {
    return MakeInsert({task, &record, m_time(record), m_severity(record), Id()}, conflict);
  }

 private:
  std::function<qon::FileTime(const Record&)> m_time = [](const Record&) {
    return qon::GetCurrentUtcTime();
  };
  std::function<EventSeverityEnum(const Record&)> m_severity = [](const Record&) {
    return EventSeverityEnum::Normal;
  };
};

}  // namespace bl::reporting
