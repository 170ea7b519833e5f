// What must not stand in a trace of settings.
#pragma once

#include <string_view>

namespace bl::upgrade {

// Whether a value of that name is a password or its like.
bool IsSecretName(std::string_view name);

}  // namespace bl::upgrade
