// Owns the older framework's store of reports and cached objects, and keeps its parts within their
// limits. The store has no part in the reports database that users read.
//
// A store that turns out to be damaged ends the process once: the next run deletes its files and
// begins anew. Should that not help, the product goes on without the store.
#pragma once

#include <map>
#include <memory>

#include "platform/tessel/report_database.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/report_db.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ReportDb final : public Logic<IReportDb, IReportDbPartIds, IReportDbState> {
 public:
  ReportDb(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage);

  result_t InitDB(const char* part, std::uint32_t parameter) override;
  result_t PutObjectData(std::uint64_t objectId, Bytes data, DataKind kind) override;
  result_t GetObjectData(std::uint64_t objectId, std::span<std::uint8_t> buffer,
                         std::uint32_t& size, DataKind kind) override;
  std::uint32_t GetProductLimit() override;
  std::uint32_t GetAppStatisticDays() override;
  result_t FindObject(const char* part, Bytes key, bool create, std::uint64_t& objectId) override;
  result_t GetObjectCount(const char* part, std::uint32_t& count) override;
  result_t SetSizeLimit(const char* part, std::uint32_t megabytes) override;
  result_t SetAgeLimit(const char* part, std::uint32_t days) override;
  result_t SetSizeLimit2(const char* part, std::uint32_t megabytes) override;
  result_t SetAgeLimit2(const char* part, std::uint32_t days) override;
  result_t SetRecordsLimit(const char* part, std::uint64_t count) override;

  result_t GetPartId(const std::string& name, std::uint32_t& id) override;
  bool IsDataCorrupted() override { return m_dataCorrupted; }

 private:
  using Database = std::shared_ptr<tessel::IReportDatabase>;

  result_t OnObjectInitDone();
  void Open();
  // Whether it was opened now.
  bool OpenDatabase();
  void DropDamagedFiles();
  // Null when it can't be had.
  Database CreateReportDbObject() const;
  // Does not return if the process may end.
  void GiveUpDamaged();
  bool IsCrcCheckEnabled() const;
  void InitParts();
  void InitPart(const char* name, std::uint32_t parameter, std::uint32_t days);
  void LimitWholeSize(std::uint32_t megabytes);
  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef old, qon::RecordRef now);
  result_t OnNamedObject(const std::string& name, void** out);

  Database OpenedDatabase();
  Database GetDatabase();
  // "Not initialized" without a store.
  template <class Call>
  result_t CallWithPart(const char* part, const Call& call);
  result_t SetLimit(const char* part, tessel::ReportLimit limit, std::uint64_t value);

  const StoredValue<bool> m_isDamaged;  // kept for the next run
  std::atomic<bool> m_dataCorrupted{false};
  std::atomic<bool> m_hasSettings{false};  // the product, in this run

  std::recursive_mutex m_openLock;  // held while the store is opened, before the component's lock
  bool m_isGivenUp = false;         // damaged for good; the next run tries again

  // The component's lock guards these.
  Database m_database;
  std::map<std::string, std::uint32_t> m_parts;
};

}  // namespace bl
