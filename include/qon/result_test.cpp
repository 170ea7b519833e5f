#include "qon/result.h"

#include <gtest/gtest.h>

#include <string>

namespace qon {
namespace {

TEST(Result, EveryCodeHasAText) {
  const std::pair<std::uint32_t, const char16_t*> cases[] = {
      {0, u"No error"},
      {1, u"False"},
      {2, u"Unknown result code"},
      {0x80000221, u"Operation timeout"},
      {0x80000073, u"Unknown result code"},
      {0x8001010A, u"Unknown platform result code"},
      {0x00010005, u"Unknown platform result code"},
      {0x80010112, u"Module not found"},
      {0x80020100, u"Unknown result code"},
  };
  for (const auto& [code, text] : cases) {
    EXPECT_EQ(ResultCodeToText(Code(code)), std::u16string(text)) << code;
  }
}

TEST(Result, EveryWin32ErrorHasACode) {
  const std::pair<std::uint32_t, std::uint32_t> cases[] = {
      {0, 0},
      {3, 0x80010103},
      {267, 0x80010103},
      {4, 0x80010100},
      {122, 0x80000044},
      {14001, 0x80010108},
      {0xFFFFFFFF, 0x80010100},
  };
  for (const auto& [error, code] : cases) EXPECT_EQ(Win32ErrorToResult(error), Code(code)) << error;
}

}  // namespace
}  // namespace qon
