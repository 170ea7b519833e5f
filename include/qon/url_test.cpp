/*
 * Checks the URL record from three sides: texts are split and their components compared with a
 * table, records are written back and compared with their source, and what is no URL must throw
 * UrlSyntaxError. The texts outlive the records, whose components are only views into them.
 */
#include "qon/url.h"

#include <gtest/gtest.h>

#include "qon/utf.h"

namespace qon::network {
namespace {

struct ParseCase {
  std::u16string text;
  std::u16string components;  // of scheme, login, password, host, port, path, query, fragment
};

TEST(Url, IsSplitIntoItsComponents) {
  // Near misses stand side by side: "host:80" is a host with a port, but "news:comp.lang" a scheme
  // with a path. "1st" starts with a digit, so it is expected as a host, and "name" as its port.
  const ParseCase cases[] = {
      {u"https://me:secret@[2001:db8::1]:8080/a/b?x=1#top",
       u"https me secret 2001:db8::1 8080 a/b x=1 top"},
      {u"http://Host.example", u"http - - Host.example - - - -"},
      {u"http://host:/path", u"http - - host - path - -"},
      {u"host:80/path", u"- - - host 80 path - -"},
      {u"host:80", u"- - - host 80 - - -"},
      {u"me:secret@host", u"- me secret host - - - -"},
      {u"a@b@host", u"- b - host - - - -"},
      {u"news:comp.lang", u"news - - - - comp.lang - -"},
      {u"1st:name/x", u"- - - 1st name x - -"},
      {u"MailTo:me@host?subject=a", u"MailTo - - - - me@host subject=a -"},
      {u"http://host/?a#b?c", u"http - - host - - a b?c"},
      {u"URL:http://host", u"http - - host - - - -"},
      {u"", u"- - - - - - - -"},
  };
  for (const ParseCase& c : cases) {
    const Url url(c.text);
    std::u16string components;
    for (const auto& component : {url.scheme, url.login, url.password, url.host, url.port, url.path,
                                  url.query, url.fragment}) {
      // The dash for an empty component keeps the text non-empty after the first pass, so a row
      // has eight fields, seven spaces apart.
      if (!components.empty()) components += u' ';
      components += component.empty() ? u"-" : component;
    }
    EXPECT_EQ(components, c.components) << ToUtf8(c.text);
  }
}

TEST(Url, ComposesToWhatItWas) {
  for (const char16_t* text : {u"https://me:secret@[2001:db8::1]:8080/a/b?x=1#top", u"http://host",
                               u"http://host/?", u"http://host/#", u"http://@host",
                               u"http://me:@host", u"mailto:me@host", u"file:///c:/a"}) {
    EXPECT_EQ(Url(text).ToString(), text);
  }
  // The way back is not exact here: the path gains a slash.
  EXPECT_EQ(Url(u"news:comp").ToString(), u"news:/comp");
}

TEST(Url, RefusesWhatIsNone) {
  for (const char16_t* text : {u"http://", u"http://:secret@host", u"http://[::1", u"host:",
                               u"http://:80/", u"http://me@/path"}) {
    EXPECT_THROW((void)Url(text), UrlSyntaxError) << ToUtf8(text);
  }
  EXPECT_THROW(Url().ToString(), UrlSyntaxError);
  Url contradiction(u"http://host/?a");
  // The query is "a", so the flag for an empty one contradicts it.
  contradiction.emptyQuery = true;
  EXPECT_THROW(contradiction.ToString(), UrlSyntaxError);
}

}  // namespace
}  // namespace qon::network
