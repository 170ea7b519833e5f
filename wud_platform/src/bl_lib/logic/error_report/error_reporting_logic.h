// Looks after what crashes of the product and of Windows leave behind: tells of new dumps, collects
// what the user may send, sends it, and removes what is older than a week.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "error_reports_sender.h"
#include "report_files.h"
#include "wud_platform/bl/console_question.h"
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
    return CollectReportFilesFor({}, mode);
  }
  result_t SendReports(std::uint32_t sendType, const std::string& tracesUrl) override {
    return SendReportsFor({}, sendType, tracesUrl);
  }
  result_t StopSending() override;
  bool IsSendingIdle() override;
  result_t GetReportFiles(std::vector<ReportFileRecord>& files) override {
    return ShowReportFilesTo({}, files);
  }
  result_t SetSendSystemInfo(bool on) override { return Choose({}, &Choices::sendsSystemInfo, on); }
  bool IsSystemInfoOff() override { return !SendsSystemInfo({}); }
  result_t SetSecondFlag(bool on) override;
  bool IsSecondFlagOff() override { return !m_secondFlag; }
  result_t SetReportFileSkipped(std::uint32_t index, bool skip) override {
    return SkipReportFileFor({}, index, skip);
  }
  result_t SetReportsFileName(const std::u16string& name) override {
    return Choose({}, &Choices::reportsFileName, name);
  }
  result_t SetSrfNumber(const std::u16string& number) override {
    return Choose({}, &Choices::srfNumber, number);
  }
  result_t MarkReportFilesShown() override;
  result_t HasReportFiles() override { return HasReportFilesFor({}); }
  result_t RemoveAllReportFiles() override { return RemoveAllReportFilesFor({}); }
  result_t SetReportFolders(const ReportFolders& folders) override {
    return Choose({}, &Choices::folders, folders);
  }

  result_t GetForCaller(std::uint32_t processId, qon::InterfaceId id, void** out) override;

  // For programs outside of the host, as several users may be busy with their reports. Whichever
  // program of his he uses, a user finds what he has chosen.
  using Caller = std::optional<windows::Token>;  // nothing for the host
  struct Choices {
    std::optional<std::u16string> reportsFileName;
    std::optional<bool> sendsSystemInfo;
    std::optional<std::u16string> srfNumber;
    std::optional<ReportFolders> folders;
  };
  template <class Value>
  result_t Choose(const Caller& caller, std::optional<Value> Choices::*choice, const Value& value) {
    return Guard([&] {
      std::scoped_lock lock(Lock());
      UserOf(caller).choices.*choice = value;
    });
  }
  bool SendsSystemInfo(const Caller& caller);
  // He sends what he has had collected last, whatever others do meanwhile.
  result_t CollectReportFilesFor(const Caller& caller, std::uint32_t mode);
  result_t ShowReportFilesTo(const Caller& caller, ReportFiles& files);
  result_t SkipReportFileFor(const Caller& caller, std::uint32_t index, bool skip);
  result_t SendReportsFor(const Caller& caller, std::uint32_t sendType,
                          const std::string& tracesUrl);
  result_t HasReportFilesFor(const Caller& caller);
  result_t RemoveAllReportFilesFor(const Caller& caller);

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

  struct Collected {
    ReportFiles files;  // known to the user by their places
    ReportPlaces folders;
    qon::FileTime time = 0;  // 0 while there was no collection
  };
  struct User {
    Caller caller;
    Choices choices;
    std::map<std::u16string, bool> skipped;  // files that he has left out, or taken in again
    Collected collected;
  };

  // In the component's lock. What a user has not chosen or collected is the host's.
  User& UserOf(const Caller& caller);
  template <class Value>
  Value GetChoice(const Caller& caller, std::optional<Value> Choices::*choice) {
    const std::optional<Value>& own = UserOf(caller).choices.*choice;
    return own ? *own : (UserOf({}).choices.*choice).value_or(Value());
  }
  const Collected& GetCollected(const Caller& caller);
  ReportFiles GetMarkedFiles(const Caller& caller);
  bool IsSkipped(const Caller& caller, const std::u16string& path);

  bool HaveSeveralCollected();

  void OnStartupDelayed();
  void OnScheduledEvent(std::uint32_t id);
  bool AnswerQuestion(std::uint32_t action, qon::RecordRef info);

  void CheckNewDumps();
  void SetLastShownTime(qon::FileTime time);
  void TellOfDump(const ReportPlaces& folders, const ReportFileRecord& dump);
  void AskUserInterface();

  ReportPlaces GetFolders(const Caller& caller);
  std::vector<ReportPlaces> GetAllFolders();
  ReportFolders FindFolders() const;
  void RemoveOldFiles();
  std::u16string ReadCrashControl(std::u16string_view name) const;
  std::vector<std::u16string> ListAllReportFiles(const ReportPlaces& folders);

  result_t RefuseSending() const;
  SendSettings PrepareSending(const Caller& caller, std::uint32_t sendType,
                              const std::string& tracesUrl);
  void StartSender(const SendSettings& settings);
  void EndSending();

  const qon::objptr_t<IBalloonSilentMode> m_silentMode;
  // Files that were written later are new.
  const StoredValue<std::uint64_t> m_lastShownTime;
  ReportFileScanner m_scanner;
  std::atomic<bool> m_secondFlag{true};
  ConsoleQuestion m_question;

  // Held while a sender starts, and while the one before it ends; the component's own lock may be
  // taken then.
  std::mutex m_startLock;
  std::thread m_thread;  // of the last sender

  // Guarded by the component's lock.
  std::map<windows::Sid, User> m_users;  // the host has no identifier
  qon::FileTime m_sentTime = 0;          // when the files were collected that are being sent
  std::shared_ptr<ErrorReportsSender> m_sender;  // null while nothing is being sent
};

}  // namespace bl
