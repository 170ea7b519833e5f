// Reads anything as a message of a setup program: the first bytes say what fields it is asked for.
//
// Watches: cmd_pipes.cpp
#include "cmd_pipes.h"

#include <stdexcept>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr std::size_t kFields = 8;
  if (size < kFields) return 0;
  try {
    bl::product_update::MessageReader message({data + kFields, data + size});
    for (std::size_t i = 0; i < kFields; ++i) {
      if (data[i] % 3 == 0) message.ReadNumber();
      if (data[i] % 3 == 1) message.ReadWideText();
      if (data[i] % 3 == 2) message.ReadText();
    }
  } catch (const std::runtime_error&) {
  }
  return 0;
}
