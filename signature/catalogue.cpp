/*
 * Collects a registry's digests in their listed order and looks one up, either at a given position
 * or anywhere. The digests are views, so the registry must outlive the catalogue.
 */
#include "signature/catalogue.h"

#include <algorithm>

#include "signature/file_format.h"

namespace navt {

Catalogue::Catalogue(const Node& registry) : m_registry(&registry) {
  if (const Cell* const array = registry.FindProperty(kCatalogueProperty)) {
    m_firstPosition = 0;
    m_digests.reserve(array->Count());
    for (std::size_t i = 0; i < array->Count(); ++i) m_digests.push_back(array->Element(i));
    return;
  }
  m_firstPosition = 1;
  m_digests.reserve(registry.ChildCount());
  for (const Node* child = registry.FirstChild(); child; child = child->NextSibling()) {
    m_digests.push_back(child->Value());
  }
}

bool Catalogue::Contains(std::string_view digest) {
  if (++m_lookups <= kUnsortedLookups) {
    return std::find(m_digests.begin(), m_digests.end(), digest) != m_digests.end();
  }
  // The fifth search sorts a copy, because positions still index m_digests in its original order.
  if (m_sorted.empty()) {
    m_sorted = m_digests;
    std::sort(m_sorted.begin(), m_sorted.end());
  }
  return std::binary_search(m_sorted.begin(), m_sorted.end(), digest);
}

navt_result Catalogue::Check(std::string_view digest, std::optional<std::uint32_t> position) {
  if (digest.empty()) return NAVT_ST_NOT_VERIFIED;
  if (!position) return Contains(digest) ? NAVT_OK : NAVT_ST_NOT_VERIFIED;
  // Position 0 among children wraps to the largest index and so fails the range check; position 1
  // gives index 0.
  const std::size_t index = std::size_t{*position} - m_firstPosition;
  if (index >= m_digests.size()) return NAVT_ERR_INDEX_RANGE;
  return m_digests[index] == digest ? NAVT_OK : NAVT_ST_NOT_VERIFIED;
}

}  // namespace navt
