#include "error_reporting_for_caller.h"

#include "qon/security_token.h"

namespace bl {

// Who the user is, is asked now: later the process may have ended, and another have its number.
result_t ErrorReportingForCaller::SetReportsFileName(const std::u16string& name) {
  if (name.empty()) return Choose({.file = ErrorReportingLogic::ReportsFile()});
  windows::Token user;
  const result_t result = qon::OpenProcessTokenById(m_processId, user);
  return qon::QON_SUCCEEDED(result) ? Choose({.file = {{name, user}}}) : result;
}

}  // namespace bl
