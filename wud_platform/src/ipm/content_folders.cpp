/*
 * Builds each path by joining fixed names, the locale's text or an item's id to a stored root, and
 * judges whether an id can be a folder's name. ResourceIn and DescriptionOf take a name as it is,
 * so an id from outside has to pass IsSafeContentId before it gets to them.
 */
#include "content_folders.h"

#include <algorithm>

#include "platform/windows/text_case.h"
#include "qon/filesystem.h"
#include "qon/utf.h"

namespace bl::ipm {

namespace {

using qon::filesystem::Join;

constexpr std::u16string_view kIndexName = u"index.xml";
// Counted in bytes of UTF-8, not in letters: 128 letters of two bytes each make 256 and are too
// long.
constexpr std::size_t kLongestName = 255;

}  // namespace

ContentFolders::ContentFolders(std::u16string_view data, std::u16string signedStorages,
                               ContentLocale locale)
    : m_root(Join(data, u"ipm")),
      m_signedStorages(std::move(signedStorages)),
      m_locale(std::move(locale)) {}

std::u16string ContentFolders::Default() const { return Join(m_root, u"default"); }

std::u16string ContentFolders::Custom() const {
  return ResourceIn(Join(m_root, u"custom"), m_locale.Text());
}

std::u16string ContentFolders::Downloads() const { return Join(m_root, u"downloads"); }

std::u16string ContentFolders::Transformation() const {
  return Join(Join(m_root, u"control"), u"transform.xsl");
}

std::u16string ContentFolders::FirstSignedStorage() const {
  return Join(m_signedStorages, u"zt.pbv");
}

std::u16string ContentFolders::SecondSignedStorage() const {
  return Join(m_signedStorages, u"oper.pbv");
}

std::u16string ContentFolders::IndexOf(std::u16string_view folder) {
  return Join(folder, kIndexName);
}

std::u16string ContentFolders::ResourceIn(std::u16string_view folder, std::string_view name) {
  return Join(folder, qon::FromUtf8(name));
}

std::u16string ContentFolders::DescriptionOf(std::u16string_view folder, std::string_view id) {
  return Join(ResourceIn(folder, id), u"meta.xml");
}

bool IsSafeContentId(std::string_view id) {
  const auto isUnsafe = [](char c) {
    // Where char is signed, the bytes of a letter beyond ASCII are negative; without the cast they
    // would be less than 0x20 and refused.
    return static_cast<unsigned char>(c) < 0x20 ||
           std::string_view("/\\:;<>\"|?*").find(c) != std::string_view::npos;
  };
  // Windows drops dots and blanks at the end: the name would be that of another folder.
  if (id.empty() || id.size() > kLongestName || id.back() == '.' || id.back() == ' ' ||
      std::any_of(id.begin(), id.end(), isUnsafe)) {
    return false;
  }
  // An id that is not UTF-8 gives no name here, where ResourceIn would throw. Case is ignored, as
  // on Windows "Index.xml" would be the index itself.
  const auto name = qon::TryFromUtf8(id);
  return name && !windows::EqualNoCase(*name, kIndexName);
}

}  // namespace bl::ipm
