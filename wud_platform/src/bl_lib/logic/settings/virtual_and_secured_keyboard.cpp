#include "virtual_and_secured_keyboard.h"

#include "platform/product/keyboard_settings.h"
#include "platform/qon/settings_manager.h"
#include "qon/system.h"
#include "qon/utf.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/retried_step.h"
#include "wud_platform/src/bl_lib/settings_takeover.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<VirtualAndSecuredKeyboard, IPersistentStorage>(
    0x263C3E56, Inside<IVirtualAndSecuredKeyboard>());

VirtualAndSecuredKeyboard::VirtualAndSecuredKeyboard(
    LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "vk&sk"),
      m_storage(storage),
      m_areDefaultsWritten(storage, "", kAreKeyboardsSet),
      m_applyDefaults(MakeRetriedStep([this] { return ApplyDefaults(); })) {
  Connect(Signals().OnStartup, &VirtualAndSecuredKeyboard::OnStartup);
  Connect(Signals().OnPostMigrate, &VirtualAndSecuredKeyboard::OnPostMigrate);
  Connect(Signals().OnServiceSettingsChanged, &VirtualAndSecuredKeyboard::OnKeyboardsChanged);
}

result_t VirtualAndSecuredKeyboard::SetDefaults(bool virtualKeyboard, bool securedKeyboard) {
  m_virtualKeyboard = virtualKeyboard;
  m_securedKeyboard = securedKeyboard;
  return qon::sOk;
}

result_t VirtualAndSecuredKeyboard::ResetKeyboardSettings() {
  QON_TRACE(Tracer(), 700) << "reset virtual and secure keyboard settings";
  return ApplyDefaultsAnew();
}

void VirtualAndSecuredKeyboard::OnStartup(bool) { m_applyDefaults.Take(); }

// At once: at the next start the user may have chosen.
void VirtualAndSecuredKeyboard::OnPostMigrate() { ApplyDefaultsAnew(); }

// While first settings are due: either the keyboards have come, and get them before their user can
// choose, or he has chosen.
void VirtualAndSecuredKeyboard::OnKeyboardsChanged(const std::string& service,
                                                   const qon::anyptr_t&) {
  if (qon::FromUtf8(service) != kKeyboardService || !m_applyDefaults.IsAwaited()) return;
  if (m_areMissing) {
    FireAsync([this] { m_applyDefaults.Take(); });
  } else {
    m_areDefaultsWritten.Set(true);
  }
}

result_t VirtualAndSecuredKeyboard::ApplyDefaultsAnew() {
  m_areDefaultsWritten.Set(false);
  return m_applyDefaults.Take();
}

// The user may have chosen long ago.
result_t VirtualAndSecuredKeyboard::ApplyDefaults() {
  if (!m_areDefaultsWritten.IsKnown()) return qon::eNotReady;
  if (!m_areDefaultsWritten.Get()) {
    m_areMissing = false;
    const result_t result = WriteSettings(m_virtualKeyboard, m_securedKeyboard);
    m_areMissing = !qon::QON_SUCCEEDED(result) && !IsRefused(result);
    if (!qon::QON_SUCCEEDED(result)) return result;
  }
  m_areDefaultsWritten.Set(true);
  return qon::sOk;
}

result_t VirtualAndSecuredKeyboard::WriteSettings(bool virtualKeyboard,
                                                  bool securedKeyboard) const {
  qon::objptr_t<qon::ISettingsManager> manager;
  result_t result = qon::GetInterface(GetServiceLocator(), manager);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Can't get IServiceManager, err = " << qon::Hex(result);
    return result;
  }
  qon::anyptr_t held;
  result = manager->GetServiceSettings(kKeyboardService, held);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Can't get service settings virtual_keyboard, err = "
                             << qon::Hex(result);
    return result;
  }
  const qon::anyptr_t settings = qon::RecordRef(held).Copy();
  auto* const facade = settings.As<product::KeyboardFacadeSettings>();
  if (!facade || facade->keyboards.empty()) {
    QON_TRACE(Tracer(), 300) << "Can't get service settings virtual_keyboard";
    return qon::eNotFound;
  }
  for (product::KeyboardSettings& keyboard : facade->keyboards) {
    keyboard.isVirtualKeyboardOn = virtualKeyboard;
    keyboard.isSecuredKeyboardOn = securedKeyboard;
  }
  result = manager->SetServiceSettings(kKeyboardService, settings);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Can't update VK/SK settings, err = " << qon::Hex(result);
    return result;
  }
  NoteOwnChange(m_storage, kKeyboardService, held, settings);
  QON_TRACE(Tracer(), 700) << "virtual keyboard is " << (virtualKeyboard ? 1 : 0)
                           << ", secure keyboard is " << (securedKeyboard ? 1 : 0);
  return qon::sOk;
}

}  // namespace bl
