/*
 * Turns UTF-16 into single bytes by looking up units from 0x80 on in a table of 128 characters.
 */
#include "platform/windows/code_page.h"

#include <algorithm>

namespace windows {
namespace {

constexpr std::u16string_view kUpperHalf =
    u"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐"
    u"└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00AD±‗¾¶§÷¸°¨·¹³²■\u00A0";
static_assert(kUpperHalf.size() == 128);

}  // namespace

std::string WideCharToOem(std::u16string_view text, char substitute) {
  std::string result(text.size(), substitute);
  std::transform(text.begin(), text.end(), result.begin(), [substitute](char16_t unit) {
    if (unit < 0x80) return static_cast<char>(unit);
    const std::size_t place = kUpperHalf.find(unit);
    // The place in the table gives the byte: ü at index 1 becomes 0x81. Each half of a surrogate
    // pair becomes a substitute.
    return place == kUpperHalf.npos ? substitute : static_cast<char>(0x80 + place);
  });
  return result;
}

}  // namespace windows
