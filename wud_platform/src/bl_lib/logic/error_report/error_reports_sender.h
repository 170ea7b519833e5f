// Sends one selection of report files: packs them and uploads them one archive after the other, to
// the maker or to the support. What has arrived is deleted here.
#pragma once

#include <atomic>

#include "common/async_http_request.h"
#include "dump_server_config.h"
#include "qon/sync.h"
#include "qon/trace.h"
#include "report_packer.h"
#include "wud_platform/bl/events_subscription.h"

namespace bl {

struct IErrorReportsSenderEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0xED2E9D04;
  virtual qon::result_t OnStage(std::uint32_t stage) { return qon::eNotImplemented; }
  virtual qon::result_t OnProgress(std::uint32_t percent) { return qon::eNotImplemented; }
  // A SendingEnd, or the result code of what has failed.
  virtual qon::result_t OnFinished(std::uint32_t code) { return qon::eNotImplemented; }
};

class ErrorReportsSender : private qon::TracedComponentBase {
 public:
  // Whoever hears the events is told as long as he is there.
  ErrorReportsSender(qon::IServiceLocator* locator, IErrorReportsSenderEvents& events,
                     SendSettings settings);

  // Returns when everything is sent or something has failed; the end is told, not answered. Once.
  void Run();
  // Returns when Run has ended, or at once from within one of the events.
  void Stop();
  // Whether this thread is within an event: the sender cannot be waited for.
  static bool IsCalling();

 private:
  template <class Argument>
  void Tell(qon::result_t (IErrorReportsSenderEvents::*event)(Argument), Argument argument);
  void Progress(SendingStage stage, std::uint64_t percent);

  std::uint32_t Send();
  void UploadAll(const ReportArchives& archives);
  void UploadAndDelete(const std::u16string& archive, ReportFileKind kind);
  void SaveForUser(const std::u16string& archive) const;
  void Upload(const std::u16string& archive, ReportFileKind kind);
  std::optional<std::u16string> ChooseServer(ReportFileKind kind);
  void UploadTo(const std::u16string& url, const std::u16string& archive);
  void DeleteFiles(ReportFileKind kind) const;
  void RequireNotStopped() const;

  IErrorReportsSenderEvents& m_events;
  const SinkHold m_hold;
  SendSettings m_settings;
  std::atomic<bool> m_isRunning{false};
  std::atomic<bool> m_isStopped{false};
  std::atomic<SendingStage> m_stage{SendingStage::kNone};
  std::atomic<std::uint32_t> m_percent{0xFFFFFFFF};
  ReportPacker m_packer;
  bool m_describesMachine = false;  // which takes half of the time
  qon::Event m_stopEvent;           // set when the run has ended
  DumpServerConfigDownload m_config;
  AsyncHttpRequestHolder m_http;
};

}  // namespace bl
