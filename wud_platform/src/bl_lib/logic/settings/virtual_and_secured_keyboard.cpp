#include "virtual_and_secured_keyboard.h"

#include "platform/product/keyboard_settings.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char16_t* kService = u"plugins.virtual_keyboard_facade";

}  // namespace

const LogicConstructor kConstructor =
    Constructs<VirtualAndSecuredKeyboard, IPersistentStorage>(0x263C3E56);

VirtualAndSecuredKeyboard::VirtualAndSecuredKeyboard(
    LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "vk&sk"),
      m_areDefaultsWritten(OpenPersistentValue<bool>(storage, "", "VkSkDefault", false)) {
  const result_t result = qon::GetInterface(GetServiceLocator(), m_settingsManager);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Can't get IServiceManager, err = " << qon::Hex(result);
    return;
  }
  Connect(Signals().OnStartup, &VirtualAndSecuredKeyboard::OnStartup);
  Connect(Signals().OnPostMigrate, &VirtualAndSecuredKeyboard::OnPostMigrate);
}

result_t VirtualAndSecuredKeyboard::SetDefaults(bool virtualKeyboard, bool securedKeyboard) {
  m_virtualKeyboard = virtualKeyboard;
  m_securedKeyboard = securedKeyboard;
  return qon::sOk;
}

result_t VirtualAndSecuredKeyboard::ResetKeyboardSettings() {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "reset virtual and secure keyboard settings";
    SetPersistentValue(m_areDefaultsWritten, false);
    ApplyDefaults();
  });
}

void VirtualAndSecuredKeyboard::OnStartup(bool) { ApplyDefaults(); }

void VirtualAndSecuredKeyboard::OnPostMigrate() { SetPersistentValue(m_areDefaultsWritten, false); }

void VirtualAndSecuredKeyboard::ApplyDefaults() {
  if (GetPersistentValue<bool>(m_areDefaultsWritten)) return;
  if (WriteSettings(m_virtualKeyboard, m_securedKeyboard)) {
    SetPersistentValue(m_areDefaultsWritten, true);
  }
}

bool VirtualAndSecuredKeyboard::WriteSettings(bool virtualKeyboard, bool securedKeyboard) const {
  if (!m_settingsManager) {
    QON_TRACE(Tracer(), 300) << "Can't get service manager";
    return false;
  }
  qon::anyptr_t held;
  result_t result = m_settingsManager->GetServiceSettings(kService, held);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Can't get service settings virtual_keyboard, err = "
                             << qon::Hex(result);
    return false;
  }
  const qon::anyptr_t settings = qon::RecordRef(held).Copy();
  auto* const facade = settings.As<product::KeyboardFacadeSettings>();
  if (!facade || facade->keyboards.empty()) {
    QON_TRACE(Tracer(), 300) << "Can't get service settings virtual_keyboard";
    return false;
  }
  for (product::KeyboardSettings& keyboard : facade->keyboards) {
    keyboard.isVirtualKeyboardOn = virtualKeyboard;
    keyboard.isSecuredKeyboardOn = securedKeyboard;
  }
  result = m_settingsManager->SetServiceSettings(kService, settings);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Can't update VK/SK settings, err = " << qon::Hex(result);
    return false;
  }
  QON_TRACE(Tracer(), 700) << "virtual keyboard is " << (virtualKeyboard ? 1 : 0)
                           << ", secure keyboard is " << (securedKeyboard ? 1 : 0);
  return true;
}

}  // namespace bl
