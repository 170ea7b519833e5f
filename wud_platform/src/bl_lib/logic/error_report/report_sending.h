// What is to be sent, how far it has come, and how it may end.
#pragma once

#include <stdexcept>

#include "report_files.h"

namespace bl {

inline constexpr std::uint32_t kSendCrashReports = 2;  // other kinds of sending differ in nothing

struct SendSettings {
  ReportFiles files;
  ReportPlaces folders;  // in which they were found
  std::uint32_t sendType = kSendCrashReports;
  std::u16string reportsFileName;      // if there is one, the files are packed there and stay here
  std::optional<windows::Token> user;  // who has them sent, unless it is the service
  std::u16string srfNumber;  // of the user's request to the support, who gets the files then
  std::string tracesUrl;     // where the support receives files
  bool shouldSendSystemInfo = false;
};

enum class SendingStage : std::uint32_t {
  kFinished = 0,
  kPreparing = 1,
  kSystemInformation = 2,
  kPacking = 3,
  kUploading = 4,
  kFailed = 5,
  kNone = 6,
};

// Other ends are the result codes of what has failed.
enum class SendingEnd : std::uint32_t {
  kCancelled = 1,
  kNoSystemInformation = 2,
  kNotPacked = 3,
  kNotUploaded = 4,
  kSent = 6,
};

class SendingReportException : public std::runtime_error {
 public:
  explicit SendingReportException(SendingEnd reason)
      : std::runtime_error("SendingReportException"), m_reason(reason) {}
  SendingEnd Reason() const { return m_reason; }

 private:
  SendingEnd m_reason;
};

}  // namespace bl
