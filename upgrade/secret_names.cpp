#include "upgrade/secret_names.h"

#include <algorithm>
#include <string>

namespace bl::upgrade {

bool IsSecretName(std::string_view name) {
  std::string lower(name);
  std::transform(lower.begin(), lower.end(), lower.begin(),
                 [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
  for (const char* word : {"password", "pwd", "secret", "token"}) {
    if (lower.find(word) != lower.npos) return true;
  }
  return false;
}

}  // namespace bl::upgrade
