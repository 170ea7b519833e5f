#include "installer_access.h"

#include "platform/tessel/property.h"

namespace bl {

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
