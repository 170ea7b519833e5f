// Keeps the id by which the product knows this machine. Once stored, it outlives small changes of
// the hardware; the host says when it has to give way.
#pragma once

#include <atomic>

#include "wud_platform/bl/interfaces/machine_id.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl {

class MachineIdService final : public Logic<IMachineIdService, IMachineGuidProvider> {
 public:
  MachineIdService(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage,
                   qon::objptr_t<IThreadPool> threadPool);

  result_t GetMachineId(std::u16string& id, bool synchronous) override;
  result_t GetMachineGuid(std::array<std::uint8_t, 16>& id) override;

 private:
  enum class CheckState { kNotStarted, kRunning, kFinished };

  void OnEulaAccepted() { CheckMachineId(/*forced=*/true); }
  void CheckInBackground() { CheckMachineId(/*forced=*/false); }

  // True once the check has finished; starts it if nobody has.
  bool IsCheckFinished();
  result_t StartMachineIdCheckAsync();
  // The forced check takes over the id as it is now.
  result_t CheckMachineId(bool forced);
  void UpdateMachineId(bool forced);

  const StoredValue<std::u16string> m_machineId;
  const qon::objptr_t<IThreadPool> m_threadPool;
  std::atomic<CheckState> m_checkState{CheckState::kNotStarted};
};

}  // namespace bl
