/*
 * Keeps every object in a named part of the store as two pieces under one id: the value, and an
 * EntryInfo with the end of its life and a mark for deletion. A call first finds the id of the key
 * and then reads or writes the pieces. The work runs inside CallStore, which answers for a missing
 * store and turns exceptions into results, and the store's own codes are translated on the way
 * out. The constructor opens the part, so a finished object has one that was set up.
 */
#include "report_db_cache.h"

#include "qon/exception.h"
#include "qon/tessel_result.h"
#include "qon/trace.h"
#include "qon/utf.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/time_to_live.h"

namespace bl {

using qon::QON_SUCCEEDED;
using qon::result_t;
using ts_qon::TesselErrorToQonResult;

namespace {

constexpr const char* kSource = "logic\\reportdb_cache_impl";
constexpr std::uint32_t kPartParameter = 1;
// The largest time that the stored field can hold, in the year 2106. Get treats it like any other
// end.
constexpr std::uint32_t kNever = ~std::uint32_t{0};

}  // namespace

ReportDbCache::ReportDbCache(qon::IServiceLocator* locator, qon::objptr_t<IReportDb> reportDb,
                             const ObjectsCacheSettings& settings)
    : m_tracer(qon::CreatePrefixedTracer(locator, "ReportDbCache")),
      m_reportDb(std::move(reportDb)),
      m_name(qon::ToUtf8(settings.path)) {
  // Comes after the members, as InitCache needs the tracer, the store and the name. A failure is
  // thrown, so no cache is left over a part that did not open.
  qon::CheckResult(CallStore([&] { return InitCache(settings); }), kSource, 0);
}

result_t ReportDbCache::InitCache(const ObjectsCacheSettings& settings) {
  if (m_name.empty()) return qon::eInvalidArgument;
  const result_t opened = m_reportDb->InitDB(m_name.c_str(), kPartParameter);
  if (!QON_SUCCEEDED(opened)) {
    QON_TRACE(m_tracer, 300) << "InitDB(" << m_name << ", " << kPartParameter
                             << ") failed with error " << qon::Hex(opened);
    return TesselErrorToQonResult(opened);
  }
  QON_TRACE(m_tracer, 700) << "InitDB(" << m_name << ", " << kPartParameter << ") succeeded";
  result_t result = qon::sOk;
  // Sets one limit if the settings give it and none before it failed, so the first failure is the
  // one returned.
  const auto limit = [&](const auto& value, auto set) {
    if (!value || !QON_SUCCEEDED(result)) return;
    result = TesselErrorToQonResult(((*m_reportDb).*set)(m_name.c_str(), *value));
  };
  limit(settings.sizeLimit, &IReportDb::SetSizeLimit);
  limit(settings.ageLimit, &IReportDb::SetAgeLimit);
  limit(settings.recordsLimit, &IReportDb::SetRecordsLimit);
  return result;
}

template <class Body>
result_t ReportDbCache::CallStore(const Body& body) const {
  // Checked here once, so that the bodies may use m_reportDb freely.
  if (!qon::TraceFailedCheck(m_tracer.Get(), kSource, 0, "!!m_reportDb", !!m_reportDb)) {
    return qon::eNotInitialized;
  }
  return qon::Guard(m_tracer.Get(), body);
}

result_t ReportDbCache::Checked(const char* expression, result_t result) const {
  return qon::TraceFailedResult(m_tracer.Get(), kSource, 0, expression, result);
}

result_t ReportDbCache::FindObject(CacheBytes key, bool create, std::uint64_t& id) const {
  return TesselErrorToQonResult(m_reportDb->FindObject(m_name.c_str(), key, create, id));
}

result_t ReportDbCache::ReadInfo(std::uint64_t id, EntryInfo& info) const {
  std::uint32_t size = 0;
  const std::span bytes(reinterpret_cast<std::uint8_t*>(&info), sizeof info);
  return TesselErrorToQonResult(m_reportDb->GetObjectData(id, bytes, size, IReportDb::kEntryInfo));
}

// The struct is stored as its raw 8 bytes, 4 + 1 + 3. Changing its fields or their order would
// make objects that are already stored unreadable.
result_t ReportDbCache::WriteInfo(std::uint64_t id, const EntryInfo& info) const {
  const CacheBytes bytes(reinterpret_cast<const std::uint8_t*>(&info), sizeof info);
  return TesselErrorToQonResult(m_reportDb->PutObjectData(id, bytes, IReportDb::kEntryInfo));
}

result_t ReportDbCache::ReadValue(std::uint64_t id, qon::Blob& value) const {
  std::uint32_t size = 0;
  // Sees the value by reference: the first call has an empty buffer and only learns the size, say
  // 5, and the second fills the 5 bytes made for it.
  const auto read = [&] {
    return TesselErrorToQonResult(m_reportDb->GetObjectData(id, value, size, IReportDb::kValue));
  };
  value.clear();
  if (const result_t asked = read(); !QON_SUCCEEDED(asked)) return asked;
  // An empty value is taken for an error, although Set accepts one.
  if (!qon::TraceFailedCheck(m_tracer.Get(), kSource, 0, "size", size != 0)) {
    return qon::eUnexpected;
  }
  value.resize(size);
  const result_t result = read();
  // The second call may tell another size. A smaller one cuts the value; a larger one must not add
  // bytes that were never read.
  value.resize(std::min<std::size_t>(size, value.size()));
  return result;
}

// Not all or nothing: the first failure ends the loop, and the entries before it stay written.
result_t ReportDbCache::SetMany(std::span<const ObjectsCacheEntry> entries) {
  for (const auto& [key, value, timeToLive] : entries) {
    const result_t set =
        Checked("Set(entry.key, entry.entry, entry.timeToLive)", Set(key, value, timeToLive));
    if (!QON_SUCCEEDED(set)) return set;
  }
  return qon::sOk;
}

result_t ReportDbCache::Set(CacheBytes key, CacheBytes value, std::uint32_t timeToLive) {
  return CallStore([&] {
    std::uint64_t id = 0;
    // Creates the object if the key is new; otherwise the existing id is used and its data
    // replaced.
    const result_t found =
        Checked("FindObject(key, ((tBOOL)(!((tBOOL)0))), object_id)", FindObject(key, true, id));
    if (!QON_SUCCEEDED(found)) return found;
    // The value goes first: if it cannot be written, the old end and mark stay as they were.
    const result_t stored =
        TesselErrorToQonResult(m_reportDb->PutObjectData(id, value, IReportDb::kValue));
    if (!QON_SUCCEEDED(stored)) return stored;
    const std::uint32_t end = qon::FileTimeToUnixSeconds(BeginLife(timeToLive).end);
    // isDeleted is left at 0, so setting a deleted key brings it back.
    return WriteInfo(id, {timeToLive == kWithoutEnd ? kNever : end});
  });
}

result_t ReportDbCache::Get(CacheBytes key, qon::Blob& value, std::uint32_t& remaining) {
  return CallStore([&] {
    std::uint64_t id = 0;
    const result_t found = FindObject(key, false, id);
    // Looking for a key that is not there is ordinary, so it is returned before the trace.
    if (found == qon::eNotFound) return found;
    if (!QON_SUCCEEDED(found)) return Checked("rc", found);

    EntryInfo info;
    const result_t known = Checked("GetCacheInfo(object_id, info)", ReadInfo(id, info));
    if (!QON_SUCCEEDED(known)) return known;
    if (info.isDeleted) return qon::eNotFound;

    // Read aside, so the caller's value stays untouched if reading fails.
    qon::Blob stored;
    const result_t read = Checked("GetCacheValue(object_id, buf)", ReadValue(id, stored));
    if (!QON_SUCCEEDED(read)) return read;
    value = std::move(stored);
    const std::uint32_t now = qon::FileTimeToUnixSeconds(qon::GetCurrentUtcTime());
    // Compared before subtracting, as the numbers are unsigned: an end of 100 at time 160 gives 0
    // and does not wrap. An end of 160 at time 100 leaves 60 s, or 60'000 ms.
    remaining = info.expirationTime < now ? 0 : SecondsToTimeToLive(info.expirationTime - now);
    return qon::sOk;
  });
}

result_t ReportDbCache::Delete(CacheBytes key) {
  return CallStore([&] {
    std::uint64_t id = 0;
    const result_t found =
        Checked("FindObject(key, ((tBOOL)0), object_id)", FindObject(key, false, id));
    if (!QON_SUCCEEDED(found)) return found;
    // Read first because the whole record is written back: the end of life has to survive the
    // change of the mark.
    EntryInfo info;
    const result_t known = Checked("GetCacheInfo(object_id, info)", ReadInfo(id, info));
    if (!QON_SUCCEEDED(known)) return known;
    info.isDeleted = 1;
    return WriteInfo(id, info);
  });
}

result_t ReportDbCache::Count(std::uint64_t& count) {
  return CallStore([&] {
    std::uint32_t objects = 0;
    const result_t counted =
        TesselErrorToQonResult(m_reportDb->GetObjectCount(m_name.c_str(), objects));
    // An error of the store leaves 0 in the count and not a number from a failed call.
    count = QON_SUCCEEDED(counted) ? objects : 0;
    return counted;
  });
}

}  // namespace bl
