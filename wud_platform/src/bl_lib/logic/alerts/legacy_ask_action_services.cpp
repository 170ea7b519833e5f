#include "legacy_ask_action_services.h"

#include <algorithm>

#include "common/product_version_info.h"
#include "common/split_list.h"
#include "platform/qon/accounts.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/records/alerts.h"
#include "platform/windows/registry.h"
#include "platform/windows/text_case.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

using tessel::cRegistryValueRequest;
using tessel::cUserAccountListRequest;
using tessel::cUserAccountLookupRequest;
using windows::RegistryKey;

constexpr result_t kServed = 1;
constexpr std::uint32_t kSidOfAccount = 1;

// Below the product's own key. By these values the service itself finds files that it moves,
// replaces and deletes, and knows what it has been told and done.
constexpr const char16_t* kClosedKeys[] = {u"\\data", u"\\environment", u"\\Installer",
                                           u"\\ProductUpdate", u"\\settings"};

result_t ToAnswer(result_t result) {
  return result == qon::sOk ? kServed : ts_qon::QonResultToTesselError(result);
}

result_t Serve(qon::IUserAccountInfo& accounts, cUserAccountLookupRequest& request) {
  std::u16string text;
  const result_t result = accounts.GetAccountText(request.account, kSidOfAccount, text);
  if (qon::QON_SUCCEEDED(result)) request.text = std::move(text);
  return result;
}

result_t Serve(qon::IUserAccountInfo& accounts, cUserAccountListRequest& request) {
  std::vector<std::u16string> names;
  const result_t result = accounts.GetAccounts(names);
  if (qon::QON_SUCCEEDED(result)) request.accounts = std::move(names);
  return result;
}

template <class Request>
result_t AskAccounts(qon::IServiceLocator* locator, qon::ITracer* tracer, Request& request) {
  qon::objptr_t<qon::IUserAccountInfo> accounts;
  const result_t found = qon::GetInterface(locator, accounts);
  if (qon::QON_SUCCEEDED(found)) return ToAnswer(Serve(*accounts, request));
  QON_TRACE(tracer, 300) << "Failed to query UserAccountInfo service";
  return ToAnswer(found);
}

// The path below the machine's root key; empty for another one. Windows takes several separators
// for one.
std::u16string GetPathInMachine(const std::u16string& key) {
  std::vector<std::u16string> names = SplitList(key, u'\\');
  const bool isMachine = !names.empty() && (windows::EqualNoCase(names[0], u"HKLM") ||
                                            windows::EqualNoCase(names[0], u"HKEY_LOCAL_MACHINE"));
  if (!isMachine) return {};
  names.erase(names.begin());
  return JoinList(names, std::u16string_view(u"\\"));
}

bool IsWithin(const std::u16string& path, const std::u16string& key) {
  return windows::EqualNoCase((path + u'\\').substr(0, key.size() + 1), key + u'\\');
}

result_t WriteValue(const std::u16string& path, const cRegistryValueRequest& request) {
  RegistryKey key;
  std::uint32_t error = key.Create(windows::HKEY_LOCAL_MACHINE, path, windows::KEY_WRITE);
  if (error == 0) {
    error = key.SetValue(request.valueName, windows::RegistryValue::Text(request.value));
  }
  return error == 0 ? kServed : ToAnswer(qon::Win32ErrorToResult(error));
}

// The request keeps its value when there is none to read.
void ReadValue(const std::u16string& path, cRegistryValueRequest& request) {
  RegistryKey key;
  windows::RegistryValue value;
  if (key.Open(windows::HKEY_LOCAL_MACHINE, path, windows::KEY_READ) != 0 ||
      key.GetValue(request.valueName, value) != 0) {
    return;
  }
  const bool isText = value.type == windows::REG_SZ || value.type == windows::REG_EXPAND_SZ;
  if (isText) request.value = value.AsText();
}

// Whoever can put a question to the service may ask for this, and the service may use any key. What
// may not be read counts as missing.
result_t UseRegistry(cRegistryValueRequest& request) {
  const std::u16string path = GetPathInMachine(request.key.c_str());  // where Windows ends it
  const std::u16string own = LoadProductVersionInfo().GetRegistryRoot();
  const bool isOwn = IsWithin(path, own);
  if (request.write) {
    const bool isClosed = std::ranges::any_of(
        kClosedKeys, [&](const char16_t* key) { return IsWithin(path, own + key); });
    return isOwn && !isClosed ? WriteValue(path, request) : qon::eAccessDenied;
  }
  if (isOwn) ReadValue(path, request);
  return kServed;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<LegacyAskActionServices>(0x8C641794);

LegacyAskActionServices::LegacyAskActionServices(LogicEnvironment& environment)
    : Logic(environment, "LegacyAskActionServices") {
  Connect(Signals().LegacyAskAction, &LegacyAskActionServices::AskAction);
}

result_t LegacyAskActionServices::AskAction(std::uint32_t actionId, qon::RecordRef request) {
  switch (actionId) {
    case cUserAccountLookupRequest::serid:
      if (auto* lookup = request.As<cUserAccountLookupRequest>()) {
        return AskAccounts(GetServiceLocator(), Tracer(), *lookup);
      }
      return qon::eInvalidArgument;
    case cUserAccountListRequest::serid:
      if (auto* list = request.As<cUserAccountListRequest>()) {
        list->accounts.clear();
        return AskAccounts(GetServiceLocator(), Tracer(), *list);
      }
      return qon::eInvalidArgument;
    case cRegistryValueRequest::serid:
      if (auto* value = request.As<cRegistryValueRequest>()) return UseRegistry(*value);
      return qon::eInvalidArgument;
    default:
      return tessel::kNotHandled;
  }
}

}  // namespace bl
