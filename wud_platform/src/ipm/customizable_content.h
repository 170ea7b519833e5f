// The content of one folder, read once. An index says which items there are and in which order; a
// folder without one is searched. What cannot be read is left out, the rest stays usable.
#pragma once

#include <set>

#include "content_source.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/storage.h"
#include "platform/qon/tracer.h"
#include "wud_platform/bl/interfaces/updatable_settings_service.h"

namespace bl::ipm {

class CustomizableContent final : public qon::Object<IContentSource> {
 public:
  explicit CustomizableContent(qon::IServiceLocator* locator);

  qon::result_t LoadResources(const std::u16string& folder) override;
  bool HasResources() override { return !m_resources.empty(); }
  qon::result_t GetContent(qon::SerialId type, const ContentLocale& locale, qon::anyptr_t& content,
                           std::u16string& folder) override;
  qon::result_t GetContentArray(qon::SerialId type, const ContentLocale& locale,
                                std::vector<LocatedContent>& items) override;
  qon::result_t GetIndex(Response& index) override { return index = m_index, qon::sOk; }

 private:
  // A file of settings whose leaves are the content.
  struct Resource {
    std::u16string path;
    std::u16string folder;
    qon::anyptr_t settings;
    std::set<qon::SerialId> types;  // of all that is in it
  };

  bool LoadIndex(const std::u16string& folder);
  void LoadIndexedResources(const std::u16string& folder);
  void SearchResources(const std::u16string& folder);
  bool LoadResource(const std::u16string& path);
  std::vector<qon::anyptr_t> GetItems(const Resource& resource, qon::SerialId type,
                                      const ContentLocale& locale, std::uint32_t maximum);

  qon::objptr_t<qon::ITracer> m_tracer;
  qon::objptr_t<qon::IXmlStorageFactory> m_storages;
  qon::objptr_t<qon::IStorageSerializer> m_serializer;
  qon::objptr_t<IUpdatableSettingsService> m_settings;
  // Never change once they are loaded.
  Response m_index;
  std::vector<Resource> m_resources;
  std::u16string m_name;
};

}  // namespace bl::ipm
