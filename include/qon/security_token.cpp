#include "qon/security_token.h"

#include "platform/windows/last_error.h"

namespace qon {
namespace {

result_t Take(std::optional<windows::Token> opened, windows::Token& token) {
  if (!opened) return Win32ErrorToResult(windows::GetLastError());
  token = *std::move(opened);
  return sOk;
}

}  // namespace

result_t OpenCurrentThreadToken(windows::Token& token) {
  auto opened = windows::OpenThreadToken();
  if (!opened && windows::GetLastError() == windows::ERROR_NO_TOKEN) return eNotFound;
  return Take(std::move(opened), token);
}

result_t OpenProcessTokenById(std::uint32_t processId, windows::Token& token) {
  return Take(windows::OpenProcessToken(processId), token);
}

result_t LookupAccountNames(const windows::Sid& sid, std::u16string& account,
                            std::u16string& domain) {
  if (!windows::IsValidSid(sid)) return eInvalidArgument;
  return windows::LookupAccountSid(sid, account, domain) ? sOk : eCancelled;
}

}  // namespace qon
