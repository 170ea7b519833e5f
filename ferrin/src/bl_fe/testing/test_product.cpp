/*
 * Plays the host for the module. Load connects the module's factory and entry, creates and
 * initializes the core, and subscribes ProxyService to the proxy settings; Unload undoes this,
 * letting go of the core before the module. In between, the other methods pass on what the host
 * would tell the product, such as new databases or a finished update, and those that fire such
 * events return only after waiting for the tasks.
 */
#include "test_product.h"

#include "platform/qon/storage.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/testing/bases.h"
#include "platform/testing/settings.h"
#include "platform/testing/update_events.h"
#include "platform/windows/machine.h"
#include "platform/windows/process_end.h"
#include "qon/security_token.h"
#include "wud_platform/bl/interfaces/balloon_queue.h"
#include "wud_platform/bl/interfaces/proxy_provider.h"
#include "wud_platform/bl/interfaces/ui_sessions.h"

namespace bl {
namespace {

constexpr const char16_t* kProxySettings = u"bl.ProxySettingsProvider";
constexpr qon::ClassId kProxyProvider = 0xF54C7DA0;
// Once in a hundred years the product ends its process on purpose.
constexpr std::uint32_t kTestFault = 0x84A7B94A;

// The host's part in the settings of a service that the module provides: it keeps them, and hands
// them over when the service is made and whenever they change.
class ProxyService final : public qon::Object<qon::ISettingsEventsSink> {
 public:
  explicit ProxyService(fake::Host& host) : m_locator(host.Locator()) {
    const qon::anyptr_t stored = host.Get<fake::Settings>().Get(kProxySettings);
    const auto service = qon::TryGetInterface<IProxyInfoSetter>(m_locator);
    if (service) service->SetProxyInfo(stored.As<ProxySettings>());
  }
  qon::result_t OnSettingsChanged(const std::string&, const qon::anyptr_t& settings) override {
    const auto service = qon::TryGetInterface<IProxySettings>(m_locator);
    // A change that finds no service is answered with eNotReady, whereas the constructor passes
    // over a missing one in silence.
    return service ? service->SetProxySettings(settings.As<ProxySettings>()) : qon::eNotReady;
  }

 private:
  qon::IServiceLocator* const m_locator;
};

}  // namespace

TestProduct::TestProduct(const fake::DriveRoot* former)
    : ProductHost(former), m_userInterface(windows::GetCurrentProcessId()) {
  // Stands in for the real end of the process: kTestFault returns and the test goes on, while any
  // other code aborts at the place where it was raised.
  machine->Part<windows::ProcessEnd>().instead = [](std::uint32_t code) {
    if (code != kTestFault) std::abort();
  };
}

TestProduct::~TestProduct() { Unload(); }

qon::result_t TestProduct::Load() {
  SetModule(module.getObjectFactory);
  tessel.Attach(module.entry);
  m_core = tessel.Root().CreateObject(BlCore::kClassId);
  // The core gets its task manager, message source and product states before Init, which may
  // already need them.
  tessel::SetValue(*m_core, BlCore::kTaskManager, taskManager);
  tessel::SetValue(*m_core, BlCore::kMessageSource, &m_messageSource);
  tessel::SetValue(*m_core, BlCore::kProductStates, &m_messageSource);
  // A failed Init doesn't cut the loading short. Its result is returned after the remaining steps,
  // so Unload finds the same things to undo either way.
  const qon::result_t result = m_core->Init();
  tasks.SetCore(m_core.get());
  m_proxyService = qon::MakeObject<ProxyService>(*this);
  auto& settings = Get<fake::Settings>();
  settings.AddComponent(kProxyProvider, kProxySettings, qon::anyptr_t(ProxySettings()));
  settings.Subscribe(qon::ToUtf8(kProxySettings), m_proxyService.Get());
  return result;
}

qon::result_t TestProduct::SendStartup() {
  return tessel.Send(tessel::kLifeCycleClass, tessel::kStartUp);
}
qon::result_t TestProduct::SendPrepareToStop() { return tasks.PrepareToStop(); }

void TestProduct::Unload() {
  // Without a core there is nothing to undo, so the destructor may call this for a product that
  // was never loaded.
  if (!m_core) return;
  Get<fake::Settings>().Unsubscribe(m_proxyService.Get());
  m_proxyService = nullptr;
  // The tasks hold a plain pointer to the core and have to forget it before it is destroyed.
  tasks.SetCore(nullptr);
  tessel.Destroy(std::move(m_core));
  tessel.Detach(module.entry);
  SetModule(nullptr);
}

std::string TestProduct::UserSid() const {
  windows::Token token;
  // The process is the one that the constructor put into m_userInterface, the current one. If its
  // token can't be opened, the caller gets an exception and not an empty SID.
  if (qon::OpenProcessTokenById(m_userInterface.processId, token) != qon::sOk) {
    throw std::runtime_error("Nobody is at the console");
  }
  return qon::ToUtf8(windows::ConvertSidToStringSid(token.user));
}

void TestProduct::ConnectUserInterface() {
  tessel.Send(tessel::kLifeCycleClass, tessel::kUserInterfaceConnected, &m_userInterface);
}

enNotification TestProduct::PopBalloon() {
  std::vector<UiSessionInfo> sessions;
  GetService<IUiSessionsProvider>()->GetSessions(sessions);
  BalloonData balloon;
  // Only the first session is served; at(0) throws when there is none.
  GetService<IBalloonQueueClient>()->PopBalloon({.guiId = sessions.at(0).sessionId}, balloon);
  return balloon.notificationId;
}

void TestProduct::LoadBases(std::uint64_t time) {
  const product::BasesInfo info{.basesTime = time, .state = product::BasesInfo::kDateValid};
  // The new state is stored before the event is fired, so a listener that asks the host for it
  // during the event doesn't get the old one.
  Get<fake::Bases>().Set(info);
  Get<fake::BasesLoadEvents>().Fire(&product::IBasesLoadEvents::OnBasesLoaded, info, 0u);
  WaitForTasks();
}

void TestProduct::FinishUpdate(tessel::TaskState state) {
  // The task has its final state before the event tells of the end of the update.
  tasks.Finish("Updater", state);
  Get<fake::UpdateEvents>().Fire(&product::IUpdateProcessEvents::OnUpdateFinished, 1u);
  WaitForTasks();
}

void TestProduct::WriteMakersRules(const tessel::CHipsSettings& rules) {
  std::u16string bases;
  environment->Expand(u"%Bases%", bases);
  // The folder has to be there before the file is created in it.
  drives.MakeFolder(bases);
  qon::objptr_t<qon::IStorage> file;
  qon::GetInterface<qon::IXmlStorageFactory>(Locator())->CreateXmlStorageFromFile(
      bases + u"\\hipsdb5.xml", false, file.Ref());
  qon::GetInterface<qon::IStorageSerializer>(Locator())->Serialize(file.Get(), rules);
  qon::CheckResult(file->Flush(), "test_product", 0);
}

}  // namespace bl
