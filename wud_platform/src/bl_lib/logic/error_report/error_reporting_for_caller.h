// Error reporting as a user interface gets it: what its user chooses is for the reports that he
// sends, and files and folders that he names are touched with his rights.
#pragma once

#include "error_reporting_logic.h"

namespace bl {

// Passes calls on to the one ErrorReportingLogic, adding the token of its caller where the outcome
// depends on the user. Calls that go without the token, such as StopSending, the second flag,
// MarkReportFilesShown and the subscription, are not kept apart by user.
class ErrorReportingForCaller final
    : public qon::Object<IErrorReporting, IErrorReportingEventsSubscription> {
 public:
  ErrorReportingForCaller(ErrorReportingLogic& reporting, windows::Token caller)
      : m_reporting(&reporting), m_caller(std::move(caller)) {}

  result_t ScheduleNewDumpsCheck() override { return m_reporting->ScheduleNewDumpsCheck(); }
  result_t CollectReportFiles(std::uint32_t mode) override {
    return m_reporting->CollectReportFilesFor(m_caller, mode);
  }
  result_t SendReports(std::uint32_t sendType, const std::string& tracesUrl) override {
    return m_reporting->SendReportsFor(m_caller, sendType, tracesUrl);
  }
  result_t StopSending() override { return m_reporting->StopSending(); }
  bool IsSendingIdle() override { return m_reporting->IsSendingIdle(); }
  result_t GetReportFiles(std::vector<ReportFileRecord>& files) override {
    return m_reporting->ShowReportFilesTo(m_caller, files);
  }
  result_t SetSendSystemInfo(bool on) override { return Choose(&Choices::sendsSystemInfo, on); }
  // The interface asks whether it is off and the logic whether it is on, hence the negation.
  bool IsSystemInfoOff() override { return !m_reporting->SendsSystemInfo(m_caller); }
  result_t SetSecondFlag(bool on) override { return m_reporting->SetSecondFlag(on); }
  bool IsSecondFlagOff() override { return m_reporting->IsSecondFlagOff(); }
  // The index counts in the files that GetReportFiles shows to this same caller.
  result_t SetReportFileSkipped(std::uint32_t index, bool skip) override {
    return m_reporting->SkipReportFileFor(m_caller, index, skip);
  }
  result_t SetReportsFileName(const std::u16string& name) override {
    return Choose(&Choices::reportsFileName, name);
  }
  result_t SetSrfNumber(const std::u16string& number) override {
    return Choose(&Choices::srfNumber, number);
  }
  result_t MarkReportFilesShown() override { return m_reporting->MarkReportFilesShown(); }
  result_t HasReportFiles() override { return m_reporting->HasReportFilesFor(m_caller); }
  result_t RemoveAllReportFiles() override {
    return m_reporting->RemoveAllReportFilesFor(m_caller);
  }
  result_t SetReportFolders(const ReportFolders& folders) override {
    return Choose(&Choices::folders, folders);
  }

  result_t Subscribe(IErrorReportingEvents* sink) override { return m_reporting->Subscribe(sink); }
  result_t Unsubscribe(IErrorReportingEvents* sink) override {
    return m_reporting->Unsubscribe(sink);
  }

 private:
  using Choices = ErrorReportingLogic::Choices;
  // The member pointer names the choice. Value is deduced from it and from the argument, so both
  // must have exactly the same type.
  template <class Value>
  result_t Choose(std::optional<Value> Choices::*choice, const Value& value) {
    return m_reporting->Choose(m_caller, choice, value);
  }

  // A counted reference, so the logic lives at least as long as this object.
  const qon::objptr_t<ErrorReportingLogic> m_reporting;
  // Made from a token, so it is not the empty caller that stands for the service in
  // ErrorReportingLogic.
  const ErrorReportingLogic::Caller m_caller;
};

}  // namespace bl
