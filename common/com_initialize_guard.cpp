#include "common/com_initialize_guard.h"

#include "qon/exception.h"

namespace bl {

ComInitializeGuard::ComInitializeGuard(windows::CoInit model)
    : m_result(windows::CoInitializeEx(model)) {
  if (m_result < 0 && m_result != windows::RPC_E_CHANGED_MODE) {
    throw qon::CheckResultFailedException("com_initialize_guard", 22, m_result,
                                          u"CoInitialize return error code");
  }
}

}  // namespace bl
