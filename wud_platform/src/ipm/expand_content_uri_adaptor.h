// Content names its pages relative to its own folder, with a "*" where the locale belongs. Here
// they become addresses of files, in the best locale that there is.
//
// The source's records stay as they are, as others read them meanwhile: each locale has copies of
// its own, made once and shared by all who ask.
//
// Downloaded content need not be signed by the maker. What it names outside of its own folder is
// left out before anybody looks there.
#pragma once

#include <map>
#include <mutex>

#include "content_source.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"

namespace bl::ipm {

enum class ContentOrigin { kInstalled, kDownloaded };

class ExpandContentUriAdaptor final : public qon::Object<IContentProvider> {
 public:
  ExpandContentUriAdaptor(qon::IServiceLocator* locator, qon::objptr_t<IContentSource> source,
                          ContentOrigin origin);

  qon::result_t LoadResources(const std::u16string& folder) override {
    return m_source->LoadResources(folder);
  }
  qon::result_t GetIndex(Response& index) override { return m_source->GetIndex(index); }
  // "Not found" for an item of which there is no page that the locale could show.
  qon::result_t GetContent(qon::SerialId type, const ContentLocale& locale,
                           qon::anyptr_t& content) override;
  // Such items stay in the list, with their "*".
  qon::result_t GetContentArray(qon::SerialId type, const ContentLocale& locale,
                                std::vector<qon::anyptr_t>& items) override;

 private:
  qon::result_t Expand(LocatedContent& item, const ContentLocale& locale);

  const qon::objptr_t<qon::ITracer> m_tracer;
  const qon::objptr_t<IContentSource> m_source;
  const ContentOrigin m_origin;

  std::mutex m_lock;
  std::map<std::pair<const void*, ContentLocale>, qon::anyptr_t> m_expanded;
};

}  // namespace bl::ipm
