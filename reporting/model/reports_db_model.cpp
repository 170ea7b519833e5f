/*
 * Routes events to the handlers that the schema declarer has registered for their type while the
 * model is constructed. One path adds an event to counts in memory; the other turns it into
 * operations that somebody else runs on a connection. The lookups read maps that no method here
 * changes. Forgetting and clearing counts is passed on to the statistics writers, although these
 * methods are const.
 */
#include "reporting/model/reports_db_model.h"

#include "reporting/model/schema_declarer.h"

namespace bl::reporting {

ReportsDbModel::ReportsDbModel(std::u16string productVersion, ApplicationLookups lookups)
    : m_productVersion(std::move(productVersion)), m_programs(std::move(lookups)) {
  SchemaDeclarer(*this).DeclareAll();
}

template <class Functions>
const std::vector<Functions>& ReportsDbModel::Find(const ByEventType<Functions>& all,
                                                   qon::RecordRef event) {
  static const std::vector<Functions> none;
  // An event that refers to nothing throws, whereas a type without handlers yields the shared
  // empty vector, so callers loop without a check.
  if (!event) throw std::logic_error("Invalid serial id");
  const auto found = all.find(event.Type()->serid);
  return found == all.end() ? none : found->second;
}

void ReportsDbModel::AccumulateStatistics(const ReportTaskInfo& task, qon::RecordRef event) const {
  for (const auto& accumulate : Find(m_statisticsAccumulators, event)) accumulate(task, event);
}

std::vector<DbOperation> ReportsDbModel::MakeOperations(const ReportTaskInfo& task,
                                                        qon::RecordRef event) const {
  std::vector<DbOperation> operations;
  for (const auto& handle : Find(m_eventHandlers, event)) {
    // A handler may return an empty operation to leave an event out; skipping those lets the
    // writer call whatever is in the list.
    if (DbOperation operation = handle(task, event)) operations.push_back(std::move(operation));
  }
  return operations;
}

void ReportsDbModel::ForgetWrittenStatistics() const {
  for (const auto& writer : m_statisticsWriters) writer->Forget();
}

void ReportsDbModel::ClearStatistics() const {
  for (const auto& writer : m_statisticsWriters) writer->Clear();
}

const TableModel& ReportsDbModel::FindTable(std::string_view name) const {
  for (const TableList* list : {&m_eventTables, &m_plainTables}) {
    for (const auto& table : *list) {
      if (table->Name() == name) return *table;
    }
  }
  throw qon::CheckFailedException("reporting\\reports_writer", 1218);
}

}  // namespace bl::reporting
