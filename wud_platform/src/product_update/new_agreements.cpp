#include "wud_platform/src/product_update/new_agreements.h"

#include <algorithm>

#include "platform/windows/text_case.h"
#include "qon/exception.h"
#include "qon/trace.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/src/product_update/agreement_comparer.h"

namespace bl::product_update {
namespace {

constexpr const char* kSource = "product_update";

// Those for the locale; else those in its language, whatever the region; else all.
std::vector<AgreementInfo> SelectFor(const std::string& locale,
                                     const std::vector<AgreementInfo>& agreements) {
  const std::u16string exact = qon::FromUtf8(locale);
  const std::u16string language = exact.substr(0, exact.find(u'-'));
  std::vector<AgreementInfo> selected;
  const auto select = [&](const auto& fits) {
    if (!selected.empty()) return;
    std::copy_if(agreements.begin(), agreements.end(), std::back_inserter(selected),
                 [&](const AgreementInfo& a) { return fits(a.locale); });
  };
  select([&](const std::u16string& name) { return windows::EqualNoCase(name, exact); });
  select([&](const std::u16string& name) {
    return windows::EqualNoCase(name.substr(0, name.find(u'-')), language);
  });
  select([](const std::u16string&) { return true; });
  return selected;
}

}  // namespace

// A version without agreements is no failure.
std::vector<AgreementInfo> NewAgreements::GetInstalled(GetFiles getFiles,
                                                       std::uint32_t line) const {
  std::vector<AgreementInfo> agreements;
  const qon::result_t result = (m_installed.Get()->*getFiles)(agreements);
  if (result != qon::eNotFound) qon::CheckResult(result, kSource, line);
  return agreements;
}

std::vector<AgreementInfo> NewAgreements::FindNew(
    const std::vector<AgreementInfo>& offered, const std::vector<AgreementInfo>& installed) const {
  AgreementComparer comparer(m_tracer, m_installed->HasLicenceInformation() == qon::sOk);
  // One that is lost is no reason to stay with the old version: the user is asked once more.
  for (const AgreementInfo& known : installed) {
    qon::Guard(m_tracer.Get(), [&] { comparer.AddKnownAgreements({known}); });
  }
  return comparer.GetChangedAgreements(offered);
}

void NewAgreements::Read(const SetupInfo& setup) const {
  const auto eula =
      FindNew(setup.eulaAgreements, GetInstalled(&IAgreementFiles::GetAgreementFiles, 858));
  m_record.notAcceptedEula.Set(eula);
  if (eula.empty() && !IsNyqMember()) return;

  const auto nyq = GetInstalled(&IAgreementFiles::GetSecondAgreementFiles, 869);
  QON_TRACE(m_tracer, 700) << "Old nyq agr count: " << nyq.size();
  for (const AgreementInfo& agreement : nyq) {
    QON_TRACE(m_tracer, 700) << "Old nyq agr. Loc: " << agreement.locale
                             << ", path: " << agreement.path;
  }
  m_record.notAcceptedNyq.Set(FindNew(setup.nyqAgreements, nyq));
}

NewAgreements::Moment NewAgreements::Decide() const {
  const bool hasEula = !m_record.notAcceptedEula.Get().empty();
  const bool hasNyq = !m_record.notAcceptedNyq.Get().empty();
  Moment moment = Moment::kNever;
  if (hasEula || hasNyq) {
    moment = hasEula && !m_record.skipEulaAcceptance.Get() ? Moment::kBefore : Moment::kAfter;
  }
  QON_TRACE(m_tracer, 700) << "Show before: " << (moment == Moment::kBefore)
                           << ", show after: " << (moment == Moment::kAfter);
  return moment;
}

bool NewAgreements::ShowBefore() const { return Decide() == Moment::kBefore; }
bool NewAgreements::ShowAfter() const { return Decide() == Moment::kAfter; }

bool NewAgreements::ShouldJoinNyq() const {
  if (ShowAfter()) return false;
  return m_record.isNyqAccepted.Get() || (m_record.notAcceptedNyq.Get().empty() && IsNyqMember());
}

bool NewAgreements::IsNyqMember() const {
  qon::objptr_t<INyqMembershipCheck> membership;
  const qon::result_t found =
      m_locator->GetService(INyqMembershipCheck::iid, 0, membership.RefVoid());
  qon::TraceFailedResult(m_tracer.Get(), kSource, 900,
                         "qon::GetInterface(GetServiceLocator(), membership.Ref())", found);
  return qon::QON_SUCCEEDED(found) && membership->CheckMembership() == qon::sOk;
}

void NewAgreements::GetOnSuccess(const std::string& locale, std::vector<AgreementInfo>& eula,
                                 AgreementInfo& nyq, bool& showSeparately) const {
  const auto licences = GetInstalled(&IAgreementFiles::GetAgreementFiles, 960);
  const auto statements = GetInstalled(&IAgreementFiles::GetSecondAgreementFiles, 962);
  qon::Check(!statements.empty(), kSource, 963);
  eula = SelectFor(locale, licences);
  nyq = statements.front();
  showSeparately = eula.size() > 1;

  QON_TRACE(m_tracer, 700) << "On-success eula count: " << eula.size()
                           << ", show sep: " << showSeparately;
  for (const AgreementInfo& agreement : eula) {
    QON_TRACE(m_tracer, 700) << "Loc: " << agreement.locale << ", path: " << agreement.path;
  }
  QON_TRACE(m_tracer, 700) << "NYQ loc: " << nyq.locale << ", path: " << nyq.path;
}

}  // namespace bl::product_update
