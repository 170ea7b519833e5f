/*
 * Checks the parser in three parts: passing over elements, parsing attributes and decoding
 * references. Small helpers turn each outcome into a value to compare, so that tables of short
 * texts can cover the edge cases, broken input among them.
 */
#include "xml_pull_parser.h"

#include <gmock/gmock.h>

namespace LAX {
namespace {

using ::testing::ElementsAre;
using ::testing::Pair;

// What is left behind the first element with its content; or the error.
std::string RestBehindElement(std::string_view text, unsigned flags = kRequired | kWithContent) {
  // Three outcomes share one string: the rest of the text, a returned number, or the message of an
  // exception.
  try {
    XmlCursor cursor(text);
    ElementTag tag;
    const int result = ReadElement(cursor, tag, flags, "root");
    return result == kOk ? std::string(cursor.Rest()) : std::to_string(result);
  } catch (const XmlException& exception) {
    return exception.what();
  }
}

TEST(XmlPullParser, ReadsElementsWithTheirContent) {
  // "-3" is kElementExpected, returned when the text ends inside of content. The href case gets
  // there because its tag ends at the '>' within the quotes, and "y'/>!" is then text.
  const struct {
    std::string_view text;
    std::string_view rest;
  } kCases[] = {
      {"<?xml version='1.0'?> <!-- a -- > <root/>!", "!"},
      {"<a>text<b>more</b><!-- </a> --><![CDATA[</a>]]></a >!", "!"},
      {"<a href='x>y'/>!", "-3"},
      {"<!DOCTYPE a><a/>", "XML:element expected"},
      {"text", "XML:element expected"},
      {"", "XML:element expected"},
      {"<a><b></a>", "XML:ending tag not found"},
      {"<a>text", "-3"},
      {"<a", "XML:ending tag not found"},
      {"<a></a", "XML:invalid syntax"},
      {"<a></>", "XML:invalid syntax"},
      {"<a><!x></a>", "XML:ending tag not found"},
      {"<a><!-- -</a>", "XML:invalid syntax"},
      {"<a><", "XML:ending tag not found"},
  };
  for (const auto& [text, rest] : kCases) EXPECT_EQ(RestBehindElement(text), rest) << text;
  // Without kWithContent only the start tag is read, so the missing end tag does not matter.
  EXPECT_EQ(RestBehindElement("<root>!", kNamed), "!");
  for (const char* other : {"<roo>", "<root1>"}) {
    EXPECT_EQ(RestBehindElement(other, kNamed), "XML:invalid tag name");
  }
  // 1 is NodeKind::kEnd and 2 is kText.
  EXPECT_EQ(RestBehindElement("text", 0), "1");
  EXPECT_EQ(RestBehindElement("text", kReportText), "2");
}

TEST(XmlPullParser, GivesUpOnEndlessNesting) {
  std::string nested;
  // A recursion without a limit would overflow the stack here long before the end of the text.
  for (int i = 0; i < 1'000'000; ++i) nested += "<a>";
  EXPECT_EQ(RestBehindElement(nested), "XML:ending tag not found");
}

Attributes AttributesOf(std::string_view text) {
  XmlCursor cursor(text);
  ElementTag tag;
  ReadElement(cursor, tag, kRequired);
  return ParseAttributes(tag);
}

TEST(XmlPullParser, ParsesAttributes) {
  EXPECT_THAT(AttributesOf("<a b = \"1'\"\n c='' />"), ElementsAre(Pair("b", "1'"), Pair("c", "")));
  // In turn: no value, no quotes, no blank between two attributes, no closing quote, and a quote
  // that ends the value early.
  for (const char* broken : {"<a b>", "<a b=1>", "<a b='1'c='2'>", "<a b='1>", "<a b='it's'>"}) {
    EXPECT_THROW(AttributesOf(broken), XmlException) << broken;
  }
}

TEST(XmlPullParser, DecodesReferences) {
  // Numbers above 0xFFFF vanish, while NUL, unknown names and bad digits stay as written.
  const struct {
    std::string_view text;
    std::string_view decoded;
    bool isWellFormed = true;
  } kCases[] = {
      {"&lt;&gt;&amp;&apos;&quot;", "<>&'\""},
      {"&#65;&#x42;&#xe9;&#x20AC;", "AB\xC3\xA9\xE2\x82\xAC"},
      {"&#x1F600;|&#99999999999;", "|"},
      {"&#0;&a;&foo;", "&#0;&a;&foo;"},
      {"&#1a;&#xg;", "&#1a;&#xg;", false},
      {"&hellip;", "&hellip;", false},
      {"a & b", "a & b"},
  };
  for (const auto& [text, decoded, isWellFormed] : kCases) {
    std::string result;
    EXPECT_EQ(DecodeEntities(text, result), isWellFormed) << text;
    EXPECT_EQ(result, decoded);
  }
}

}  // namespace
}  // namespace LAX
