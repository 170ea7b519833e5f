#include "content_update.h"

namespace bl::ipm {

// Stands in for the real one as long as that is not part of the product.
[[gnu::weak]] qon::objptr_t<IContentUpdate> CreateContentUpdate(ContentUpdateSettings) {
  return qon::MakeObject<qon::Object<IContentUpdate>>();
}

}  // namespace bl::ipm
