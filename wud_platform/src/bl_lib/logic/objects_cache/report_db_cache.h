// An object cache that is a part of the older store of reports, which keeps its limits and removes
// what is old. Times to live are kept in whole seconds.
#pragma once

#include "wud_platform/bl/interfaces/objects_cache.h"
#include "wud_platform/bl/interfaces/report_db.h"

namespace bl {

class ReportDbCache final : public qon::Object<IObjectsCache> {
 public:
  // Throws when the store does not offer the part.
  ReportDbCache(qon::IServiceLocator* locator, qon::objptr_t<IReportDb> reportDb,
                const ObjectsCacheSettings& settings);

  qon::result_t SetMany(std::span<const ObjectsCacheEntry> entries) override;
  qon::result_t Set(CacheBytes key, CacheBytes value, std::uint32_t timeToLive) override;
  qon::result_t Get(CacheBytes key, qon::Blob& value, std::uint32_t& remaining) override;
  // The object stays in the store, marked as deleted.
  qon::result_t Delete(CacheBytes key) override;
  // With the deleted ones.
  qon::result_t Count(std::uint64_t& count) override;

 private:
  // As it is stored, with the lowest byte first.
  struct EntryInfo {
    std::uint32_t expirationTime = 0;  // in seconds since 1970
    std::uint8_t isDeleted = 0;
    std::uint8_t padding[3] = {};
  };

  qon::result_t InitCache(const ObjectsCacheSettings& settings);
  template <class Body>
  qon::result_t CallStore(const Body& body) const;
  qon::result_t FindObject(CacheBytes key, bool create, std::uint64_t& id) const;
  qon::result_t ReadInfo(std::uint64_t id, EntryInfo& info) const;
  qon::result_t WriteInfo(std::uint64_t id, const EntryInfo& info) const;
  qon::result_t ReadValue(std::uint64_t id, qon::Blob& value) const;
  qon::result_t Checked(const char* expression, qon::result_t result) const;

  const qon::objptr_t<qon::ITracer> m_tracer;
  const qon::objptr_t<IReportDb> m_reportDb;
  const std::string m_name;
};

}  // namespace bl
