#include "reporting/model/reports_db_model.h"

#include "reporting/model/schema_declarer.h"

namespace bl::reporting {

ReportsDbModel::ReportsDbModel(std::u16string productVersion, ApplicationLookups lookups)
    : m_productVersion(std::move(productVersion)), m_lookups(std::move(lookups)) {
  SchemaDeclarer(*this).DeclareAll();
}

void ReportsDbModel::CountEvent(const ReportTaskInfo& task, qon::RecordRef event) const {
  const auto counters = m_eventCounters.find(event.Type()->serid);
  if (counters == m_eventCounters.end()) return;
  for (const EventCounter& counter : counters->second) counter(task, event);
}

std::vector<DbOperation> ReportsDbModel::MakeOperations(const ReportTaskInfo& task,
                                                        qon::RecordRef event) const {
  std::vector<DbOperation> operations;
  const auto handlers = m_eventHandlers.find(event.Type()->serid);
  if (handlers == m_eventHandlers.end()) return operations;
  for (const EventHandler& handler : handlers->second) {
    if (DbOperation operation = handler(task, event)) operations.push_back(std::move(operation));
  }
  return operations;
}

void ReportsDbModel::WriteStatistics(sqlite_wrappers::SqliteDb& db) const {
  for (const auto& writer : m_statisticsWriters) writer->Write(db);
}

void ReportsDbModel::ForgetWrittenStatistics() const {
  for (const auto& writer : m_statisticsWriters) writer->Forget();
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
