// The maker's side of in-product content: items as signed archives on the web, and the content
// server's answer that lists them. The product has the keys to check them, and a style sheet that
// leaves descriptions as they are.
//
//   ContentSite site(host, folders);
//   site.Answer({site.Offer("news"), site.Offer("old-news")});
#pragma once

#include <string>
#include <vector>

#include "platform/testing/host.h"
#include "platform/testing/web.h"
#include "qon/record.h"
#include "wud_platform/src/ipm/content_exchange.h"
#include "wud_platform/src/ipm/content_folders.h"
#include "wud_platform/src/ipm/updates/testing/zip_file.h"

namespace bl::ipm {

// Copies everything.
inline constexpr const char* kIdentityStyleSheet =
    R"xsl(<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
<xsl:template match="@*|node()"><xsl:copy><xsl:apply-templates select="@*|node()"/></xsl:copy>
</xsl:template></xsl:stylesheet>)xsl";

class ContentSite {
 public:
  ContentSite(fake::Host& host, const ContentFolders& folders);

  // "http://content.example/<id>.zip", with a description without content unless there are files.
  ContentReference Offer(const std::string& id, const std::vector<ZipItem>& files = {});
  // By HTTPS, without a signature.
  ContentReference OfferSecurely(const std::string& id, const std::vector<ZipItem>& files);
  void Put(const std::string& url, std::string body);

  void Answer(std::vector<ContentReference> content, bool askLater = false);

  // As it stands in a "meta.xml".
  std::string Describe(qon::RecordRef record) const;

 private:
  fake::Host& m_host;
};

}  // namespace bl::ipm
