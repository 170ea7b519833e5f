#include "param_resolver.h"

#include <algorithm>

#include "common/product_environment.h"
#include "common/sqlite_db.h"
#include "os_description.h"
#include "platform/product/application_info.h"
#include "platform/product/threats.h"
#include "platform/tessel/records/system_check.h"
#include "platform/tessel/task_manager.h"
#include "qon/number_text.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\param_resolver";

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ParamResolver, INyqParticipation, reporting::IReportsWriter,
               Optional<product::IServiceIdProvider>, IProductHotfix>(0x03000CD6);

struct ParamResolver::ProtectionStatistics {
  std::uint32_t threats = 0;
  std::uint32_t totalScanned = 0;
  std::uint32_t malwareUrlsBlocked = 0;
  std::uint32_t urlsScanned = 0;
};

ParamResolver::ParamResolver(LogicEnvironment& environment, qon::objptr_t<INyqParticipation> nyq,
                             qon::objptr_t<reporting::IReportsWriter> reports,
                             qon::objptr_t<product::IServiceIdProvider> serviceId,
                             qon::objptr_t<IProductHotfix> hotfix)
    : Logic(environment, "ParamResolver"),
      m_nyq(std::move(nyq)),
      m_reports(std::move(reports)),
      m_serviceId(std::move(serviceId)),
      m_hotfix(std::move(hotfix)),
      m_environment(CreateProductEnvironment(GetServiceLocator())) {
  m_environment->Initialize(&environment);
  RegisterParameters();
}

void ParamResolver::RegisterParameters() {
  RegisterVariable(u"ApplicationType", u"%ProductType%");
  RegisterNumber(u"ApplicationID", [this](std::uint32_t& id) { return GetApplicationId(id); });
  RegisterVariable(u"ApplicationVersion", u"%ProductVersion%");
  RegisterVariable(u"ApplicationStatus", u"%ProductStatus%");
  RegisterVariable(u"WodkId", u"%WodkId%");
  RegisterVariable(u"SourceID", u"%SourceID%");
  RegisterVariable(u"InstallDate", u"%InstallDate%");
  RegisterVariable(u"PcId", u"%PCID%");
  RegisterVariable(u"ProductName", u"%ProductName%");
  RegisterVariable(u"ProductVersion", u"%ProductVersion%");

  for (const char16_t* name : {u"Localization", u"Alphabet", u"Language", u"Region"}) {
    RegisterLocale(name, &ipm::ContentLocale::language);
  }
  RegisterLocale(u"RebrandingCode", &ipm::ContentLocale::country);

  for (const char16_t* name : {u"GlobalProductHotfix", u"LocalProductHotfix"}) {
    RegisterText(name, [this](std::u16string& hotfix) { return GetHotfix(hotfix); });
  }
  RegisterText(u"OsVersion", &DescribeOs);
  RegisterNumber(u"NyqParticipant", [this](std::uint32_t& isParticipant) {
    isParticipant = m_nyq->CheckMembership() == qon::sOk;
    return qon::sOk;
  });
  // Templates still name it, though nobody has such an id any more.
  RegisterText(u"MorvathID", [](std::u16string& id) { return id.clear(), qon::sOk; });
  if (m_serviceId) {
    RegisterText(u"ServiceId",
                 [this](std::u16string& id) { return m_serviceId->GetServiceId(id); });
  }

  RegisterCounter(u"FilesCount", &ProtectionStatistics::totalScanned);
  RegisterCounter(u"URLCount", &ProtectionStatistics::urlsScanned);
  RegisterCounter(u"ThreatsCount", &ProtectionStatistics::threats);
  RegisterCounter(u"MaliciousCount", &ProtectionStatistics::malwareUrlsBlocked);
  RegisterNumber(u"VulnerabilitiesCount", [this](std::uint32_t& count) {
    count = CountVulnerabilities();
    return qon::sOk;
  });
}

void ParamResolver::RegisterText(const char16_t* name, GetText getText) {
  m_parameters[name] = std::move(getText);
}

void ParamResolver::RegisterNumber(const char16_t* name, GetNumber getNumber) {
  RegisterText(name, [getNumber = std::move(getNumber)](std::u16string& value) {
    std::uint32_t number = 0;
    const result_t result = getNumber(number);
    if (!qon::QON_SUCCEEDED(result)) return result;
    value.clear();
    qon::AppendNumber(value, number);
    return result;
  });
}

void ParamResolver::RegisterVariable(const char16_t* name, const char16_t* variable) {
  RegisterText(name, [this, macro = std::u16string(variable)](std::u16string& value) {
    return m_environment->ExpandString(macro, value);
  });
}

void ParamResolver::RegisterLocale(const char16_t* name, std::string ipm::ContentLocale::*text) {
  RegisterText(name, [this, text](std::u16string& value) {
    ipm::ContentLocale locale;
    const result_t result = m_environment->GetLocale(locale);
    if (qon::QON_SUCCEEDED(result)) value = qon::FromUtf8(locale.*text);
    return result;
  });
}

void ParamResolver::RegisterCounter(const char16_t* name,
                                    std::uint32_t ProtectionStatistics::*counter) {
  RegisterNumber(name, [this, counter](std::uint32_t& value) {
    try {
      value = ReadProtectionStatistics().*counter;
      return qon::sOk;
    } catch (const sqlite_wrappers::SqliteError& e) {
      QON_TRACE(Tracer(), 300) << "SqlLite error " << e.PrimaryCode() << ": " << e.what();
      return qon::eUnspecified;
    } catch (...) {
      return qon::ManageException(Tracer(), "ProtectionStatistics() failed: ");
    }
  });
}

result_t ParamResolver::GetValue(const std::u16string& name, std::u16string& value) {
  const auto found = m_parameters.find(name);
  if (found == m_parameters.end()) return qon::eNotFound;
  return Guard([&] { return found->second(value); });
}

result_t ParamResolver::Resolve(const std::u16string& name, std::u16string& value) {
  if (!m_parameters.contains(name)) return qon::eNotFound;
  const result_t result = GetValue(name, value);
  if (qon::QON_SUCCEEDED(result)) return result;
  QON_TRACE(Tracer(), 300) << "Failed to resolve paremeter: " << name;
  value.clear();
  return qon::sOk;
}

result_t ParamResolver::GetApplicationId(std::uint32_t& id) const {
  const auto application = qon::TryGetInterface<product::IApplicationId>(GetServiceLocator());
  return application ? application->GetApplicationId(id) : qon::eNotInitialized;
}

result_t ParamResolver::GetHotfix(std::u16string& hotfix) const {
  const std::u16string installed = m_hotfix->GetProductHotfix();
  hotfix.assign(installed.empty() ? std::u16string_view(u"0") : installed);
  return qon::sOk;
}

ParamResolver::ProtectionStatistics ParamResolver::ReadProtectionStatistics() const {
  std::shared_ptr<sqlite_wrappers::SqliteDb> db;
  m_reports->OpenExternalConnection(db);
  qon::Check(db != nullptr, kSource, 1071);
  sqlite_wrappers::Statement statement = db->Prepare(
      "SELECT threats, totalScanned, malwareUrlsBlocked, urlsScanned FROM ProtectionStatistics");
  if (!statement.Step().HasRow()) return {};
  const auto column = [&](int index) {
    return static_cast<std::uint32_t>(statement.GetInt64(index));
  };
  return {column(0), column(1), column(2), column(3)};
}

std::uint32_t ParamResolver::CountVulnerabilities() const {
  return CountVulnerablePrograms() + CountVulnerableSettings();
}

// While the scan runs, its counters know more than its profile.
std::uint32_t ParamResolver::CountVulnerablePrograms() const {
  tessel::cProfileBase scan;
  Environment().GetTM().GetProfileInfo(tessel::profile::kVulnerabilityScan, scan);
  product::IThreatsInfoProvider::TaskStatistics counters{};
  const auto threats = qon::TryGetInterface<product::IThreatsInfoProvider>(GetServiceLocator());
  if (threats && threats->GetTaskThreatStatistics(scan.m_nRuntimeId, 0, counters) == qon::sOk) {
    return counters[0];
  }
  const auto* statistics = scan.m_statistics.As<tessel::cScanStatistics>();
  return statistics ? statistics->counters[1] : 0;
}

std::uint32_t ParamResolver::CountVulnerableSettings() const {
  tessel::cSystemCheckStatistics check;
  if (!qon::QON_SUCCEEDED(
          Environment().GetTM().GetProfileInfo(tessel::profile::kSystemCheck, check))) {
    return 0;
  }
  return std::count_if(check.items.begin(), check.items.end(),
                       [](const auto& item) { return item && item->back() != 0; });
}

}  // namespace bl
