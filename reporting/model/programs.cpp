/*
 * Answers what program an event meant even when a lookup throws, by turning the exception into an
 * empty optional and that into a substitute.
 */
#include "reporting/model/programs.h"

#include <exception>

namespace bl::reporting {
namespace {

// An unset std::function also ends as nothing, since std::bad_function_call is a std::exception.
template <class Lookup, class Key>
std::optional<ApplicationInfo> Find(const Lookup& lookup, const Key& key) {
  try {
    return lookup(key);
  } catch (const std::exception&) {
    return std::nullopt;
  }
}

}  // namespace

std::optional<ApplicationInfo> Programs::FindProcess(std::uint64_t id) const {
  // Id 0 is never looked up.
  return id == 0 ? std::nullopt : Find(m_lookups.ofProcess, id);
}

ApplicationInfo Programs::OfProcess(std::uint64_t id) const {
  auto process = FindProcess(id);
  return process ? *std::move(process) : OfApplication(kUnknownApplication);
}

ApplicationInfo Programs::OfApplication(std::uint64_t id) const {
  auto application = Find(m_lookups.ofApplication, id);
  // When number 2 fails as well, name and path stay empty.
  if (!application) application = Find(m_lookups.ofApplication, kUnknownApplication);
  return std::move(application).value_or(ApplicationInfo());
}

ApplicationInfo Programs::OfPath(const std::u16string& path) const {
  return Find(m_lookups.ofPath, path).value_or(ApplicationInfo{path, path});
}

}  // namespace bl::reporting
