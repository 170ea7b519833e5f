// What the module hands to the host's HTTP client.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/object.h"

namespace qon {

struct HttpHeader {
  std::string name;
  std::string value;
};

// Goes with each request. The client knows what its numbered values mean.
struct HttpRequestParams {
  std::vector<HttpHeader> headers;
  std::uint32_t value1 = 0;
  std::uint32_t value2 = 0;
  std::uint16_t value3 = 0xFFFF;
  std::uint32_t value4 = 0;
  std::uint32_t value5 = 0;
  objptr_t<IObject> object;
  std::u16string text;
};

}  // namespace qon
