/*
 * Finds the catalogue built for a registry by comparing node addresses, or builds and keeps one on
 * first use.
 */
#include "signature/context.h"

#include <algorithm>

namespace navt {

Catalogue& Context::CatalogueOf(const Node& registry) {
  const auto found =
      std::find_if(m_catalogues.begin(), m_catalogues.end(),
                   [&](const Catalogue& catalogue) { return catalogue.Registry() == &registry; });
  return found != m_catalogues.end() ? *found : m_catalogues.emplace_back(registry);
}

}  // namespace navt
