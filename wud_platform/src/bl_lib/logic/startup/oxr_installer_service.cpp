#include "oxr_installer_service.h"

#include "common/task_manager_service.h"
#include "platform/tessel/task_names.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/product_update.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\oxr_installer_service";

class SelfProtectionPause {
 public:
  explicit SelfProtectionPause(ISelfProtectedProcesses& processes) : m_processes(processes) {
    m_processes.Pause();
  }
  ~SelfProtectionPause() { m_processes.Resume(); }
  SelfProtectionPause(const SelfProtectionPause&) = delete;

 private:
  ISelfProtectedProcesses& m_processes;
};

struct CloseSession {
  void operator()(tessel::IProductService* session) const {
    const std::unique_ptr<tessel::IProductService> owner(session);
    qon::Guard(ModuleTracer().Get(), [&] { session->Close(); });
  }
};

class ProductService final : public qon::Object<IProductService> {
 public:
  ProductService(std::unique_ptr<tessel::IProductService> session,
                 qon::objptr_t<ISelfProtectedProcesses> selfProtection,
                 qon::objptr_t<qon::ITracer> tracer)
      : m_session(session.release(), CloseSession()),
        m_selfProtection(std::move(selfProtection)),
        m_tracer(std::move(tracer)) {}

  result_t Run() override {
    return qon::Guard(m_tracer.Get(), [this] {
      const auto session = qon::CopyUnder(m_lock, m_session);
      if (!session) return qon::eInvalidState;
      if (!CanStartMigration()) return qon::eProhibited;
      const SelfProtectionPause pause(*m_selfProtection);
      return ts_qon::TesselErrorToQonResult(session->SetInitMode());
    });
  }

  result_t GetItems(std::uint32_t kind, std::vector<std::u16string>& items) override {
    return qon::Guard(m_tracer.Get(), [&] {
      const auto session = qon::CopyUnder(m_lock, m_session);
      if (!session) return qon::eInvalidState;
      if (kind > 1) return qon::eInvalidArgument;
      tessel::cTextList list;
      const result_t result = session->GetTextList(kind, &list);
      if (!qon::QON_SUCCEEDED(result)) return ts_qon::TesselErrorToQonResult(result);
      if (kind == 0) AppendFurtherItems(*session, list.texts);
      items = std::move(list.texts);
      return qon::sOk;
    });
  }

  result_t Close() override {
    qon::TakeUnder(m_lock, m_session);
    return qon::sOk;
  }

 private:
  bool CanStartMigration() const {
    qon::objptr_t<IProductUpdate> productUpdate;
    qon::RequireResult(m_tracer.Get(), kSource, 51,
                       "qon::GetInterface(ts_qon::GetSL(), productUpdate.Ref())",
                       qon::GetInterface(ts_qon::GetSL(), productUpdate));
    bool canStart = true;
    qon::RequireResult(m_tracer.Get(), kSource, 54,
                       "productUpdate->CanStartMigration(canStartMigration)",
                       productUpdate->CanStartMigration(canStart));
    return canStart;
  }

  static void AppendFurtherItems(tessel::IProductService& session,
                                 std::vector<std::u16string>& items) {
    tessel::cTextList further;
    if (!qon::QON_SUCCEEDED(session.GetTextList(2, &further))) return;
    items.insert(items.end(), further.texts.begin(), further.texts.end());
  }

  std::mutex m_lock;  // guards the next
  // Empty once it is closed. The installer's library stays until the last call is done with it.
  std::shared_ptr<tessel::IProductService> m_session;
  const qon::objptr_t<ISelfProtectedProcesses> m_selfProtection;
  const qon::objptr_t<qon::ITracer> m_tracer;
};

}  // namespace

const LogicConstructor kConstructor =
    Constructs<OxrInstallerService, ISelfProtectedProcesses>(0x73E0F64C);

OxrInstallerService::OxrInstallerService(LogicEnvironment& environment,
                                         qon::objptr_t<ISelfProtectedProcesses> selfProtection)
    : Logic(environment, "OxrInstallerService"), m_selfProtection(std::move(selfProtection)) {
  Connect(Signals().OnObjectInitDone, &OxrInstallerService::OnObjectInitDone);
  Connect(Signals().OnStop, &OxrInstallerService::ReleaseProductServices);
}

// They end with the product, while installers may still hold this service.
void OxrInstallerService::ReleaseProductServices() {
  m_isInitDone = false;
  qon::TakeUnder(Lock(), m_productServices);
}

result_t OxrInstallerService::OnObjectInitDone() {
  m_isInitDone = true;
  return qon::sOk;
}

// Asked for when somebody needs them: the product starts without them, too.
std::shared_ptr<tessel::IProductServices> OxrInstallerService::GetProductServices() {
  std::scoped_lock lock(Lock());
  if (m_productServices || !m_isInitDone) return m_productServices;
  TaskManagerService service;
  qon::CheckResult(
      GetTaskManagerService(Environment(), tessel::task_service::kProductServices, service),
      kSource, 144);
  return m_productServices = std::static_pointer_cast<tessel::IProductServices>(service);
}

result_t OxrInstallerService::GetProductService(const std::u16string& name,
                                                IProductService** service) {
  return Guard([&] {
    if (!service) return qon::eInvalidArgument;
    const auto services = GetProductServices();
    if (!services) return qon::eInvalidState;
    std::unique_ptr<tessel::IProductService> found;
    const result_t result = services->CreateSession(name.c_str(), &found);
    if (!qon::QON_SUCCEEDED(result)) return ts_qon::TesselErrorToQonResult(result);
    if (!found) return qon::eUnexpected;
    *service =
        qon::MakeObject<ProductService>(std::move(found), m_selfProtection, Tracer()).Detach();
    return qon::sOk;
  });
}

}  // namespace bl
