/*
 * Runs the product's content service against a content site of the test's own. The folders and the
 * installed content are laid out first, then the site gets its answers, and only then is the
 * product poked to ask for them. What is printed comes from the content service, not from the
 * site, so it shows what the product has accepted and kept.
 */
#include "host/content.h"

#include <cstdio>

#include "platform/testing/content_server.h"
#include "platform/windows/file.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/content_service.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/src/ipm/content_updates.h"
#include "wud_platform/src/ipm/updates/testing/content_site.h"

namespace {

using namespace bl::ipm;

std::u16string Expand(const fake::Host& host, const std::u16string& text) {
  std::u16string result;
  host.environment->Expand(text, result);
  return result;
}

// The contentUri in meta.xml must be the name of the second item, or the news would point to a
// page that the package does not hold.
std::vector<ZipItem> MakeNews(const ContentSite& site) {
  NewsContainer news;
  news.items = {{.contentId = "welcome", .title = u"Welcome", .contentUri = u"welcome.htm"}};
  UpdatableSettings settings;
  settings.Items = {qon::anyptr_t(news)};
  return {{"meta.xml", site.Describe(settings)}, {"welcome.htm", "<p>Welcome"}};
}

}  // namespace

qon::result_t ShowContent(fake::Host& host) {
  const auto content = qon::TryGetInterface<IContentService>(host.Locator());
  const auto updates = qon::TryGetInterface<IServerRequestInitiator>(host.Locator());
  const auto cloud = qon::TryGetInterface<bl::INyqParticipation>(host.Locator());
  if (!content || !updates || !cloud) return qon::eNotFound;

  const std::u16string data = Expand(host, u"%DataFolder%");
  const ContentFolders folders(data, data + u"\\ipm\\control", {});
  ContentSite site(host, folders);
  // The product is installed with content of its own.
  const std::u16string installed = folders.Default() + u"\\installed";
  qon::filesystem::CreateDirectories(installed);
  // The content that is there from the start has settings without items, so it adds no news of its
  // own to the list.
  windows::WriteFileAtomically(installed + u"\\meta.xml", site.Describe(UpdatableSettings()));
  site.Answer({site.Offer("welcome", MakeNews(site)), site.OfferSecurely("stranger", {})});
  cloud->SetParticipant(true);
  const qon::result_t result = updates->Poke(PokeReason::kScheduled);
  host.WaitForTasks();
  // The requests are records of the module: they cannot outlive it.
  host.Get<fake::ContentServer>().TakeRequests();

  std::vector<qon::anyptr_t> items;
  content->GetContentArray(NewsItem::serid, nullptr, items);
  for (const qon::anyptr_t& item : items) {
    const auto& news = *item.As<NewsItem>();
    std::printf("  \"%s\", to be read in\n    %s\n", qon::ToUtf8(news.title).c_str(),
                qon::ToUtf8(news.contentUri).c_str());
  }
  // A failed Poke keeps its own code. Only a success without any news becomes eNotFound.
  return items.empty() && result >= 0 ? qon::eNotFound : result;
}
