#include "bl_service_locator.h"

#include "qon/exception.h"
#include "qon/trace.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/gui_service.h"
#include "wud_platform/bl/logic_factory.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {
namespace {

constexpr qon::ClassId kGuiService = 0xD1048EDB;
constexpr const char* kTag = "bl\t[SrvLocator]\t";

}  // namespace

BlServiceLocator::BlServiceLocator(qon::IServiceLocator* root, BlCore* core)
    : m_root(root), m_tracer(qon::GetInterface<qon::ITracer>(root)), m_core(core) {
  const qon::result_t result = RegisterGuiService();
  if (qon::QON_SUCCEEDED(result)) return;
  QON_TRACE(m_tracer, 300) << kTag << "Can't get IGUIService, err = " << qon::Hex(result);
  throw qon::CheckResultFailedException("wud_platform\\src\\bl_lib\\bl_service_locator", 30,
                                        result);
}

// The host may have refused it after it took the service.
BlServiceLocator::~BlServiceLocator() { Stop(); }

qon::result_t BlServiceLocator::RegisterGuiService() {
  if (!m_core) return qon::eInvalidArgument;
  const auto registry = qon::TryGetInterface<qon::IServiceRegistry>(m_root.Get());
  if (!registry) return qon::eUnspecified;
  const auto service = CreateGuiService(m_core->TaskManager());
  return registry->Register(kGuiService, {IGUIService::iid}, service.Get());
}

qon::result_t BlServiceLocator::GetService(qon::InterfaceId id, qon::ClassId clsid, void** out) {
  *out = nullptr;
  const qon::result_t result = FindService(id, clsid, out);
  TraceOutcome(id, clsid, result);
  return result;
}

qon::result_t BlServiceLocator::FindService(qon::InterfaceId id, qon::ClassId clsid, void** out) {
  std::shared_ptr<LogicFactory> factory;
  {
    std::scoped_lock lock(m_lock);
    if (!m_core) return qon::eInvalidState;
    factory = m_core->GetLogicFactory();
  }
  if (!factory) return qon::eInvalidState;
  try {
    const auto found = factory->GetLocatorInterface(id, clsid);
    return found ? found->QueryInterface(id, out) : qon::eNoInterface;
  } catch (...) {
    qon::ManageException(m_tracer.Get(), kTag);
    return qon::eNoInterface;
  }
}

void BlServiceLocator::TraceOutcome(qon::InterfaceId id, qon::ClassId clsid, qon::result_t result) {
  const bool succeeded = qon::QON_SUCCEEDED(result);
  const bool absent = result == qon::eNoInterface;
  qon::TraceRecord record(m_tracer, succeeded || absent ? 700 : 500);
  if (!record) return;
  qon::TraceStream trace(record);
  trace << kTag << "GetInterface "
        << (succeeded ? "succeeded"
            : absent  ? "no interface"
                      : "failed")
        << " for iid: " << qon::Hex(id) << ", clsid: " << qon::Hex(clsid);
  if (!succeeded && !absent) trace << ", err = " << qon::Hex(result);
}

qon::result_t BlServiceLocator::Stop() {
  {
    std::scoped_lock lock(m_lock);
    if (!std::exchange(m_core, nullptr)) return qon::sOk;
  }
  TryThreeTimes([this] {
    const auto registry = qon::TryGetInterface<qon::IServiceRegistry>(m_root.Get());
    return registry ? registry->Withdraw(kGuiService) : qon::eNotReady;
  });
  return qon::sOk;
}

}  // namespace bl
