#include "wud_platform/src/orvik/registry_text.h"

#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/trace.h"

namespace bl::orvik {
namespace {

// The root of the user whom the thread acts for, where that matters.
windows::RegistryKey OpenRoot(windows::RootKey root) {
  return root == windows::HKEY_CURRENT_USER ? windows::RegOpenCurrentUser()
                                            : windows::RegistryKey(root);
}

std::uint32_t ToText(const windows::RegistryValue& value, std::u16string& text) {
  if (value.type != windows::REG_SZ && value.type != windows::REG_EXPAND_SZ) {
    return windows::ERROR_INVALID_DATA;
  }
  const std::vector<std::uint8_t>& data = value.data;
  if (data.empty()) return text.clear(), windows::ERROR_SUCCESS;
  if (data.size() % 2 != 0 || data[data.size() - 1] != 0 || data[data.size() - 2] != 0) {
    return windows::ERROR_INVALID_DATA;
  }
  std::u16string units(data.size() / 2, u'\0');
  std::memcpy(units.data(), data.data(), data.size());
  units.pop_back();
  text = std::move(units);
  return windows::ERROR_SUCCESS;
}

}  // namespace

result_t ReadRegistryString(qon::IServiceLocator* locator, windows::RootKey root,
                            const std::u16string& subKey, const std::u16string& valueName,
                            std::u16string& text, RegistryView view) {
  const auto tracer = qon::TryGetInterface<qon::ITracer>(locator);
  const std::uint32_t access =
      windows::KEY_READ | (view == RegistryView::k64Bit ? windows::KEY_WOW64_64KEY : 0);
  windows::RegistryKey key;
  const result_t opened = qon::Win32ErrorToResult(key.Open(OpenRoot(root), subKey, access));
  if (!qon::QON_SUCCEEDED(opened)) {
    QON_TRACE(tracer, 700) << "Failed to open key: " << subKey << ", err = " << qon::Hex(opened);
    return opened;
  }
  windows::RegistryValue value;
  std::uint32_t error = key.GetValue(valueName, value);
  if (error == windows::ERROR_SUCCESS) error = ToText(value, text);
  const result_t result = qon::Win32ErrorToResult(error);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(tracer, 700) << "Failed to get string value. Key name: " << subKey
                           << (valueName.empty() ? "" : " Value name: ") << valueName
                           << ". Err = " << qon::Hex(result);
  }
  return result;
}

result_t ReadCurrentUserString(qon::IServiceLocator* locator, const std::u16string& subKey,
                               const std::u16string& valueName, std::u16string& text) {
  const result_t result =
      ReadRegistryString(locator, windows::HKEY_CURRENT_USER, subKey, valueName, text);
  return qon::QON_SUCCEEDED(result) && text.empty() ? qon::eNotFound : result;
}

}  // namespace bl::orvik
