/*
 * Keeps the ids as one text in the persistent storage, read once at construction. Changes to the
 * list stay in memory until Store is called.
 */
#include "wud_platform/src/ipm/updates/pending_packages.h"

#include <algorithm>

#include "common/split_list.h"
#include "wud_platform/src/ipm/content_folders.h"

namespace bl::ipm {

PendingPackages::PendingPackages(const qon::objptr_t<IPersistentStorage>& storage)
    : m_value(storage, "UpdateContentTask", "UpdateContentSettings") {
  ids = SplitList(m_value.Get(), ';');
  // Ids become names of folders, so stored ones are checked, too.
  std::erase_if(ids, [](const std::string& id) { return !IsSafeContentId(id); });
}

void PendingPackages::Add(const std::string& id) {
  if (std::find(ids.begin(), ids.end(), id) == ids.end()) ids.push_back(id);
}

std::string PendingPackages::Store() {
  std::string text;
  // "a" and "b" give "a;b;", and an empty list gives an empty text.
  for (const std::string& id : ids) text += id + ";";
  m_value.Set(text);
  return text;
}

}  // namespace bl::ipm
