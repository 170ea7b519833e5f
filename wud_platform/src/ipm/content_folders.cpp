#include "content_folders.h"

#include <algorithm>

#include "qon/filesystem.h"
#include "qon/utf.h"

namespace bl::ipm {

using qon::filesystem::Join;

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
  return Join(folder, u"index.xml");
}

std::u16string ContentFolders::ResourceIn(std::u16string_view folder, std::string_view name) {
  return Join(folder, qon::FromUtf8(name));
}

bool IsSafeContentId(std::string_view id) {
  const auto isUnsafe = [](char c) {
    return static_cast<unsigned char>(c) < 0x20 ||
           std::string_view("/\\:;").find(c) != std::string_view::npos;
  };
  // Windows drops dots and blanks at the end: the name would be that of another folder.
  return !id.empty() && id.back() != '.' && id.back() != ' ' &&
         std::none_of(id.begin(), id.end(), isUnsafe) && qon::TryFromUtf8(id);
}

}  // namespace bl::ipm
