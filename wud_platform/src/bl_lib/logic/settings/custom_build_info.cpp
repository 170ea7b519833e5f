#include "custom_build_info.h"

#include <algorithm>

#include "common/product_version_info.h"
#include "qon/datetime.h"
#include "qon/filesystem.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\custom_build_info";
constexpr product::CustomBuildInfoVersion kKnownVersion{16, 0, 1};

bool AnswersTo(const product::ApplicationBlock& application, std::uint32_t id) {
  const auto& related = application.relatedApplications;
  return application.appId == id ||
         std::any_of(related.begin(), related.end(), [id](const auto& r) { return r.appId == id; });
}

// A number that is too large for a calendar is as wrong as 0.
std::uint16_t CalendarNumber(std::uint32_t number) {
  return std::in_range<std::uint16_t>(number) ? number : 0;
}

std::uint64_t LocalMidnight(const product::BuildDate& date) {
  qon::SystemTime midnight;
  midnight.year = CalendarNumber(date.year);
  midnight.month = CalendarNumber(date.month);
  midnight.day = CalendarNumber(date.day);
  const qon::FileTime local = qon::datetime::detail::SystemTimeToFileTime(midnight);
  bool daylight = true;
  const std::int64_t bias = qon::GetLocalBias(local, date.year, /*isUtc=*/false, daylight);
  return local + bias * qon::MakeTimeSpan(0, 0, 1, 0);
}

BuildApplicationInfo Convert(const product::ApplicationBlock& block) {
  BuildApplicationInfo info;
  info.tag = block.tag;
  info.number = block.number;
  info.dateUtc = LocalMidnight(block.date);
  info.kind = block.kind == 1 || block.kind == 2 ? block.kind : 0;
  info.appId = block.appId;
  info.name = block.name;
  info.extraText = block.extraText;
  info.flag = block.flag != 0;
  info.pairsA = block.pairsA;
  info.pairsB = block.pairsB;
  info.entriesA = block.entriesA;
  info.entriesB = block.entriesB;
  info.relatedApplications = block.relatedApplications;
  return info;
}

const std::string& NameOf(const std::string& productType) { return productType; }
const std::string& NameOf(const BuildApplicationInfo& info) { return info.name; }

// Of a list, for the trace.
template <class Item>
std::string JoinNames(const std::vector<Item>& list) {
  if (list.empty()) return "<empty>";
  std::string text = NameOf(list.front());
  for (std::size_t i = 1; i < list.size(); ++i) text += "; " + NameOf(list[i]);
  return text;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<CustomBuildInfo>(0x02457276);

CustomBuildInfo::CustomBuildInfo(LogicEnvironment& environment)
    : Logic(environment, "CustomBuildInfo") {}

CustomBuildInfo::~CustomBuildInfo() {
  if (m_library) windows::FreeLibrary(m_library);
}

// The product protects without this library, too: who asks for it learns that it is missing.
product::GetAPIs& CustomBuildInfo::RequireLibrary() {
  std::scoped_lock lock(m_libraryLock);
  if (m_getApis) return *m_getApis;
  const std::u16string path =
      qon::filesystem::Join(ExpandEnvironmentString(u"%ProductRoot%"), u"cbi.dll");
  if (!m_library) m_library = windows::LoadLibrary(path);
  if (!m_library) throw qon::SystemException(kSource, 62, u"Failed to load " + path);
  m_getApis = windows::GetProcAddress<product::GetAPIs>(m_library, "GetAPIs");
  if (!m_getApis) throw qon::SystemException(kSource, 66, u"Failed to resolve symbol");
  return *m_getApis;
}

CustomBuildInfo::Records CustomBuildInfo::LoadRecords() {
  product::GetAPIs& getApis = RequireLibrary();
  Records records;
  product::CustomBuildInfoVersion version;
  if (!getApis(LoadProductVersionInfo().GetRegistryRoot() + u"\\data", records, version)) {
    throw qon::ResultCodeException(kSource, 80, qon::eUnspecified,
                                   u"Failed to get custom build info");
  }
  return records;
}

std::optional<CustomBuildInfo::Record> CustomBuildInfo::Find(
    const std::function<bool(const Record&)>& matches) {
  Records records = LoadRecords();
  const auto found = std::find_if(records.begin(), records.end(), matches);
  if (found == records.end()) return std::nullopt;
  return std::move(*found);
}

std::optional<CustomBuildInfo::Record> CustomBuildInfo::FindByProductType(
    std::string_view productType) {
  return Find([&](const Record& record) { return record.productType == productType; });
}

std::optional<CustomBuildInfo::Record> CustomBuildInfo::FindByApplicationId(std::uint32_t id) {
  return Find([&](const Record& record) { return AnswersTo(BlockOf(record), id); });
}

std::optional<CustomBuildInfo::Record> CustomBuildInfo::FindCurrent() {
  const std::string productType = qon::ToUtf8(ExpandEnvironmentString(u"%ProductType%"));
  auto record = FindByProductType(productType);
  if (record) {
    QON_TRACE(Tracer(), 800) << "Successfully initialized application info for " << productType;
  }
  return record;
}

std::optional<CustomBuildInfo::Records> CustomBuildInfo::FindMigratable(
    std::string_view productType) {
  Records records = LoadRecords();
  const auto own = std::find_if(records.begin(), records.end(),
                                [&](const Record& r) { return r.productType == productType; });
  if (!qon::TraceFailedCheck(Tracer(), kSource, 246,
                             "GetCustomBuildInfo(productType, currentCustomBuildInfo)",
                             own != records.end())) {
    return std::nullopt;
  }
  const std::vector<std::string> types = own->migratableProductTypes;
  std::erase_if(records, [&](const Record& r) {
    return r.productType == productType ||
           std::find(types.begin(), types.end(), r.productType) == types.end();
  });
  return records;
}

bool CustomBuildInfo::IsReleaseBuild() const {
  return ExpandEnvironmentString(u"%ProductStatus%") == u"release";
}

const product::ApplicationBlock& CustomBuildInfo::BlockOf(const Record& record) const {
  return IsReleaseBuild() ? record.release : record.nonRelease;
}

template <class Subject, class Body>
result_t CustomBuildInfo::GuardRequest(const char* request, const Subject& subject,
                                       Body&& body) const {
  return Guard([&] {
    try {
      return body();
    } catch (...) {
      QON_TRACE(Tracer(), 300) << "Failed to get " << request << " for " << subject;
      throw;
    }
  });
}

result_t CustomBuildInfo::GetCustomBuildInfoVersion(product::CustomBuildInfoVersion& version) {
  product::GetAPIs* getApis = nullptr;
  if (!qon::QON_SUCCEEDED(Guard([&] { getApis = &RequireLibrary(); }))) return qon::eNotFound;
  return Guard([&] {
    Records unused;
    const std::u16string dataKey = LoadProductVersionInfo().GetRegistryRoot() + u"\\data";
    return getApis(dataKey, unused, version) ? qon::sOk : qon::eUnspecified;
  });
}

result_t CustomBuildInfo::CheckCustomBuildInfoVersion() {
  product::CustomBuildInfoVersion version;
  const result_t result =
      qon::TraceFailedResult(Tracer(), kSource, 113, "GetCustomBuildInfoVersion(version)",
                             GetCustomBuildInfoVersion(version));
  if (!qon::QON_SUCCEEDED(result)) return result;
  const bool isKnown = version.major == kKnownVersion.major &&
                       version.minor == kKnownVersion.minor && version.build == kKnownVersion.build;
  return isKnown ? qon::sOk : qon::eUnspecified;
}

result_t CustomBuildInfo::GetApplicationId(std::uint32_t& id) {
  return Guard([&] {
    const auto record = FindCurrent();
    if (!qon::TraceFailedCheck(Tracer(), kSource, 124, "GetCurrentAppInfo(appInfoValue)",
                               record.has_value())) {
      return qon::eNotFound;
    }
    id = BlockOf(*record).appId;
    return qon::sOk;
  });
}

result_t CustomBuildInfo::GetCurrentApplicationInfo(BuildApplicationInfo& info) {
  return Guard([&] {
    const auto record = FindCurrent();
    if (!qon::TraceFailedCheck(Tracer(), kSource, 138, "GetCurrentAppInfo(appInfoValue)",
                               record.has_value())) {
      return qon::eNotFound;
    }
    info = Convert(BlockOf(*record));
    return qon::sOk;
  });
}

result_t CustomBuildInfo::GetProductTypeByApplicationId(std::uint32_t id,
                                                        std::string& productType) {
  return Guard([&] {
    const auto record = FindByApplicationId(id);
    if (!record) return qon::eNotFound;
    productType = record->productType;
    return qon::sOk;
  });
}

result_t CustomBuildInfo::GetApplicationInfoByProductType(std::string_view productType,
                                                          BuildApplicationInfo& info) {
  if (!qon::TraceFailedCheck(Tracer(), kSource, 170, "productType", productType.data())) {
    return qon::eInvalidArgument;
  }
  return GuardRequest("application info", productType, [&] {
    const auto record = FindByProductType(productType);
    if (!qon::TraceFailedCheck(Tracer(), kSource, 175, "GetCustomBuildInfo(productType, info)",
                               record.has_value())) {
      return qon::eNotFound;
    }
    QON_TRACE(Tracer(), 800) << "Requested application info for " << productType;
    info = Convert(BlockOf(*record));
    return qon::sOk;
  });
}

result_t CustomBuildInfo::GetApplicationInfoById(std::uint32_t id, BuildApplicationInfo& info,
                                                 std::string& productType) {
  return GuardRequest("application info", id, [&] {
    const auto record = FindByApplicationId(id);
    if (!qon::TraceFailedCheck(Tracer(), kSource, 198, "GetCustomBuildInfo(appId, info)",
                               record.has_value())) {
      return qon::eNotFound;
    }
    QON_TRACE(Tracer(), 800) << "Requested application info for " << id;
    info = Convert(BlockOf(*record));
    productType = record->productType;
    return qon::sOk;
  });
}

result_t CustomBuildInfo::GetMigratableApplicationInfoList(
    std::string_view productType, std::vector<BuildApplicationInfo>& list) {
  return GuardRequest("application migratable app list", productType, [&] {
    const auto records = FindMigratable(productType);
    if (!records) return qon::eNotFound;
    for (const Record& record : *records) list.push_back(Convert(BlockOf(record)));
    QON_TRACE(Tracer(), 800) << "Requested migratable application info list for " << productType
                             << ": " << JoinNames(list);
    return qon::sOk;
  });
}

result_t CustomBuildInfo::GetMigratableProductTypeList(std::string_view productType,
                                                       std::vector<std::string>& list) {
  return GuardRequest("migratable product type list", productType, [&] {
    const auto records = FindMigratable(productType);
    if (!records) return qon::eNotFound;
    for (const Record& record : *records) list.push_back(record.productType);
    QON_TRACE(Tracer(), 700) << "Requested migratable typelist for " << productType << ": "
                             << JoinNames(list);
    return qon::sOk;
  });
}

result_t CustomBuildInfo::GetApplicationInfoList(std::string_view productType,
                                                 std::string_view locale,
                                                 std::vector<BuildApplicationInfo>& list) {
  return Guard([&] {
    for (const Record& record : LoadRecords()) {
      if (record.productType != productType) continue;
      if (!record.locale.empty() && record.locale != locale) continue;
      list.push_back(Convert(BlockOf(record)));
    }
    QON_TRACE(Tracer(), 800) << "Requested application info list for " << productType << ", "
                             << locale << ": " << JoinNames(list);
    return qon::sOk;
  });
}

}  // namespace bl
