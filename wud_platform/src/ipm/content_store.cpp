/*
 * Loads the installed and the downloaded content into two chains of providers, hands them out, and
 * swaps in new ones after an update or a change of the locale. Custom, Default and GetKnownItems
 * go through LoadOnce, which reads on the first request; ReloadCustom and FollowLocale lead to the
 * same Load. Reading happens under m_loading, while m_lock is held just for short looks at the
 * fields. Where both are taken, m_loading comes first. After Stop, what a load brings is thrown
 * away.
 */
#include "content_store.h"

#include "content_decorators.h"
#include "customizable_content.h"
#include "qon/create_instance.h"
#include "qon/exception.h"
#include "qon/trace.h"
#include "secure_content.h"

namespace bl::ipm {
namespace {

using qon::result_t;

constexpr const char* kSource = "ipm";

// Content for other versions of the product, whose records this one doesn't know, is not.
bool IsDamaged(IUpdatableSettingsService& reader, const std::u16string& path) {
  qon::anyptr_t description;
  const result_t result = reader.LoadFromXmlFile(path, description);
  return !qon::QON_SUCCEEDED(result) && result != qon::eMetaInformationNotFound;
}

}  // namespace

ContentStore::ContentStore(qon::IServiceLocator* locator, qon::ITracer* tracer,
                           qon::objptr_t<IProductEnvironment> environment,
                           qon::objptr_t<IIpmParametersConfigurator> parameters)
    : m_locator(locator),
      m_tracer(tracer),
      m_environment(std::move(environment)),
      m_parameters(std::move(parameters)) {}

ContentStore::Provider ContentStore::Custom() {
  LoadOnce();
  return qon::CopyUnder(m_lock, m_custom);
}

ContentStore::Provider ContentStore::Default() {
  LoadOnce();
  return qon::CopyUnder(m_lock, m_default);
}

void ContentStore::LoadOnce() {
  {
    std::scoped_lock lock(m_lock);
    if (m_isLoaded || m_isStopped) return;
  }
  Folders();  // while there are none, nothing has been tried
  std::scoped_lock loading(m_loading);
  {
    std::scoped_lock lock(m_lock);
    // Another thread may have loaded while this one waited for m_loading.
    if (m_isLoaded) return;
  }
  Load(Folders());
  std::scoped_lock lock(m_lock);
  // Set even if neither folder could be read: later requests do not try again, but ReloadCustom
  // and FollowLocale do.
  m_isLoaded = true;
}

// Each folder stands for itself: what is wrong with one does not hide the other. Whoever asks
// meanwhile gets the old content.
void ContentStore::Load(const ContentFolders& folders) {
  Provider standard = qon::CopyUnder(m_lock, m_default);
  // Installed content is read until that has succeeded once, and then kept whatever the locale;
  // the downloaded content is read anew each time.
  if (!standard) standard = TryLoad(folders, ContentOrigin::kInstalled).first;
  auto [custom, result] = TryLoad(folders, ContentOrigin::kDownloaded);
  if (!custom && standard) {
    QON_TRACE(m_tracer, 500)
        << "Failed to load custom IPM content (default content is available), err = "
        << qon::Hex(result);
  } else if (!custom) {
    QON_TRACE(m_tracer, 300) << "Failed to load IPM content, err = " << qon::Hex(result);
  }
  std::scoped_lock lock(m_lock);
  if (m_isStopped) return;
  // Of the callers, FollowLocale alone passes folders of another locale, so a plain reload leaves
  // the flags as they are. m_folders is set by now, since each caller has gone through Folders()
  // first.
  if (folders.Locale() != m_folders->Locale()) {
    m_isLocaleNew = true;
    m_isComplete = false;
  }
  m_folders = folders;
  // The old chains leave in locals that were declared before the lock, and so are let go after it
  // is released.
  std::swap(m_default, standard);
  std::swap(m_custom, custom);
}

std::pair<ContentStore::Provider, result_t> ContentStore::TryLoad(const ContentFolders& folders,
                                                                  ContentOrigin origin) {
  Provider content;
  const result_t result = qon::Guard(m_tracer.Get(), [&] {
    const bool isInstalled = origin == ContentOrigin::kInstalled;
    content = LoadChain(isInstalled ? folders.Default() : folders.Custom(), origin);
  });
  return {std::move(content), result};
}

ContentStore::Provider ContentStore::LoadChain(const std::u16string& folder, ContentOrigin origin) {
  SecureContent(folder, origin);
  qon::objptr_t<CustomizableContent> source;
  qon::RequireResult(
      m_tracer.Get(), kSource, 394,
      "qon::Object<ipm::CustomizableContent>::CreateInstance(GetServiceLocator(), cc.Ref())",
      qon::CreateInstance<CustomizableContent>(m_locator, source.Ref()));
  qon::RequireResult(m_tracer.Get(), kSource, 395, "cc->LoadResources(folder)",
                     source->LoadResources(folder));
  // Built from the inside out: each wraps the one before, so callers talk to
  // DisableShowContentDecorator, and the source lies innermost.
  Provider content = qon::MakeObject<ExpandContentUriAdaptor>(m_locator, source, origin);
  content = qon::MakeObject<EliminateContainerDecorator>(std::move(content));
  content = qon::MakeObject<QpxDecorator>(m_locator, std::move(content));
  return qon::MakeObject<DisableShowContentDecorator>(m_locator, std::move(content));
}

ContentFolders ContentStore::Folders() {
  {
    std::scoped_lock lock(m_lock);
    if (m_folders) return *m_folders;
  }
  // Asks the environment without m_lock. If two threads get here at once, the first result is kept
  // and both return it.
  const ContentFolders found = FindFolders();
  std::scoped_lock lock(m_lock);
  if (!m_folders) m_folders = found;
  return *m_folders;
}

ContentFolders ContentStore::FindFolders() {
  ContentLocale locale;
  qon::RequireResult(m_tracer.Get(), kSource, 306, "m_enviroment->GetLocale(m_locale)",
                     m_environment->GetLocale(locale));
  qon::variant_t storages;
  m_parameters->GetParameter(IpmParameter::kPbvFilesDirectory, storages);
  // Unless the parameter holds a text, the product's root takes its place.
  const auto* const folder = storages.GetIf<std::u16string>();
  return {Expand("%DataFolder%"), folder ? *folder : Expand("%ProductRoot%"), locale};
}

std::u16string ContentStore::Expand(const char* macro) {
  std::u16string value;
  const std::string expression =
      "m_enviroment->ExpandString(\"" + std::string(macro) + "\", productDataRoot)";
  qon::RequireResult(m_tracer.Get(), kSource, 422, expression.c_str(),
                     m_environment->ExpandString(std::string(macro), value));
  return value;
}

std::pair<ContentFolders, std::vector<ContentReference>> ContentStore::GetKnownItems() {
  LoadOnce();
  // Load sets both fields under one lock; copied under one lock, they belong to the same locale.
  std::unique_lock lock(m_lock);
  const Provider custom = m_custom;
  const ContentFolders folders = m_folders.value();
  lock.unlock();
  const std::u16string folder = folders.Custom();
  Response index;
  if (custom) {
    custom->GetIndex(index);
  } else {
    // There may be update packages alone, of which nothing can be shown.
    qon::objptr_t<CustomizableContent> source;
    if (qon::CreateInstance<CustomizableContent>(m_locator, source.Ref()) != qon::sOk) {
      return {folders, {}};
    }
    source->LoadResources(folder);
    source->GetIndex(index);
  }
  // What is damaged or gone is fetched again.
  const auto reader = qon::GetInterface<IUpdatableSettingsService>(m_locator);
  // The id is checked first, as DescriptionOf makes a path of it: "a/b" is dropped before a file
  // is looked for.
  std::erase_if(index.content, [&](const ContentReference& item) {
    return !IsSafeContentId(item.id) ||
           IsDamaged(*reader, ContentFolders::DescriptionOf(folder, item.id));
  });
  return {folders, index.content};
}

result_t ContentStore::ReloadCustom(const std::optional<ContentLocale>& completed) {
  std::scoped_lock loading(m_loading);
  {
    std::scoped_lock lock(m_lock);
    if (m_isStopped) return qon::eProhibited;
    if (!m_isLoaded) {
      QON_TRACE(m_tracer, 700) << "Postpone content reload (there were no content requests yet)";
      return qon::eInvalidState;
    }
  }
  QON_TRACE(m_tracer, 700) << "Unloading content ...";
  Load(Folders());
  QON_TRACE(m_tracer, 700) << "Content has been unloaded";
  std::scoped_lock lock(m_lock);
  const bool isComplete = completed == m_folders->Locale();
  // Raised at the first completion only. After a change from en-US to de-DE m_isComplete is false;
  // a reload with de-DE sets it and raises m_isLocaleNew, and a second one finds it true and
  // raises nothing. A reload with no locale, or still with en-US, completes nothing.
  if (isComplete && !std::exchange(m_isComplete, true)) m_isLocaleNew = true;
  return qon::sOk;
}

void ContentStore::FollowLocale() {
  ContentLocale present;
  const bool isKnown = qon::QON_SUCCEEDED(m_environment->GetLocale(present));
  if (!isKnown || present == Locale()) return;
  std::scoped_lock loading(m_loading);
  const ContentFolders folders = FindFolders();
  std::unique_lock lock(m_lock);
  if (folders.Locale() == m_folders->Locale()) return;  // somebody else was here before
  // Nothing has been read for the old locale, so the first request will simply use the new
  // folders, and no new locale is reported.
  if (!m_isLoaded) {
    m_folders = folders;
    return;
  }
  // Load locks m_lock itself, and that mutex is not recursive. m_loading is still held, so nobody
  // else replaces the folders in between.
  lock.unlock();
  Load(folders);
}

void ContentStore::Stop() {
  // Declared before the lock, so the chains are let go after it. Stop does not wait for a load in
  // progress: Load finds m_isStopped set and leaves the fields alone.
  Provider custom, standard;
  std::scoped_lock lock(m_lock);
  m_isStopped = true;
  std::swap(custom, m_custom);
  std::swap(standard, m_default);
}

}  // namespace bl::ipm
