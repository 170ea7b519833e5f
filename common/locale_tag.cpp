#include "common/locale_tag.h"

#include <regex>

namespace bl {

bool SplitLocaleTag(const std::string& tag, std::string& base, std::string& variant) {
  static const std::regex pattern(
      R"(([a-z]{2}-[A-Za-z]{4}|[a-z]{2})(-([A-Z]{2}|\d+))?(-([a-z\d]+))?)");
  std::smatch parts;
  const bool hasVariant = std::regex_match(tag, parts, pattern) && parts[5].matched;
  variant = parts.str(5);
  base = tag.substr(0, tag.size() - parts.length(4));
  return hasVariant;
}

}  // namespace bl
