// Which agreements of a new version the user has not accepted yet, and when he is asked: before the
// installation, after it, or not at all.
#pragma once

#include <string>
#include <vector>

#include "platform/qon/tracer.h"
#include "wud_platform/bl/interfaces/agreements.h"
#include "wud_platform/src/product_update/setup_process_wrapper.h"
#include "wud_platform/src/product_update/update_record.h"

namespace bl::product_update {

class NewAgreements {
 public:
  NewAgreements(qon::IServiceLocator* locator, qon::objptr_t<qon::ITracer> tracer,
                UpdateRecord& record, qon::objptr_t<IAgreementFiles> installed)
      : m_locator(locator),
        m_tracer(std::move(tracer)),
        m_record(record),
        m_installed(std::move(installed)) {}

  // Keeps those of a downloaded version that are new. Throws when agreements cannot be read.
  void Read(const SetupInfo& setup) const;

  bool ShowBefore() const;
  bool ShowAfter() const;
  // Whether the installed version takes part in the cloud network from the beginning.
  bool ShouldJoinNyq() const;
  bool IsNyqMember() const;

  // What the installed version shows after an upgrade, in the user's language if possible. Several
  // licence agreements are shown one by one.
  void GetOnSuccess(const std::string& locale, std::vector<AgreementInfo>& eula, AgreementInfo& nyq,
                    bool& showSeparately) const;

 private:
  enum class Moment { kNever = 0, kBefore = 1, kAfter = 2 };

  Moment Decide() const;
  using GetFiles = qon::result_t (IAgreementFiles::*)(std::vector<AgreementInfo>&);
  std::vector<AgreementInfo> GetInstalled(GetFiles getFiles, std::uint32_t line) const;
  std::vector<AgreementInfo> FindNew(const std::vector<AgreementInfo>& offered,
                                     const std::vector<AgreementInfo>& installed) const;

  qon::IServiceLocator* const m_locator;
  const qon::objptr_t<qon::ITracer> m_tracer;
  UpdateRecord& m_record;
  const qon::objptr_t<IAgreementFiles> m_installed;
};

}  // namespace bl::product_update
