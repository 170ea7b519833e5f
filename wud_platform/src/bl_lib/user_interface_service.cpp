/*
 * Passes requests for the user interface on as messages through the root, with the core attached,
 * and translates the root's error code into a result of the other framework.
 */
#include "user_interface_service.h"

#include "platform/tessel/root.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/bl_core.h"

namespace bl {
namespace {

class UserInterfaceService final : public qon::Object<IUserInterfaceService> {
 public:
  explicit UserInterfaceService(BlCore& core) : m_core(core) {}

  qon::result_t ActivateUserInterface() override { return Send(0x0AB3FB34, 0x58E29A24, {}); }

 private:
  qon::result_t Send(std::uint32_t messageClass, std::uint32_t messageId,
                     tessel::MessageBuffer buffer) {
    tessel::IRoot* root = g_root;
    // Without a root or a message source nothing is sent, and the caller gets eUnexpected.
    if (!root || !m_core.MessageSource()) return qon::eUnexpected;
    return ts_qon::TesselErrorToQonResult(
        root->SendMessage({messageClass, messageId, buffer, &m_core}));
  }

  BlCore& m_core;
};

}  // namespace

qon::objptr_t<IUserInterfaceService> CreateUserInterfaceService(BlCore& core) {
  return qon::MakeObject<UserInterfaceService>(core);
}

}  // namespace bl
