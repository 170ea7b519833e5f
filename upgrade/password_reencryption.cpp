#include "upgrade/password_reencryption.h"

#include "platform/qon/accounts.h"
#include "platform/tessel/root.h"
#include "qon/exception.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "qon/text.h"
#include "qon/trace.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/retried_step.h"

namespace bl::upgrade {
namespace {

constexpr const char* kSource = "upgrade\\core\\settings_operations";

class PasswordCryptHolder {
 public:
  PasswordCryptHolder() {
    qon::IServiceLocator* const locator = ts_qon::GetSL();
    const result_t result = locator
                                ? TryThreeTimes([&] { return qon::GetInterface(locator, m_crypt); })
                                : qon::eNotInitialized;
    if (result < 0) {
      throw qon::ResultCodeException(kSource, 28, result, u"Failed to get IPasswordCrypt object");
    }
    const auto diagnostics = qon::TryGetInterface<IPasswordDiagnostics>(locator);
    m_isDiagnosed = diagnostics && diagnostics->IsEnabled(1, 0) == 0;
  }

  result_t Crypt(std::u16string& password, bool decrypt) const {
    return TryThreeTimes([&] { return m_crypt->Crypt(password, decrypt); });
  }

  // With the first container that can.
  bool Decrypt(const std::u16string& password, const std::vector<std::u16string>& containers,
               std::u16string& decrypted) const {
    for (const std::u16string& container : containers) {
      decrypted = password;
      const auto decrypt = [&] { return m_crypt->DecryptWithContainer(decrypted, container); };
      if (TryThreeTimes(decrypt) < 0) continue;
      if (m_isDiagnosed) {
        QON_TRACE(ModuleTracer().Get(), 700)
            << "bl\tPassword successfully decrypted with container " << container;
      }
      return true;
    }
    return false;
  }

  void Encrypt(std::u16string& password) const {
    qon::CheckResult(Crypt(password, false), kSource, 77);
    QON_TRACE(ModuleTracer().Get(), 700) << "bl\tPassword successfully encrypted";
  }

 private:
  qon::objptr_t<qon::IPasswordCrypt> m_crypt;
  bool m_isDiagnosed = false;
};

}  // namespace

result_t ReencryptPassword(std::u16string& password,
                           const std::vector<std::u16string>& containers) {
  try {
    const PasswordCryptHolder crypt;
    std::u16string decrypted = password;
    const result_t result = crypt.Crypt(decrypted, true);
    if (result == qon::sOk) {
      QON_TRACE(ModuleTracer().Get(), 700) << "bl\tPassword does not require reencryption.";
      return qon::eAlreadyDone;
    }
    if (!crypt.Decrypt(password, containers, decrypted)) return result;
    crypt.Encrypt(decrypted);
    password = std::move(decrypted);
    return qon::sOk;
  } catch (const qon::Exception&) {
    return qon::ManageException(ModuleTracer().Get(), 300, "bl\tReencryptPassword: ");
  }
}

bool ReencryptOldPassword(std::u16string& password) {
  try {
    const PasswordCryptHolder crypt;
    std::u16string decrypted;
    if (!crypt.Decrypt(password, {u"wef6", u"qiv6"}, decrypted)) return false;
    crypt.Encrypt(decrypted);
    password = std::move(decrypted);
    return true;
  } catch (...) {
    qon::ManageException(ModuleTracer().Get(), 300, "bl\tReencryptPassword: ");
    return false;
  }
}

result_t ReencryptPasswordSetting(const SettingsOperations& operations, std::u16string_view name,
                                  std::string_view containers) {
  std::u16string password;
  result_t result = SettingsOperations::GetString(operations.Destination(), name, password);
  if (result < 0) return result;
  result = ReencryptPassword(password, SplitString(containers, ';'));
  if (result == qon::eAlreadyDone) return qon::sOk;
  if (result == qon::sOk) return operations.SetString(name, password);
  QON_TRACE(ModuleTracer().Get(), 700) << "ReencryptPassword failed, clear pwd";
  operations.SetString(name, {});
  return ts_qon::QonResultToTesselError(result);
}

std::vector<std::u16string> SplitString(std::string_view text, char separator) {
  std::vector<std::u16string> pieces;
  for (std::size_t start = 0;;) {
    const std::size_t end = std::min(text.find(separator, start), text.size());
    pieces.emplace_back(text.begin() + start, text.begin() + end);
    if (end == text.size()) return pieces;
    start = end + 1;
  }
}

}  // namespace bl::upgrade
