/*
 * Answers six interfaces through which the module controls its host, with one object that writes
 * each call and its arguments to the host's call log. A test therefore checks what the module
 * asked for, not an effect. Export alone can fail, because it really writes a file.
 */
#include "platform/qon/host_control.h"
#include "platform/qon/win32_result.h"
#include "platform/testing/host_service.h"
#include "platform/windows/native_file.h"

namespace fake {
namespace {

// What the module can make the host do. It happens nowhere but in the log; only the file of
// exported settings is there afterwards.
class HostCommands final : public qon::Object<qon::IProductRestartControl, qon::ISettingsTransfer,
                                              qon::INyqNotification, qon::IRemoteCallsControl,
                                              qon::IDiagnosticsControl, qon::IBsodAssertConfig> {
 public:
  // HostService sees that this constructor takes a log and passes the host's own, so the entries
  // turn up in host.calls.
  explicit HostCommands(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}

  qon::result_t RestartProduct() override { return Log("RestartProduct"); }
  qon::result_t RebootComputer() override { return Log("RebootComputer"); }
  qon::result_t PrepareRestart(bool on) override { return Log("PrepareRestart", on); }

  qon::result_t Export(const std::u16string& path, const std::string&) override {
    // Logged before the file is written, so a failed export stands in the log too.
    Log("ExportSettings", path);
    // The last error is read right after the failed save, as a later call could change it.
    return windows::SaveFile(path, "settings") ? qon::sOk : Win32Result(windows::GetLastError());
  }
  qon::result_t Import(const std::u16string& path) override { return Log("ImportSettings", path); }

  qon::result_t Notify() override { return Log("NotifyNyq"); }

  qon::result_t SetState(bool on) override { return Log("SetRemoteCalls", on); }

  qon::result_t SetPageHeapMode(std::uint32_t until, std::uint32_t probability) override {
    return Log("SetPageHeapMode", until, probability);
  }
  qon::result_t SetFlag(std::uint32_t value) override { return Log("SetDiagnosticsFlag", value); }
  qon::result_t EnableAsserts() override { return Log("EnableBsodAsserts"); }

 private:
  template <class... Arguments>
  qon::result_t Log(const char* call, const Arguments&... arguments) {
    // SetPageHeapMode(60, 5) arrives here as its name followed by 60 and 5.
    m_calls->Add(call, arguments...);
    return qon::sOk;
  }

  const std::shared_ptr<CallLog> m_calls;
};

const HostService<HostCommands, qon::IProductRestartControl, qon::ISettingsTransfer,
                  qon::INyqNotification, qon::IRemoteCallsControl, qon::IDiagnosticsControl,
                  qon::IBsodAssertConfig>
    kService;

}  // namespace
}  // namespace fake
