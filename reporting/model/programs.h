// The programs that events name. One may have ended since, or never have been known: what it was is
// lost then, but not the report.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace bl::reporting {

struct ApplicationInfo {
  std::u16string name;
  std::u16string path;
};

// What the writer knows of them. Each throws for an unknown one.
struct ApplicationLookups {
  std::function<ApplicationInfo(std::uint64_t processId)> ofProcess;
  std::function<ApplicationInfo(std::uint64_t applicationId)> ofApplication;
  std::function<ApplicationInfo(const std::u16string& path)> ofPath;
};

// By this number the application control names every program that it doesn't know.
inline constexpr std::uint64_t kUnknownApplication = 2;

class Programs {
 public:
  explicit Programs(ApplicationLookups lookups) : m_lookups(std::move(lookups)) {}

  // Nothing for an unknown process.
  std::optional<ApplicationInfo> FindProcess(std::uint64_t id) const;
  // These answer the unknown application instead.
  ApplicationInfo OfProcess(std::uint64_t id) const;
  ApplicationInfo OfApplication(std::uint64_t id) const;
  // A path that belongs to no known program stands for itself.
  ApplicationInfo OfPath(const std::u16string& path) const;

 private:
  const ApplicationLookups m_lookups;
};

}  // namespace bl::reporting
