#include "legacy_ask_action_services.h"

#include "common/product_version_info.h"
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

constexpr struct {
  std::u16string_view name;
  windows::RootKey key;
} kRootKeys[] = {
    {u"HKLM", windows::HKEY_LOCAL_MACHINE}, {u"HKEY_LOCAL_MACHINE", windows::HKEY_LOCAL_MACHINE},
    {u"HKCU", windows::HKEY_CURRENT_USER},  {u"HKEY_CURRENT_USER", windows::HKEY_CURRENT_USER},
    {u"HKCR", windows::HKEY_CLASSES_ROOT},  {u"HKEY_CLASSES_ROOT", windows::HKEY_CLASSES_ROOT},
    {u"HKU", windows::HKEY_USERS},          {u"HKEY_USERS", windows::HKEY_USERS},
};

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

// False for a path that begins with no root key.
bool SplitKey(std::u16string_view path, windows::RootKey& root, std::u16string_view& subKey) {
  const std::size_t end = std::min(path.find(u'\\'), path.size());
  subKey = path.substr(std::min(end + 1, path.size()));
  for (const auto& known : kRootKeys) {
    if (!windows::EqualNoCase(known.name, path.substr(0, end))) continue;
    root = known.key;
    return true;
  }
  return false;
}

// Whoever can put a question to the service may ask for this, and the service may write anywhere.
bool IsProductKey(windows::RootKey root, std::u16string_view subKey) {
  const std::u16string own = LoadProductVersionInfo().GetRegistryRoot();
  return root == windows::HKEY_LOCAL_MACHINE &&
         windows::EqualNoCase(subKey.substr(0, own.size()), own) &&
         (subKey.size() == own.size() || subKey[own.size()] == u'\\');
}

result_t WriteValue(windows::RootKey root, std::u16string_view subKey,
                    const cRegistryValueRequest& request) {
  if (!IsProductKey(root, subKey)) return qon::eAccessDenied;
  RegistryKey key;
  std::uint32_t error = key.Create(root, subKey, windows::KEY_WRITE);
  if (error == 0) {
    error = key.SetValue(request.valueName, windows::RegistryValue::Text(request.value));
  }
  return error == 0 ? kServed : ToAnswer(qon::Win32ErrorToResult(error));
}

// The request keeps its value when there is none to read.
void ReadValue(windows::RootKey root, std::u16string_view subKey, cRegistryValueRequest& request) {
  RegistryKey key;
  windows::RegistryValue value;
  if (key.Open(root, subKey, windows::KEY_READ) != 0 ||
      key.GetValue(request.valueName, value) != 0) {
    return;
  }
  const bool isText = value.type == windows::REG_SZ || value.type == windows::REG_EXPAND_SZ;
  if (isText) request.value = value.AsText();
}

result_t UseRegistry(cRegistryValueRequest& request) {
  windows::RootKey root{};
  std::u16string_view subKey;
  const bool isKnown = SplitKey(request.key, root, subKey);
  if (request.write) {
    return isKnown ? WriteValue(root, subKey, request) : qon::eInvalidArgument;
  }
  if (isKnown) ReadValue(root, subKey, request);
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
