#include "self_protected_processes.h"

#include <algorithm>

#include "common/product_version_info.h"
#include "platform/qon/storage.h"
#include "platform/tessel/messages.h"
#include "platform/windows/machine.h"
#include "qon/system.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\self_protected_processes";

namespace event {
struct Enable {};
struct Disable {};
struct Pause {};
struct Resume {};
struct Switched {};  // perhaps by a later try
}  // namespace event

void TraceListed(std::uint32_t processId, const char* change) {
  QON_TRACE(ModuleTracer(), 700) << "bl\tProcess " << static_cast<std::int32_t>(processId) << " "
                                 << change << " protection list";
}

bool IsEnabledIn(qon::RecordRef settings) {
  const auto* product = settings.As<tessel::cBLBaseSettings>();
  qon::Check(product != nullptr, kSource, 0);
  return product->EnableSelfProtection != 0;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<SelfProtectedProcesses, IProductStates>(0xFAED4DDE);

void ProtectedProcessList::Add(std::uint32_t processId) {
  qon::Check(processId != 0, kSource, 0);
  {
    std::scoped_lock lock(m_lock);
    m_processIds.insert(processId);
  }
  TraceListed(processId, "added to");
}

void ProtectedProcessList::Remove(std::uint32_t processId) {
  qon::Check(processId != 0, kSource, 0);
  {
    std::scoped_lock lock(m_lock);
    const auto connection = m_processIds.find(processId);
    if (connection != m_processIds.end()) m_processIds.erase(connection);
  }
  TraceListed(processId, "removed from");
}

bool ProtectedProcessList::Contains(std::uint32_t processId) const {
  std::scoped_lock lock(m_lock);
  return m_processIds.contains(processId);
}

std::vector<std::uint32_t> ProtectedProcessList::GetAll() const {
  std::scoped_lock lock(m_lock);
  std::vector<std::uint32_t> processIds;
  std::unique_copy(m_processIds.begin(), m_processIds.end(), std::back_inserter(processIds));
  return processIds;
}

SelfProtectedProcesses::SelfProtectedProcesses(LogicEnvironment& environment,
                                               qon::objptr_t<IProductStates> productStates)
    : Logic(environment, "SelfProtectedProcesses"), m_productStates(std::move(productStates)) {
  const result_t found = qon::GetInterface(GetServiceLocator(), m_selfDefence);
  if (!qon::QON_SUCCEEDED(found)) {
    QON_TRACE(Tracer(), 300) << "Can't get interface ISelfDefenceControl, err = "
                             << qon::Hex(found);
    return;
  }
  if (!IsVarnAvailable()) {
    QON_TRACE(Tracer(), 600) << "Varn is not available";
    return;
  }
  DescribeTransitions();
  m_processes.Add(windows::GetCurrentProcessId());
  ConnectEvents();
}

void SelfProtectedProcesses::DescribeTransitions() {
  using enum SelfProtectionState;
  const auto remember = [this](bool isWanted) { return [=, this] { m_isWanted = isWanted; }; };
  const auto protect = [this] { SetProtection(true); };
  const auto unprotect = [this] { SetProtection(false); };
  const auto showWhetherProtected = [this] { UpdateNotProtectedState(!m_isRefused); };
  m_machine.AddTransitions({
      {{NotInitialized}, On<event::Enable>(), remember(true), {Enabled}},
      {{NotInitialized}, On<event::Disable>(), remember(false), {Disabled}},
      {{Enabled}, On<event::Disable>(), unprotect, {Disabled}},
      {{Enabled}, On<event::Pause>(), unprotect, {EnabledPaused}},
      {{Disabled}, On<event::Enable>(), protect, {Enabled}},
      {{Disabled}, On<event::Pause>(), {}, {DisabledPaused}},
      {{EnabledPaused}, On<event::Resume>(), protect, {Enabled}},
      {{EnabledPaused}, On<event::Disable>(), {}, {DisabledPaused}},
      {{DisabledPaused}, On<event::Enable>(), {}, {EnabledPaused}},
      {{DisabledPaused}, On<event::Resume>(), {}, {Disabled}},
      {{Enabled}, On<event::Switched>(), showWhetherProtected, {}},
  });
  for (const SelfProtectionState off : {Disabled, DisabledPaused}) {
    m_machine.SetEnterHook(off, [this] { UpdateNotProtectedState(false); });
  }
  m_machine.SetEnterHook(Enabled, showWhetherProtected);
  // A pause is short, and nothing that the user could do anything about.
  m_machine.SetEnterHook(EnabledPaused, [this] { UpdateNotProtectedState(true); });
  m_machine.OnTransition = [this](SelfProtectionState from, SelfProtectionState to) {
    QON_TRACE(Tracer(), 700) << "Transition " << qon::NameOf(from) << " -> " << qon::NameOf(to);
  };
}

void SelfProtectedProcesses::ConnectEvents() {
  using Self = SelfProtectedProcesses;
  AddConnection(Signals().OnPostInstall.Connect(
      GetTrackingPtr(), [this](PostInstallReason) { FlushEnableSelfProtection(); }));
  AddConnection(
      Signals().OnStartup.Connect(GetTrackingPtr(), [this](bool) { OnStartupNotification(); }));
  Connect(Signals().OnSettingsApplied, &Self::OnSettingsApplied);
  Connect(Signals().OnSettingsChanged, &Self::OnSettingsChanged);
  const auto subscribe = [this](std::uint32_t id, void (Self::*handler)(const tessel::Message&)) {
    SubscribeMessage(tessel::kLifeCycleClass, id, handler);
  };
  subscribe(tessel::kUserInterfaceConnected, &Self::OnUserInterfaceConnected);
  subscribe(tessel::kUserInterfaceDisconnected, &Self::OnUserInterfaceDisconnected);
  subscribe(tessel::kHostProcessConnected, &Self::OnHostConnected);
  subscribe(tessel::kHostProcessDisconnected, &Self::OnHostDisconnected);
}

result_t SelfProtectedProcesses::Pause() {
  return Guard([this] { m_machine.Post(event::Pause{}); });
}
result_t SelfProtectedProcesses::Resume() {
  return Guard([this] { m_machine.Post(event::Resume{}); });
}

// The self-defence reads it from there before the product runs.
void SelfProtectedProcesses::FlushEnableSelfProtection() {
  const result_t result = Guard([this] {
    const auto storages = qon::TryGetInterface<qon::IRegistryStorageFactory>(GetServiceLocator());
    if (!storages) return qon::eInvalidArgument;
    const std::string root = qon::ToUtf8(LoadProductVersionInfo().GetRegistryRoot());
    qon::objptr_t<qon::IStorage> settings;
    const result_t opened =
        storages->OpenStorage("hklm\\" + root + "\\settings", settings.Ref(), /*create=*/true);
    if (!qon::QON_SUCCEEDED(opened)) return opened;
    return settings->SetValue("EnableSelfProtection", std::uint32_t{IsEnabledInSettings()});
  });
  if (qon::QON_SUCCEEDED(result)) return;
  QON_TRACE(Tracer(), 300) << "Can't flush EnableSelfProtection field, err =" << qon::Hex(result);
}

void SelfProtectedProcesses::OnStartupNotification() {
  UpdateNotProtectedState(IsEnabledInSettings());
}

void SelfProtectedProcesses::OnSettingsApplied(qon::RecordRef settings) {
  SetEnabled(IsEnabledIn(settings));
}

void SelfProtectedProcesses::OnSettingsChanged(qon::RecordRef old, qon::RecordRef now) {
  if (IsEnabledIn(old) != IsEnabledIn(now)) SetEnabled(IsEnabledIn(now));
}

void SelfProtectedProcesses::OnUserInterfaceConnected(const tessel::Message& message) {
  const std::uint32_t processId = m_userInterfaces.OnConnected(message, Tracer());
  if (!processId) return;
  m_processes.Add(processId);
  ProtectProcess(processId, /*invisible=*/false);
}

void SelfProtectedProcesses::OnUserInterfaceDisconnected(const tessel::Message& message) {
  const std::uint32_t processId = m_userInterfaces.OnDisconnected(message, Tracer());
  if (!processId) return;
  m_processes.Remove(processId);
  const result_t result = m_selfDefence->NotifyUiDisconnected(0);
  if (qon::QON_SUCCEEDED(result)) return;
  QON_TRACE(Tracer(), 300) << "Self defence error: " << qon::Hex(result);
}

void SelfProtectedProcesses::OnHostConnected(const tessel::Message& message) {
  const auto* processId = std::get_if<std::uint32_t*>(&message.buffer);
  if (!processId || !*processId) return;
  m_processes.Add(**processId);
  QON_TRACE(Tracer(), 700) << "Host (" << ProcessText{**processId} << ") connected";
  ProtectProcess(**processId, /*invisible=*/true);
}

void SelfProtectedProcesses::OnHostDisconnected(const tessel::Message& message) {
  const auto* processId = std::get_if<std::uint32_t*>(&message.buffer);
  if (!processId || !*processId) return;
  m_processes.Remove(**processId);
  QON_TRACE(Tracer(), 700) << "Host (" << ProcessText{**processId} << ") disconnected";
}

bool SelfProtectedProcesses::IsEnabledInSettings() const {
  return ReadProductSetting(Environment().Core(),
                            &tessel::cProductSettings::EnableSelfProtection) != 0;
}

void SelfProtectedProcesses::SetEnabled(bool enabled) {
  enabled ? m_machine.Post(event::Enable{}) : m_machine.Post(event::Disable{});
}

void SelfProtectedProcesses::SetProtection(bool enable) {
  m_isWanted = enable;
  m_switch.Take();
}

// A later try switches to what is wanted by then.
result_t SelfProtectedProcesses::Switch() {
  const result_t result = TellDriver();
  if (qon::QON_SUCCEEDED(result)) m_machine.Post(event::Switched{});
  return result;
}

// One at a time, so that the last wish stands.
result_t SelfProtectedProcesses::TellDriver() {
  std::scoped_lock switching(m_switchLock);
  const bool enable = m_isWanted;
  const auto call = [](auto action) { return qon::Guard(nullptr, action); };
  const result_t switched = call([&] { return m_selfDefence->SetSelfDefenceEnabled(enable); });
  const result_t applied =
      call([&] { return m_selfDefence->SetProcessesProtection(m_processes.GetAll(), enable); });
  const bool succeeded = qon::QON_SUCCEEDED(switched) && qon::QON_SUCCEEDED(applied);
  m_isRefused = enable && !succeeded;
  if (succeeded) return qon::sOk;
  QON_TRACE(Tracer(), 300) << "Can't switch self defence " << (enable ? "on" : "off")
                           << ", err = " << qon::Hex(switched) << ", " << qon::Hex(applied);
  return qon::QON_SUCCEEDED(switched) ? applied : switched;
}

void SelfProtectedProcesses::ProtectProcess(std::uint32_t processId, bool invisible) {
  const bool enabled = IsEnabledInSettings();
  QON_TRACE(Tracer(), 600) << "Process protection for pid " << ProcessText{processId}
                           << " is set to state '" << (enabled ? "enabled" : "disabled")
                           << "' (invisible=" << invisible << ")";
  const auto protect = [this, processId](bool isWanted) {
    return m_selfDefence->SetProcessesProtection({processId}, isWanted);
  };
  if (!qon::QON_SUCCEEDED(Guard([&] { return protect(enabled); }))) {
    RetryLater(processId, [this, processId, protect] {
      std::scoped_lock switching(m_switchLock);
      return m_processes.Contains(processId) ? protect(m_isWanted) : qon::sOk;
    });
  }
  if (!invisible) return;
  RetryUntilDone(processId, [this, processId] {
    return m_processes.Contains(processId) ? m_selfDefence->RegisterInvisibleProcess(processId)
                                           : qon::sOk;
  });
}

void SelfProtectedProcesses::UpdateNotProtectedState(bool isProtected) {
  ProductStateWriterGuard writer(m_productStates.Get());
  isProtected ? writer->RemoveItem(state_item::kProductNotProtected)
              : writer->AddItem(state_item::kProductNotProtected, NotifyIfNew);
}

}  // namespace bl
