#include "net_detect_logic.h"

#include <openssl/crypto.h>

#include <cstring>

#include "common/address_credentials.h"
#include "platform/qon/accounts.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/tessel/task_manager.h"
#include "platform/windows/registry.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/interfaces/proxy_provider.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr result_t kAnswered = 1;
constexpr result_t kNotAsked = 0;

// A password that is wiped when nobody needs it any more.
struct ClearPassword {
  ~ClearPassword() { OPENSSL_cleanse(text.data(), 2 * text.size()); }
  std::u16string text;
};

}  // namespace

const LogicConstructor kConstructor = Constructs<NetDetectLogic, IHostFileController>(0xB6FDD023);

NetDetectLogic::NetDetectLogic(LogicEnvironment& environment,
                               qon::objptr_t<IHostFileController> hostFileController)
    : Logic(environment, "NetDetectLogic"), m_hostFileController(std::move(hostFileController)) {
  SubscribeMessages(
      tessel::kNetDetectClass, MessageTarget::kRoot,
      [this](const tessel::Message& message) { return OnMessage(message); },
      tessel::ReceiverKind::kDecider);
}

result_t NetDetectLogic::OnMessage(const tessel::Message& message) {
  switch (message.messageId) {
    case tessel::kNetDetectPingFlag:
      return OnPingFlagRequest(message.buffer);
    case tessel::kNetDetectProxyAddress:
      if (auto* request = message.As<tessel::cProxyAddressRequest>()) {
        return OnProxyAddressRequest(*request);
      }
      return kNotAsked;
    case tessel::kNetDetectServerUrls:
      if (auto* request = message.As<tessel::cInetServerUrlsRequest>()) {
        return OnInetServerUrlsRequest(*request);
      }
      return kNotAsked;
    case tessel::kNetDetectImpersonate:
      return OnImpersonate();
    default:
      return kNotAsked;
  }
}

result_t NetDetectLogic::OnPingFlagRequest(const tessel::MessageBuffer& buffer) {
  std::uint32_t* const* flag = std::get_if<std::uint32_t*>(&buffer);
  if (!flag || !*flag) return qon::eInvalidArgument;
  const result_t result = ReadPingFlag(**flag);
  return qon::QON_SUCCEEDED(result) ? kAnswered : result;
}

result_t NetDetectLogic::ReadPingFlag(std::uint32_t& flag) {
  windows::RegistryKey key;
  windows::RegistryValue value;
  result_t result = qon::eNotFound;
  if (key.Open(windows::HKEY_LOCAL_MACHINE, u"SOFTWARE\\MorvathLab", windows::KEY_READ) != 0) {
    result = qon::eUnexpected;
  } else if (key.GetValue(u"#PingServer", value) == 0 && value.type == windows::REG_DWORD &&
             value.data.size() == sizeof flag) {
    std::memcpy(&flag, value.data.data(), sizeof flag);
    result = kAnswered;
  }
  QON_TRACE(Tracer(), 700) << "Ping flag = " << flag << ", err = " << qon::Hex(result);
  return result;
}

result_t NetDetectLogic::OnProxyAddressRequest(tessel::cProxyAddressRequest& request) {
  qon::objptr_t<IProxyProvider> provider;
  result_t result = qon::GetInterface(GetServiceLocator(), provider);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to query proxy settings provider interface! Qon error "
                             << qon::Hex(result);
    return qon::eUnspecified;
  }
  std::vector<Proxy> proxies;
  result = provider->GetProxies({.address = request.address}, 1, proxies);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to resolve proxy for address "
                             << AddressWithoutCredentials(request.address) << "! Qon error "
                             << qon::Hex(result);
    return ts_qon::QonResultToTesselError(result);
  }
  if (result != qon::sOk) return kAnswered;
  auto* answer = request.answer.As<tessel::cProxyAddress>();
  if (proxies.empty()) {
    if (answer) answer->host.clear();
    QON_TRACE(Tracer(), 800) << "Proxy is not used";
    return kAnswered;
  }
  const tessel::cProxyAddress first{proxies.front().address, proxies.front().port};
  if (answer) {
    *answer = first;
  } else {
    request.answer = qon::anyptr_t(first);
  }
  return kAnswered;
}

result_t NetDetectLogic::OnInetServerUrlsRequest(tessel::cInetServerUrlsRequest& request) {
  std::vector<std::u16string> hosts;
  const result_t result = m_hostFileController->GetProtectedHosts(hosts);
  if (!qon::QON_SUCCEEDED(result)) return ts_qon::QonResultToTesselError(result);
  request.urls = std::move(hosts);
  return kAnswered;
}

// Whoever asks goes on even if he acts for nobody.
result_t NetDetectLogic::OnImpersonate() {
  tessel::IRoot* const root = g_root;
  const auto object = root ? root->CreateObject(tessel::IImpersonation::kClassId) : nullptr;
  auto* const impersonation = dynamic_cast<tessel::IImpersonation*>(object.get());
  if (!impersonation) {
    QON_TRACE(Tracer(), 300) << "Cannot impersonate, err = " << qon::Hex(qon::eUnexpected);
    return qon::eUnexpected;
  }
  if (ImpersonateAccount(*impersonation)) return kAnswered;
  tessel::SetValue(*impersonation, tessel::IImpersonation::kConsoleUser, std::uint32_t{1});
  const result_t result = impersonation->Init();
  if (qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 700) << "Impersonation on user done";
  } else {
    QON_TRACE(Tracer(), 300) << "Cannot impersonate on user, err = " << qon::Hex(result);
  }
  return kAnswered;
}

bool NetDetectLogic::ImpersonateAccount(tessel::IImpersonation& impersonation) {
  tessel::cUpdaterTaskSettings settings;
  if (!GetAccount(settings)) return false;
  QON_TRACE(Tracer(), 700) << "Impersonating netdetect as " << settings.accountName << "...";
  qon::objptr_t<qon::IPasswordCrypt> crypt;
  result_t result = qon::GetInterface(GetServiceLocator(), crypt);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Cannot impersonate, err = " << qon::Hex(result);
    return false;
  }
  ClearPassword password{settings.accountPassword};
  result = crypt->Crypt(password.text, /*decrypt=*/true);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Cannot decrypt password, err = " << qon::Hex(result);
    return true;
  }
  result = impersonation.Impersonate(settings.accountName, password.text);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Cannot impersonate, err = " << qon::Hex(result);
    return false;
  }
  QON_TRACE(Tracer(), 700) << "Impersonation done";
  return true;
}

// False when the updater has no account of its own.
bool NetDetectLogic::GetAccount(tessel::cUpdaterTaskSettings& settings) const {
  return qon::QON_SUCCEEDED(
             Environment().GetTM().GetProfileInfo(tessel::profile::kUpdater, settings)) &&
         settings.useAccount != 0;
}

}  // namespace bl
