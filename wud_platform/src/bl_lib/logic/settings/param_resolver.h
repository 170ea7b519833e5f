// Knows the facts about the product that templates of texts and addresses name: its type, version
// and language, the operating system, what it has found so far. Names ignore case; each value is
// worked out anew whenever somebody asks for it.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "platform/product/service_id.h"
#include "platform/windows/text_case.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/bl/interfaces/param_resolver.h"
#include "wud_platform/bl/interfaces/product_environment.h"
#include "wud_platform/bl/interfaces/product_hotfix.h"
#include "wud_platform/bl/interfaces/reports_writer.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ParamResolver final : public Logic<IParamResolver, IParamValueProvider,
                                         EventsSubscriptionImpl<IParamResolverEventsSubscription>> {
 public:
  // Without a provider of the service id there is no such parameter.
  ParamResolver(LogicEnvironment& environment, qon::objptr_t<INyqParticipation> nyq,
                qon::objptr_t<reporting::IReportsWriter> reports,
                qon::objptr_t<product::IServiceIdProvider> serviceId,
                qon::objptr_t<IProductHotfix> hotfix);

  result_t Resolve(const std::u16string& name, std::u16string& value) override;
  result_t GetValue(const std::u16string& name, std::u16string& value) override;

 private:
  using GetText = std::function<result_t(std::u16string&)>;
  using GetNumber = std::function<result_t(std::uint32_t&)>;
  struct ProtectionStatistics;

  void RegisterText(const char16_t* name, GetText getText);
  void RegisterNumber(const char16_t* name, GetNumber getNumber);
  void RegisterVariable(const char16_t* name, const char16_t* variable);
  void RegisterLocale(const char16_t* name, std::string ipm::ContentLocale::*text);
  void RegisterCounter(const char16_t* name, std::uint32_t ProtectionStatistics::*counter);
  void RegisterParameters();

  result_t GetApplicationId(std::uint32_t& id) const;
  result_t GetHotfix(std::u16string& hotfix) const;
  ProtectionStatistics ReadProtectionStatistics() const;
  std::uint32_t CountVulnerabilities() const;
  std::uint32_t CountVulnerablePrograms() const;
  std::uint32_t CountVulnerableSettings() const;

  const qon::objptr_t<INyqParticipation> m_nyq;
  const qon::objptr_t<reporting::IReportsWriter> m_reports;
  const qon::objptr_t<product::IServiceIdProvider> m_serviceId;
  const qon::objptr_t<IProductHotfix> m_hotfix;
  const qon::objptr_t<IProductEnvironment> m_environment;
  std::map<std::u16string, GetText, windows::LessNoCase> m_parameters;
};

}  // namespace bl
