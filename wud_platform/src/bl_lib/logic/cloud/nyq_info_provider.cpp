#include "nyq_info_provider.h"

#include "common/service_manager.h"
#include "platform/product/nyq_client.h"
#include "qon/sync.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {
constexpr const char* kSource = "logic\\nyq_info_provider";
constexpr std::uint32_t kParticipationEvent = 0x40021234;
constexpr const char16_t* kPermissions = u"NyqPermissionSettings";
}  // namespace

const LogicConstructor kConstructor =
    Constructs<NyqInfoProvider, IPersistentStorage, IEula, IProductHotfix>(
        0xDC8B875A, Inside<INyqBackgroundActivityControl>());

NyqInfoProvider::NyqInfoProvider(LogicEnvironment& environment,
                                 const qon::objptr_t<IPersistentStorage>& storage,
                                 qon::objptr_t<IEula> eula,
                                 qon::objptr_t<IProductHotfix> productHotfix)
    : Logic(environment, "NyqInfoProvider"),
      m_useNyq(storage, "", "UseNYQ", true),
      m_isParticipant(m_useNyq.Get()),
      m_eula(std::move(eula)),
      m_productHotfix(std::move(productHotfix)) {
  const auto turnOnIfAccepted = [this](auto...) { TurnOnIfEulaAccepted(); };
  Connect(Signals().OnStartup, &NyqInfoProvider::OnStartup);
  AddConnection(Signals().OnPostInstall.Connect(GetTrackingPtr(), turnOnIfAccepted));
  AddConnection(Signals().OnPostMigrate.Connect(GetTrackingPtr(), turnOnIfAccepted));
  AddConnection(Signals().OnPostOsUpgrade.Connect(GetTrackingPtr(), turnOnIfAccepted));
  Connect(Signals().OnEulaAccepted, &NyqInfoProvider::TurnOn);
  Connect(Signals().OnStop, &NyqInfoProvider::ReleaseEula);
  Connect(Signals().OnConfigureService, &NyqInfoProvider::FillClientSettings);
}

void NyqInfoProvider::OnStartup(bool) {
  if (HearRefusal()) NotifySinks(&INyqParticipationEvents::OnParticipationChanged, false);
  m_eventLog.Open(GetServiceLocator(), Tracer(), kSource, 85);
  LogParticipation(u"Current NYQ agreement acceptance parameter: ");
  // The service may have ended before the host took the permissions.
  if (IsEulaAccepted()) RetryUntilDone(&NyqInfoProvider::StoreMissingPermissions);
}

// Callers may hold locks of their own.
result_t NyqInfoProvider::CheckMembership() {
  if (!m_isChoiceKnown && HearRefusal()) {
    FireAsync([this] { NotifySinks(&INyqParticipationEvents::OnParticipationChanged, false); });
  }
  return m_isParticipant ? qon::sOk : qon::sFalse;
}

// The registry may have refused to answer so far. Once it tells that the agreement is accepted, it
// tells of this, too.
bool NyqInfoProvider::HearRefusal() {
  const bool isChoiceKnown = IsEulaAccepted();
  PersistentLockGuard lock(m_useNyq);
  const bool hasRefused = !m_useNyq.Get() && m_isParticipant.exchange(false);
  m_isChoiceKnown = isChoiceKnown;
  return hasRefused;
}

void NyqInfoProvider::LogParticipation(const std::u16string& prefix) {
  m_eventLog.Write(kParticipationEvent, prefix + (m_isParticipant ? u"TRUE" : u"FALSE"));
}

// Who refuses is heard at once, even if it cannot be stored. Who is told that he could not join has
// not joined.
result_t NyqInfoProvider::StoreParticipation(bool isParticipant) {
  PersistentLockGuard lock(m_useNyq);
  if (!isParticipant) m_isParticipant = false;
  const result_t result = isParticipant ? m_useNyq.SetNowOrNever(true) : m_useNyq.Set(false);
  if (qon::QON_SUCCEEDED(result)) m_isParticipant = isParticipant;
  return result;
}

// Unless the user has changed his mind.
result_t NyqInfoProvider::StoreRefusal() {
  PersistentLockGuard lock(m_useNyq);
  return m_isParticipant ? qon::sOk : m_useNyq.Set(false);
}

result_t NyqInfoProvider::SetParticipant(bool isParticipant) {
  return Guard([&]() -> result_t {
    const result_t result = qon::TraceFailedResult(
        Tracer(), kSource, 127, "m_useNyq.Set(isParticipant)", StoreParticipation(isParticipant));
    if (!qon::QON_SUCCEEDED(result)) {
      // A refusal holds all the same. It is stored later also where nobody could read what is
      // stored, over which the storage writes nothing late.
      if (!isParticipant) {
        m_refusal.TakeLater();
        NotifySinks(&INyqParticipationEvents::OnParticipationChanged, false);
      }
      return result;
    }
    LogParticipation(u"Change of NYQ agreement acceptance parameter in product: ");
    QON_TRACE(Tracer(), 600) << "NYQ participant is " << (isParticipant ? "enabled" : "disabled")
                             << " by settings";
    NotifySinks(&INyqParticipationEvents::OnParticipationChanged, isParticipant);
    return qon::sOk;
  });
}

bool NyqInfoProvider::IsEulaAccepted() {
  return IsAgreementAccepted(qon::CopyUnder(Lock(), m_eula));
}

void NyqInfoProvider::TurnOnIfEulaAccepted() {
  if (IsEulaAccepted()) TurnOn();
}

// Whether the user takes part is another matter: the client asks for that itself.
result_t NyqInfoProvider::StorePermissions() {
  try {
    const ServiceManager manager(qon::GetInterface<qon::ISettingsManager>(GetServiceLocator()));
    manager.SetServiceSettings(kPermissions,
                               product::NyqPermissionSettings{.permissions = {1, 2, 3}});
    QON_TRACE(Tracer(), 700) << "NYQ is turned on";
    return qon::sOk;
  } catch (...) {
    return qon::ManageException(Tracer(), 300, "Failed to turn on NYQ");
  }
}

result_t NyqInfoProvider::StoreMissingPermissions() {
  qon::anyptr_t stored;
  const result_t result = qon::GetInterface<qon::ISettingsManager>(GetServiceLocator())
                              ->GetServiceSettings(kPermissions, stored);
  const bool isMissing =
      qon::QON_SUCCEEDED(result) ? !stored : result == qon::ISettingsManager::eSettingsNotFound;
  return isMissing ? StorePermissions() : result;
}

void NyqInfoProvider::ReleaseEula() { qon::TakeUnder(Lock(), m_eula); }

void NyqInfoProvider::SuspendBackgroundActivity() {
  const std::int32_t count = ++m_suspendCount;
  QON_TRACE(Tracer(), 700) << "Requested to suspend NYQ background activity (" << count
                           << " suspend requests total)";
}

void NyqInfoProvider::ResumeBackgroundActivity() {
  const std::int32_t count = --m_suspendCount;
  QON_TRACE(Tracer(), 700) << "Requested to resume NYQ background activity (" << count
                           << " suspend requests total); NYQ background activity is currently "
                           << (count > 0 ? "suspended" : "resumed");
}

void NyqInfoProvider::FillClientSettings(const std::string& service, qon::anyptr_t& settings) {
  if (service != "NYQ-client") return;
  auto* client = settings.As<product::NyqClientSettings>();
  if (client) client->productHotfix = m_productHotfix->GetProductHotfix();
}

}  // namespace bl
