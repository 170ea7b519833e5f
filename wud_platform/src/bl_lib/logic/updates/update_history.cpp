/*
 * Keeps one value that tells whether the databases were updated, and whether that was before the
 * latest installation. The constructor reads it from secure storage and then connects to the
 * signals of installation, migration and finished tasks. These all lead to ChangeValue, which
 * swaps the value in memory, stores it and tells the subscribers, in this order.
 */
#include "update_history.h"

#include "platform/tessel/records/profile.h"
#include "platform/tessel/task_names.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

// Reading and writing must use the same number, or the value is lost at the next start.
constexpr std::uint32_t kIsUpdatePerformedItem = 2;

}  // namespace

const LogicConstructor kConstructor = Constructs<UpdateHistory>(0xFD860723);

UpdateHistory::UpdateHistory(LogicEnvironment& environment)
    : Logic(environment, "UpdateHistory"),
      m_secureStorage(qon::TryGetInterface<qon::ISecureStorage>(GetServiceLocator())) {
  // The product must start without the storage, too; the history is just not known then.
  if (qon::TraceFailedCheck(Tracer(), "logic\\update_history", 26, "secure storage",
                            bool(m_secureStorage))) {
    // Read before the signals are connected, so that an old stored value can't overwrite a newer
    // one; this is also why the reading takes no lock.
    ReadStoredValue();
  }
  Connect(Signals().OnPostInstall, &UpdateHistory::OnPostInstall);
  Connect(Signals().OnPostMigrate, &UpdateHistory::OnNewVersion);
  Connect(Signals().OnTaskFinished, &UpdateHistory::OnTaskFinished);
}

void UpdateHistory::ReadStoredValue() {
  // Read into a local variable, so a failed read leaves m_value at kNever.
  UpdateHistoryValue stored{};
  const result_t result = TryThreeTimes([&] {
    return m_secureStorage->ReadItem(kIsUpdatePerformedItem,
                                     {reinterpret_cast<std::uint8_t*>(&stored), sizeof(stored)});
  });
  if (qon::QON_SUCCEEDED(result)) {
    m_value = stored;
  } else {
    QON_TRACE(Tracer(), 500)
        << "esiIsUpdatePerformed is unavailable (first run after install?), err = "
        << qon::ResultText{result};
  }
}

result_t UpdateHistory::GetUpdateHistoryValue(UpdateHistoryValue& value) {
  std::scoped_lock lock(Lock());
  value = m_value;
  return qon::sOk;
}

Connection UpdateHistory::SubscribeUpdateHistoryChanged(Changed handler) {
  return m_changed.Connect(std::move(handler));
}

result_t UpdateHistory::IsUpdatePerformed(bool& performed) {
  std::scoped_lock lock(Lock());
  performed = m_value == UpdateHistoryValue::kUpdated;
  return qon::sOk;
}

void UpdateHistory::OnNewVersion() {
  bool isUpdated = false;
  IsUpdatePerformed(isUpdated);
  // Only an update that has happened can become outdated. After a first installation the value
  // stays kNever, and a second one changes nothing.
  if (isUpdated) ChangeValue(UpdateHistoryValue::kBeforeInstallation);
}

void UpdateHistory::OnTaskFinished(const tessel::cProfileBase& task) {
  // A completed rollback is a task of another type and doesn't count as an update.
  if (task.type != tessel::task_type::kUpdater || task.state != tessel::kTaskCompleted) return;
  ChangeValue(UpdateHistoryValue::kUpdated);
}

void UpdateHistory::ChangeValue(UpdateHistoryValue now) {
  // Without the storage the change ends here, with the value untouched and nobody told.
  qon::Check(bool(m_secureStorage), "logic\\update_history", 60);
  UpdateHistoryValue old;
  {
    // The lock is released before storing and telling, because Store takes it itself and
    // subscribers may ask for the value.
    std::scoped_lock lock(Lock());
    old = std::exchange(m_value, now);
  }
  // An unchanged value is neither written nor announced.
  if (now == old) return;
  // Store takes the value from the member, so a late retry writes the newest one.
  RetryUntilDone(&UpdateHistory::Store);
  m_changed(old, now);
}

result_t UpdateHistory::Store() {
  std::scoped_lock lock(Lock());
  const result_t result = m_secureStorage->WriteItem(
      kIsUpdatePerformedItem, {reinterpret_cast<const std::uint8_t*>(&m_value), sizeof(m_value)});
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Can not save esiIsUpdatePerformed value "
                             << static_cast<std::int32_t>(m_value) << ", error "
                             << qon::ResultText{result};
  }
  return result;
}

}  // namespace bl
