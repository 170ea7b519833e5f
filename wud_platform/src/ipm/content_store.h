// The content that the product came with and the content that was downloaded for its locale. Both
// are read when somebody asks for them first, and the downloaded one again after each update and
// each change of the locale.
#pragma once

#include <mutex>
#include <optional>

#include "content_folders.h"
#include "content_source.h"
#include "content_updates.h"
#include "expand_content_uri_adaptor.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
#include "qon/sync.h"
#include "wud_platform/bl/interfaces/product_environment.h"

namespace bl::ipm {

class ContentStore {
 public:
  ContentStore(qon::IServiceLocator* locator, qon::ITracer* tracer,
               qon::objptr_t<IProductEnvironment> environment,
               qon::objptr_t<IIpmParametersConfigurator> parameters);

  // Each may be null.
  qon::objptr_t<IContentProvider> Custom();
  qon::objptr_t<IContentProvider> Default();

  // These throw while the product does not know its folders or its locale.
  ContentFolders Folders();
  ContentLocale Locale() { return Folders().Locale(); }

  // The folders, and what the downloaded content in them consists of, whether it is shown or not.
  std::pair<ContentFolders, std::vector<ContentReference>> GetKnownItems();

  // After an update, which may have brought all that there is for a locale. "Invalid state" while
  // nobody has asked for content, "prohibited" after the stop. There may be none any more.
  qon::result_t ReloadCustom(const std::optional<ContentLocale>& completed);
  // Takes over the product's locale, if it has changed, with the content that is there for it.
  void FollowLocale();
  // For good.
  void Stop();
  bool IsStopped() const { return qon::CopyUnder(m_lock, m_isStopped); }
  // Once after each change of the locale, and again when its content is complete.
  bool TakeNewLocale() { return qon::TakeUnder(m_lock, m_isLocaleNew); }

 private:
  using Provider = qon::objptr_t<IContentProvider>;

  ContentFolders FindFolders();
  std::u16string Expand(const char* macro);
  void LoadOnce();
  void Load(const ContentFolders& folders);
  std::pair<Provider, qon::result_t> TryLoad(const ContentFolders& folders, ContentOrigin origin);
  Provider LoadChain(const std::u16string& folder, ContentOrigin origin);

  qon::IServiceLocator* const m_locator;
  const qon::objptr_t<qon::ITracer> m_tracer;
  const qon::objptr_t<IProductEnvironment> m_environment;
  const qon::objptr_t<IIpmParametersConfigurator> m_parameters;

  std::mutex m_loading;       // held while content is read; taken before the next one
  mutable std::mutex m_lock;  // guards these
  std::optional<ContentFolders> m_folders;
  Provider m_custom;
  Provider m_default;
  bool m_isLoaded = false;  // or was tried to
  bool m_isLocaleNew = false;
  bool m_isComplete = true;  // not until an update has succeeded after a change of the locale
  bool m_isStopped = false;
};

}  // namespace bl::ipm
