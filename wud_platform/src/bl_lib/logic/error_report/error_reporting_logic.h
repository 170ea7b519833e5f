// Looks after what crashes of the product and of Windows leave behind: tells of new dumps, collects
// what the user may send, sends it, and removes what is older than a week.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <thread>

#include "error_reports_sender.h"
#include "report_files.h"
#include "wud_platform/bl/interfaces/balloon_silent_mode.h"
#include "wud_platform/bl/interfaces/caller_service.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ErrorReportingLogic final
    : public Logic<IErrorReporting, EventsSubscriptionImpl<IErrorReportingEventsSubscription>,
                   IErrorReportsSenderEvents, ICallerService> {
 public:
  ErrorReportingLogic(LogicEnvironment& environment, qon::objptr_t<IBalloonSilentMode> silentMode,
                      const qon::objptr_t<IPersistentStorage>& storage);
  ~ErrorReportingLogic() override;

  result_t ScheduleNewDumpsCheck() override;
  result_t CollectReportFiles(std::uint32_t mode) override {
    return CollectReportFilesFor(kHost, mode);
  }
  result_t SendReports(std::uint32_t sendType, const std::string& tracesUrl) override;
  result_t StopSending() override;
  bool IsSendingIdle() override;
  result_t GetReportFiles(std::vector<ReportFileRecord>& files) override {
    return ShowReportFilesTo(kHost, files);
  }
  result_t SetSendSystemInfo(bool on) override;
  bool IsSystemInfoOff() override { return !m_sendsSystemInfo; }
  result_t SetSecondFlag(bool on) override;
  bool IsSecondFlagOff() override { return !m_secondFlag; }
  result_t SetReportFileSkipped(std::uint32_t index, bool skip) override;
  result_t SetReportsFileName(const std::u16string& name) override;
  result_t SetSrfNumber(const std::u16string& number) override;
  result_t MarkReportFilesShown() override;
  result_t HasReportFiles() override;
  result_t RemoveAllReportFiles() override;
  result_t SetReportFolders(const ReportFolders& folders) override;

  result_t GetForCaller(std::uint32_t processId, qon::InterfaceId id, void** out) override;

  static constexpr std::uint32_t kHost = 0;  // in place of the process of somebody outside
  struct ReportsFile {
    std::u16string name;
    std::optional<windows::Token> user;  // without one it is the service's
  };
  struct Choices {
    std::optional<ReportsFile> file;
    std::optional<bool> sendsSystemInfo;
    std::optional<std::u16string> srfNumber;
  };
  // For programs outside of the host, as several users may be busy with their reports. What one of
  // them has not chosen is as the host wants it.
  result_t Choose(std::uint32_t processId, const Choices& choices);
  bool SendsSystemInfo(std::uint32_t processId);
  // He sends what he has had collected or was shown last, whatever others do meanwhile.
  result_t CollectReportFilesFor(std::uint32_t processId, std::uint32_t mode);
  result_t ShowReportFilesTo(std::uint32_t processId, ReportFiles& files);
  // The place is that in the list which the program has been shown last.
  result_t SkipReportFileFor(std::uint32_t processId, std::uint32_t index, bool skip);
  result_t SendReportsFor(std::uint32_t processId, std::uint32_t sendType,
                          const std::string& tracesUrl);

  result_t OnStage(std::uint32_t stage) override;
  result_t OnProgress(std::uint32_t percent) override;
  result_t OnFinished(std::uint32_t code) override;

 private:
  // Nobody is waited for, as whoever hears of a sending may stop it or begin another.
  template <class... Parameters, class... Arguments>
  void TellAll(result_t (IErrorReportingEvents::*event)(Parameters...),
               const Arguments&... arguments) {
    TellAsync(GetListeners(), event, arguments...);
  }

  struct Shown {
    ReportFiles files;
    qon::FileTime collectionTime = 0;
  };

  Shown FindShown(std::uint32_t processId) const;  // in the component's lock
  bool IsShownToSeveral() {
    std::scoped_lock lock(Lock());
    return m_shown.size() > 1;
  }

  void OnStartupDelayed();
  void OnScheduledEvent(std::uint32_t id);
  bool AnswerQuestion(std::uint32_t action, qon::RecordRef info);

  void CheckNewDumps();
  qon::FileTime GetLastShownTime() const;
  void TellOfDump(const ReportFileRecord& dump);
  void AskUserInterface();

  ReportFolders GetFolders();
  ReportFolders FindFolders() const;
  void RemoveOldFiles();
  std::u16string ReadCrashControl(std::u16string_view name) const;
  std::vector<std::u16string> ListAllReportFiles();

  result_t RefuseSending() const;
  ReportsFile FindReportsFile(std::uint32_t processId);
  SendSettings PrepareSending(std::uint32_t processId, std::uint32_t sendType,
                              const std::string& tracesUrl);
  void StartSender(const SendSettings& settings);
  void EndSending();

  const qon::objptr_t<IBalloonSilentMode> m_silentMode;
  // Files that were written later are new.
  const qon::objptr_t<IPersistentValue> m_lastShownTime;
  ReportFileScanner m_scanner;
  std::atomic<bool> m_sendsSystemInfo{true};
  std::atomic<bool> m_secondFlag{true};
  OutsideCalls m_questions;  // the user may take his time

  // Held while a sender starts, and while the one before it ends; the component's own lock may be
  // taken then.
  std::mutex m_startLock;
  std::thread m_thread;  // of the last sender

  // Guarded by the component's lock.
  std::optional<ReportFolders> m_folders;       // once somebody needs them
  std::vector<ReportFileRecord> m_reportFiles;  // known to users by their places
  std::set<std::u16string> m_skippedFiles;     // whatever is collected, the user has left these out
  qon::FileTime m_collectionTime = 0;          // of these files; 0 while there was none
  std::map<std::uint32_t, Choices> m_choices;  // by process
  std::map<std::uint32_t, Shown> m_shown;      // the same
  SendSettings m_sendSettings;
  qon::FileTime m_sentTime = 0;                  // the same of those that are being sent
  std::shared_ptr<ErrorReportsSender> m_sender;  // null while nothing is being sent
};

}  // namespace bl
