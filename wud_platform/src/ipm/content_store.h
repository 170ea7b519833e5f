// The content that the product came with and the content that was downloaded for its locale. Both
// are read when somebody asks for them first, and the downloaded one again after each update.
#pragma once

#include <mutex>
#include <optional>

#include "content_folders.h"
#include "content_source.h"
#include "content_updates.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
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
  ContentFolders Folders() { return GetPlace().folders; }
  ContentLocale Locale() { return GetPlace().locale; }

  // What the downloaded content of the locale consists of, whether it is shown or not.
  std::vector<ContentReference> GetKnownItems();

  // After an update that has brought all there is, or has failed. "Invalid state" while nobody has
  // asked for content, "prohibited" after the stop. There may be none any more.
  qon::result_t ReloadCustom(bool isComplete);
  // Takes over the product's locale. There is no content until it is loaded again.
  qon::result_t ChangeLocale();
  // The same if the locale has changed without anybody telling.
  void FollowLocale();
  // For good.
  void Stop();
  bool IsStopped() const;
  // Not between two locales, nor after the stop. There may be no content all the same.
  bool IsThere() const;
  // Not while no update has succeeded since the locale was changed.
  bool IsComplete() const;
  // Once after each change of the locale, as soon as the content of the new one is there, and again
  // when it is complete.
  bool TakeNewLocale();

 private:
  using Provider = qon::objptr_t<IContentProvider>;
  struct Place {
    ContentFolders folders;
    ContentLocale locale;
  };

  Place GetPlace();
  Place FindPlace();
  std::u16string Expand(const char* macro);
  void LoadOnce();
  void Load();
  std::pair<Provider, qon::result_t> TryLoad(std::u16string (ContentFolders::*folder)() const);
  Provider LoadChain(const std::u16string& folder);
  Provider Get(const Provider& content);
  void Set(Provider& content, Provider loaded);

  qon::IServiceLocator* const m_locator;
  const qon::objptr_t<qon::ITracer> m_tracer;
  const qon::objptr_t<IProductEnvironment> m_environment;
  const qon::objptr_t<IIpmParametersConfigurator> m_parameters;

  std::mutex m_loading;       // held while content is read; taken before the next one
  mutable std::mutex m_lock;  // guards these
  std::optional<Place> m_place;
  Provider m_custom;
  Provider m_default;
  bool m_isLoaded = false;  // or was tried to
  bool m_isBetweenLocales = false;
  bool m_isLocaleNew = false;
  bool m_isComplete = true;
  bool m_isStopped = false;
};

}  // namespace bl::ipm
