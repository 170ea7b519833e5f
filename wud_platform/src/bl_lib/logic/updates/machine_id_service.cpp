#include "machine_id_service.h"

#include <stdexcept>

#include "platform/qon/system_info.h"
#include "qon/number_text.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr char kSource[] = "logic\\machine_id_service";

std::array<std::uint8_t, 16> ParseId(const std::u16string& text) {
  const auto id = qon::ParseGuid(text);
  if (!id) throw std::runtime_error("Invalid GUID.");
  return *id;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<MachineIdService, IPersistentStorage, IThreadPool>(0x3C73E443);

MachineIdService::MachineIdService(LogicEnvironment& environment,
                                   const qon::objptr_t<IPersistentStorage>& storage,
                                   qon::objptr_t<IThreadPool> threadPool)
    : Logic(environment, "MachineIdService"),
      m_machineId(storage, "", "MachineId"),
      m_threadPool(std::move(threadPool)) {
  Connect(Signals().OnEulaAccepted, &MachineIdService::OnEulaAccepted);
}

result_t MachineIdService::GetMachineId(std::u16string& id, bool synchronous) {
  std::array<std::uint8_t, 16> unused;
  const result_t result = synchronous ? CheckMachineId(/*forced=*/false) : GetMachineGuid(unused);
  id = m_machineId.Get();
  return result;
}

result_t MachineIdService::GetMachineGuid(std::array<std::uint8_t, 16>& id) {
  return Guard([&] {
    const std::u16string stored = m_machineId.Get();
    const bool isFinished = IsCheckFinished();
    id = ParseId(stored);
    return isFinished ? qon::sOk : qon::sFalse;
  });
}

bool MachineIdService::IsCheckFinished() {
  auto state = CheckState::kNotStarted;
  if (!m_checkState.compare_exchange_strong(state, CheckState::kRunning)) {
    return state == CheckState::kFinished;
  }
  if (!qon::QON_SUCCEEDED(StartMachineIdCheckAsync())) m_checkState = CheckState::kNotStarted;
  return false;
}

result_t MachineIdService::StartMachineIdCheckAsync() {
  const result_t result =
      RunAsync(m_threadPool.Get(), MakeTrackedHandler(&MachineIdService::CheckInBackground));
  if (qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 700) << "Started asynchronous machine id check";
  } else {
    QON_TRACE(Tracer(), 300) << "Failed to start async task, res = " << qon::Hex(result);
  }
  return result;
}

result_t MachineIdService::CheckMachineId(bool forced) {
  if (!forced && m_checkState == CheckState::kFinished) return qon::sOk;
  QON_TRACE(Tracer(), 700) << "Starting machine id check";
  const result_t result = Guard([&] { UpdateMachineId(forced); });
  // After a failure the next reader starts the check again.
  m_checkState = qon::QON_SUCCEEDED(result) ? CheckState::kFinished : CheckState::kNotStarted;
  return result;
}

void MachineIdService::UpdateMachineId(bool forced) {
  qon::objptr_t<qon::ISystemInfo> system;
  qon::CheckResult(GetServiceLocator()->GetService(qon::ISystemInfo::iid, 0, system.RefVoid()),
                   kSource, 179);
  const std::u16string stored = m_machineId.Get();
  const std::u16string drive = ExpandEnvironmentString(u"%SystemDrive%");
  qon::Check(!drive.empty(), kSource, 186);

  std::u16string id;
  bool hardwareReplaces = false, storedIsReplaced = false;
  qon::CheckResult(system->ComputeMachineId(drive, id, hardwareReplaces), kSource, 190);
  qon::CheckResult(system->CheckStoredMachineId(stored, storedIsReplaced), kSource, 193);

  const bool mustChange = forced || hardwareReplaces || storedIsReplaced || stored.empty();
  if (id == stored || !mustChange) {
    QON_TRACE(Tracer(), 700) << "Machine id check finished, value remained the same";
    return;
  }
  m_machineId.Set(id);
  QON_TRACE(Tracer(), 600) << "Machine id check finished, value updated";
}

}  // namespace bl
