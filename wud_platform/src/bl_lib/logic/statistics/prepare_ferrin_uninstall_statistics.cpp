/*
 * Keeps uninstall statistics packets ready in files beside each bank, before any uninstall begins.
 * Events about provider records and about participation lead to PrepareForConfiguration, directly
 * or through PrepareForAll, and it writes up to two kinds: .nyq for members of the network and
 * .pyl for banks with fraud prevention. RemoveNetworkPackets deletes the .nyq files again once
 * membership is denied. Saving and removing these share m_networkPacketsLock and check the
 * membership again while holding it.
 */
#include "prepare_ferrin_uninstall_statistics.h"

#include "common/serialize_to_string.h"
#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/system.h"
#include "qon/text.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\prepare_ferrin_uninstall_statistics";

std::u16string IdText(const product::ConfigurationInfo::Id& id) {
  return u'{' + qon::GuidToString(id) + u'}';
}

// The packets lie in the parent directory of the bank's path, not inside it. The suffix keeps the
// two kinds apart when their packet names are equal.
std::u16string PathBeside(const product::ConfigurationInfo& bank, const char* packetName,
                          const char16_t* suffix) {
  return qon::filesystem::Join(qon::filesystem::GetParentPath(bank.path),
                               qon::string_cast<std::u16string>(packetName) + suffix);
}

}  // namespace

// The interfaces are listed in the order in which the constructor takes them after the
// environment.
const LogicConstructor kConstructor =
    Constructs<PrepareFerrinUninstallStatistics, IMachineIdService, IEula, ICustomBuildInfo>(
        0x2A7AC0E6);

PrepareFerrinUninstallStatistics::PrepareFerrinUninstallStatistics(
    LogicEnvironment& environment, const qon::objptr_t<IMachineIdService>& machineIds,
    const qon::objptr_t<IEula>& eula, const qon::objptr_t<ICustomBuildInfo>& customBuild)
    : Logic(environment, "PrepareFerrinUninstallStatistics"),
      m_preparer(GetServiceLocator(), Tracer(), machineIds, eula, customBuild) {
  Connect(Signals().OnStartup, &PrepareFerrinUninstallStatistics::OnStartup);
  // A product without such a provider protects as well as any other.
  qon::TraceFailedResult(Tracer(), kSource, 0, "SubscribeEvents(providerRecordEvents)",
                         SubscribeEvents<product::IProviderRecordEventsSource>(this));
}

result_t PrepareFerrinUninstallStatistics::OnAllRecords() {
  // Enabled before PrepareForAll, because the preparation of each bank first asks the same
  // preparer whether it should run.
  m_preparer.SetEnabled(true);
  m_removal.Take();  // for banks that nobody knew before
  return Guard([this] { PrepareForAll(); });
}

result_t PrepareFerrinUninstallStatistics::OnRecordChanged(const Bank::Id& id, std::uint32_t,
                                                           const product::ProviderRecord& record) {
  // The result is dropped: whoever sends the event gets sOk even when no packet could be prepared.
  PrepareForConfiguration(id, record);
  return qon::sOk;
}

void PrepareFerrinUninstallStatistics::OnStartup(bool) {
  // Subscribed before the removal, so that a change of participation during it can still be
  // reported.
  SubscribeEvents<INyqParticipationEventsSubscription>(this);
  m_removal.Take();  // he may have left while the service was ending
}

result_t PrepareFerrinUninstallStatistics::OnParticipationChanged(bool isParticipant) {
  if (!isParticipant) return m_removal.Take();
  // Prepares both kinds anew, not just the network packets.
  return Guard([this] { PrepareForAll(); });
}

std::vector<product::ConfigurationInfo> PrepareFerrinUninstallStatistics::GetBanks() const {
  qon::objptr_t<product::IConfigurationInfoProvider> banks;
  // Failures are left to RequireResult; callers get a list and no code to test.
  qon::RequireResult(Tracer(), kSource, 0,
                     "qon::GetInterface(GetServiceLocator(), configurationInfoProvider.Ref())",
                     qon::GetInterface(GetServiceLocator(), banks));
  std::vector<Bank> infos;
  qon::RequireResult(Tracer(), kSource, 0, "configurationInfoProvider->GetInfoForAll(infoList)",
                     banks->GetInfoForAll(infos));
  return infos;
}

void PrepareFerrinUninstallStatistics::PrepareForAll() {
  const std::vector<Bank> infos = GetBanks();
  const auto records = qon::GetInterface<product::IProviderRecords>(GetServiceLocator());
  for (const Bank& bank : infos) {
    product::ProviderRecord record;
    result_t result = records->GetRecord(bank, record);
    if (!qon::QON_SUCCEEDED(result)) {
      QON_TRACE(Tracer(), 500) << "Failed to get provider record for id " << IdText(bank.id)
                               << ", code " << qon::Hex(result);
      // One bank without a record does not keep the others from getting their packets.
      continue;
    }
    result = PrepareForConfiguration(bank.id, record);
    if (!qon::QON_SUCCEEDED(result)) {
      QON_TRACE(Tracer(), 500) << "Failed to prepare statistics for id " << IdText(bank.id)
                               << ", code " << qon::Hex(result);
    }
  }
}

result_t PrepareFerrinUninstallStatistics::PrepareForConfiguration(
    const Bank::Id& id, const product::ProviderRecord& record) {
  // Counts as success, so PrepareForAll traces nothing for it.
  if (!m_preparer.ShouldPrepare()) return qon::sOk;
  return Guard([&]() -> result_t {
    // Looked up by id even though PrepareForAll has the bank at hand, because OnRecordChanged
    // brings nothing but the id.
    const auto banks = qon::GetInterface<product::IConfigurationInfoProvider>(GetServiceLocator());
    Bank bank;
    const result_t result =
        qon::TraceFailedResult(Tracer(), kSource, 0, "configurationInfoProvider->GetInfo(id, info)",
                               banks->GetInfo(id, bank));
    if (!qon::QON_SUCCEEDED(result)) return result;

    UninstallStatisticsPreparer::Subject subject{.localizationId = qon::ToUtf8(bank.localizationId),
                                                 .providerRecord = record};
    subject.bringAFriendId =
        ProductSyncDataAccessor(Environment().Core(), false).GetData().bringAFriendId;
    // Both a denied membership and a failed check skip the network packets. Fraud prevention below
    // does not depend on membership.
    if (CheckMembership() == qon::sOk) PrepareForNetwork(bank, subject);
    if (bank.hasFraudPrevention) PrepareFraudPrevention(bank, subject);
    return qon::sOk;
  });
}

void PrepareFerrinUninstallStatistics::PrepareForNetwork(
    const Bank& bank, const UninstallStatisticsPreparer::Subject& subject) const {
  NyqUninstallPacketGenerator generator(GetServiceLocator());
  m_preparer.PreparePackets(subject, generator, [&](const std::string& packet, const char* name) {
    // Membership may end while a packet is being generated. Asked under the lock, a late packet is
    // dropped if the removal has already run; if saving comes first, the removal waits and then
    // finds the file. The lock is taken for each packet, not for the whole generation.
    std::scoped_lock lock(m_networkPacketsLock);
    if (CheckMembership() != qon::sOk) return;
    SavePacket(PathBeside(bank, name, u".nyq"), packet, name);
  });
}

result_t PrepareFerrinUninstallStatistics::CheckMembership() const {
  const auto network = qon::TryGetInterface<INyqMembershipCheck>(GetServiceLocator());
  // Callers tell three outcomes apart: sOk allows saving, sFalse allows removal, and a failure,
  // such as eNotFound without the service, does neither.
  return network ? network->CheckMembership() : qon::eNotFound;
}

// Without banks there are no packets, and who takes part keeps his: nobody needs the banks then.
result_t PrepareFerrinUninstallStatistics::RemoveNetworkPackets() const {
  if (CheckMembership() != qon::sFalse ||
      !qon::TryGetInterface<product::IConfigurationInfoProvider>(GetServiceLocator())) {
    return qon::sOk;
  }
  // Fetched before the lock is taken, so that saving need not wait for the lookup.
  const std::vector<Bank> banks = GetBanks();
  std::scoped_lock lock(m_networkPacketsLock);
  // He may have joined again while the banks were fetched; without this second look his new
  // packets would be deleted.
  if (CheckMembership() != qon::sFalse) return qon::sOk;
  result_t result = qon::sOk;
  for (const Bank& bank : banks) {
    for (const char* name : UninstallStatisticsPreparer::kPacketNames) {
      const std::u16string path = PathBeside(bank, name, u".nyq");
      const result_t deleted = qon::filesystem::DeleteFile(path);
      // A file that was not there to begin with counts as gone. When the existence check itself
      // fails, the packet counts as still there.
      const bool isGone =
          qon::QON_SUCCEEDED(deleted) || qon::filesystem::CheckExists(path) == qon::sFalse;
      // The loop goes on after a failure, and a later success does not hide it: the last failure
      // is returned.
      if (!isGone) result = deleted;
    }
  }
  return result;
}

void PrepareFerrinUninstallStatistics::PrepareFraudPrevention(
    const Bank& bank, const UninstallStatisticsPreparer::Subject& subject) const {
  const auto service = qon::GetInterface<product::IPylConfigurationService>(GetServiceLocator());
  qon::objptr_t<product::IPylConfiguration> configuration;
  qon::CheckResult(service->GetConfiguration(bank, configuration.Ref()), kSource, 0);
  bool isUnwanted = false;
  qon::CheckResult(configuration->IsUnwanted(SerializeToJson(UninstallEvent()), isUnwanted),
                   kSource, 0);
  // Nothing is written then, and packets saved earlier stay where they are.
  if (isUnwanted) return;
  PylUninstallPacketGenerator generator(GetServiceLocator(), configuration);
  m_preparer.PreparePackets(subject, generator, [&](const std::string& packet, const char* name) {
    // Needs no lock, since RemoveNetworkPackets touches .nyq files only.
    SavePacket(PathBeside(bank, name, u".pyl"), packet, name);
  });
}

// The setup program finds the old packet or the whole new one: part of one would be sent as well. A
// packet that cannot be written keeps none of the others back.
void PrepareFerrinUninstallStatistics::SavePacket(const std::u16string& path,
                                                  const std::string& packet,
                                                  const char* name) const {
  if (!windows::WriteFileAtomically(path, packet)) {
    QON_TRACE(Tracer(), 300) << "Failed to open file " << path << ", error "
                             << qon::Hex(qon::Win32ErrorToResult(windows::GetLastError()));
    return;
  }
  QON_TRACE(Tracer(), 700) << "Uninstall statistics packet '" << name
                           << "' saved successfully to file " << path;
}

}  // namespace bl
