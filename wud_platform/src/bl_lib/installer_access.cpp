#include "installer_access.h"

#include <cstdarg>

#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/windows/security.h"
#include "platform/windows/wide_format.h"
#include "qon/filesystem.h"
#include "qon/utf.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl {
namespace {

constexpr qon::result_t kNotPrepared = qon::Code(0x8947900E);
constexpr qon::result_t kLibraryNotLoaded = qon::Code(0x800001C1);
constexpr std::size_t kLongestTrace = 4096;

// The host expands the text in place.
qon::result_t GetProductRoot(std::u16string& folder) {
  folder = u"%ProductRoot%";
  tessel::IRoot* root = g_root;
  return root ? root->SendMessage({tessel::kTextClass, tessel::kExpandText, &folder})
              : qon::eUnexpected;
}

qon::result_t Fail(qon::result_t result, TraceFormat<> what) {
  TraceFormatted(nullptr, 300, what);
  return result;
}

}  // namespace

qon::result_t InstallerAccess::AccessProperty(tessel::PropertyId id,
                                              tessel::PropertyAccess& access) {
  return id == kCore ? AccessValue(m_core, access) : kUnknownProperty;
}

qon::result_t InstallerAccess::CreateSession(const char16_t* name,
                                             std::unique_ptr<tessel::Object>* out) {
  if (!name || !out) return qon::eInvalidArgument;
  *out = nullptr;
  tessel::IRoot* root = g_root;
  auto session = root ? root->CreateObject(InstallerSession::kClassId) : nullptr;
  if (!session) return qon::eUnexpected;
  qon::result_t result = tessel::SetText(*session, InstallerSession::kName, name);
  if (qon::QON_SUCCEEDED(result))
    result = tessel::SetValue(*session, InstallerSession::kCore, m_core);
  if (qon::QON_SUCCEEDED(result)) result = session->Init();
  if (!qon::QON_SUCCEEDED(result)) {
    session->Close();
    return result;
  }
  *out = std::move(session);
  return qon::sOk;
}

// A failure leaves what is loaded to Close.
qon::result_t InstallerSession::Init() {
  if (m_name.empty() || !m_core) return kNotPrepared;
  windows::RevertToSelf();
  std::u16string path;
  if (GetProductRoot(path) < 0) {
    return Fail(qon::eUnexpected, BL_TRACE_TAG " - Failed to get ProductRoot");
  }
  while (qon::filesystem::EndsWithSeparator(path)) path.pop_back();
  m_library = windows::LoadLibrary(path + u"\\oxrinst.dll");
  if (!m_library) return Fail(kLibraryNotLoaded, BL_TRACE_TAG " - Failed to load oxrins");
  const auto getInstaller =
      windows::GetProcAddress<product::GetOXRInstaller>(m_library, "GetOXRInstaller");
  if (!getInstaller) {
    return Fail(qon::eUnexpected, BL_TRACE_TAG " - Failed to get GetOXRInstaller");
  }
  getInstaller(&m_installer);
  if (!m_installer) return Fail(qon::eUnexpected, BL_TRACE_TAG " - Failed to get IOXRInstaller");
  return m_installer->Initialize(this, qon::ToUtf8(m_name).c_str()) ? qon::sOk : qon::eUnspecified;
}

qon::result_t InstallerSession::Close() {
  windows::RevertToSelf();
  if (m_installer) std::exchange(m_installer, nullptr)->Release();
  if (m_library) windows::FreeLibrary(std::exchange(m_library, nullptr));
  return qon::sOk;
}

qon::result_t InstallerSession::Trace(std::uint32_t severity, const char16_t* format, ...) {
  constexpr std::uint32_t kLevels[] = {600, 500, 400, 300};
  va_list arguments;
  va_start(arguments, format);
  const std::u16string text = windows::FormatWide(format, arguments).substr(0, kLongestTrace);
  va_end(arguments);
  return TraceFormatted(nullptr, severity < std::size(kLevels) ? kLevels[severity] : 500,
                        BL_TRACE_TAG "COXRInstallerImpl::trace: %S", text.c_str());
}

qon::result_t InstallerSession::AccessProperty(tessel::PropertyId id,
                                               tessel::PropertyAccess& access) {
  switch (id) {
    case kName:
      return AccessText(m_name, access);
    case kCore:
      return AccessValue(m_core, access);
    default:
      return kUnknownProperty;
  }
}

}  // namespace bl
