#include "common/product_parameters.h"

#include "platform/qon/thread_pool.h"
#include "qon/exception.h"
#include "qon/system.h"

namespace bl {

std::u16string ExpandProductParameter(qon::IServiceLocator* locator, const std::u16string& text) {
  constexpr const char* kSource = "base_qon_accessories";
  qon::objptr_t<qon::IEnvironment> environment;
  const qon::result_t found =
      locator ? qon::GetInterface(locator, environment) : qon::eNotInitialized;
  if (!qon::QON_SUCCEEDED(found)) {
    throw qon::CheckResultFailedException(kSource, 0, found, u"Can't get IEnvironment");
  }
  std::u16string value;
  const qon::result_t expanded = environment->Expand(text, value);
  if (!qon::QON_SUCCEEDED(expanded)) {
    throw qon::CheckResultFailedException(kSource, 0, expanded, u"Can't expand string  " + text);
  }
  return value;
}

}  // namespace bl
