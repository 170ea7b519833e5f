#include "common/file_resources_helpers.h"

#include "qon/exception.h"

namespace bl {
namespace {

void Require(bool condition, std::uint32_t line, const char16_t* message) {
  if (condition) return;
  throw qon::CheckFailedException("include\\wud_platform/common/file_resources_helpers", line,
                                  message);
}

}  // namespace

std::vector<std::uint8_t> LoadModuleResource(windows::ModuleHandle module, const std::string& name,
                                             const std::string& type) {
  Require(module, 28, u"Invalid module handle");
  auto resource = windows::FindResource(module, name, type);
  Require(resource.has_value(), 31, u"Can't find resources");
  Require(!resource->empty(), 34, u"Can't define resource size");
  return *std::move(resource);
}

}  // namespace bl
