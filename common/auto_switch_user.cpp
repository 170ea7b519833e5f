#include "common/auto_switch_user.h"

#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/security_token.h"

namespace bl {
namespace {

constexpr const char* kSource = "include/wud_platform/common/auto_switch_user";

void Require(bool isDone) {
  qon::CheckResult(isDone ? qon::sOk : qon::Win32ErrorToResult(windows::GetLastError()), kSource,
                   0);
}

void ActFor(const windows::Token& user) {
  Require(windows::RevertToSelf());
  Require(windows::ImpersonateLoggedOnUser(user));
}

}  // namespace

AutoSwitchUser::AutoSwitchUser(std::uint32_t processId) {
  if (processId == kNobody) return;
  windows::Token user;
  qon::CheckResult(qon::OpenProcessTokenById(processId, user), kSource, 0);
  ActFor(user);
}

AutoSwitchUser::AutoSwitchUser(const windows::Token& user) { ActFor(user); }

AutoSwitchUser::~AutoSwitchUser() { windows::RevertToSelf(); }

}  // namespace bl
