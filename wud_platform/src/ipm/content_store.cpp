#include "content_store.h"

#include "content_decorators.h"
#include "customizable_content.h"
#include "expand_content_uri_adaptor.h"
#include "qon/create_instance.h"
#include "qon/exception.h"
#include "qon/trace.h"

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
  return Get(m_custom);
}

ContentStore::Provider ContentStore::Default() {
  LoadOnce();
  return Get(m_default);
}

ContentStore::Provider ContentStore::Get(const Provider& content) {
  std::scoped_lock lock(m_lock);
  return content;
}

void ContentStore::Set(Provider& content, Provider loaded) {
  std::scoped_lock lock(m_lock);
  if (!m_isStopped) std::swap(content, loaded);
}

void ContentStore::LoadOnce() {
  {
    std::scoped_lock lock(m_lock);
    if (m_isLoaded || m_isStopped) return;
  }
  GetPlace();  // while there is none, nothing has been tried
  std::scoped_lock loading(m_loading);
  {
    std::scoped_lock lock(m_lock);
    if (m_isLoaded) return;
  }
  Load();
  std::scoped_lock lock(m_lock);
  m_isLoaded = true;
}

// Each folder stands for itself: what is wrong with one does not hide the other.
void ContentStore::Load() {
  if (!Get(m_default)) Set(m_default, TryLoad(&ContentFolders::Default).first);
  auto [custom, result] = TryLoad(&ContentFolders::Custom);
  if (!custom && Get(m_default)) {
    QON_TRACE(m_tracer, 500)
        << "Failed to load custom IPM content (default content is available), err = "
        << qon::Hex(result);
  } else if (!custom) {
    QON_TRACE(m_tracer, 300) << "Failed to load IPM content, err = " << qon::Hex(result);
  }
  Set(m_custom, std::move(custom));
  std::scoped_lock lock(m_lock);
  m_isBetweenLocales = false;
}

std::pair<ContentStore::Provider, result_t> ContentStore::TryLoad(
    std::u16string (ContentFolders::*folder)() const) {
  Provider content;
  const result_t result =
      qon::Guard(m_tracer.Get(), [&] { content = LoadChain((Folders().*folder)()); });
  return {std::move(content), result};
}

ContentStore::Provider ContentStore::LoadChain(const std::u16string& folder) {
  qon::objptr_t<CustomizableContent> source;
  qon::RequireResult(
      m_tracer.Get(), kSource, 394,
      "qon::Object<ipm::CustomizableContent>::CreateInstance(GetServiceLocator(), cc.Ref())",
      qon::CreateInstance<CustomizableContent>(m_locator, source.Ref()));
  qon::RequireResult(m_tracer.Get(), kSource, 395, "cc->LoadResources(folder)",
                     source->LoadResources(folder));
  Provider content = qon::MakeObject<ExpandContentUriAdaptor>(m_locator, source);
  content = qon::MakeObject<EliminateContainerDecorator>(std::move(content));
  content = qon::MakeObject<QpxDecorator>(m_locator, std::move(content));
  return qon::MakeObject<DisableShowContentDecorator>(m_locator, std::move(content));
}

ContentStore::Place ContentStore::GetPlace() {
  {
    std::scoped_lock lock(m_lock);
    if (m_place) return *m_place;
  }
  const Place place = FindPlace();
  std::scoped_lock lock(m_lock);
  if (!m_place) m_place = place;
  return *m_place;
}

ContentStore::Place ContentStore::FindPlace() {
  Place place;
  qon::RequireResult(m_tracer.Get(), kSource, 306, "m_enviroment->GetLocale(m_locale)",
                     m_environment->GetLocale(place.locale));
  qon::variant_t storages;
  m_parameters->GetParameter(IpmParameter::kPbvFilesDirectory, storages);
  const auto* const folder = storages.GetIf<std::u16string>();
  place.folders = ContentFolders(Expand("%DataFolder%"), folder ? *folder : Expand("%ProductRoot%"),
                                 place.locale);
  return place;
}

std::u16string ContentStore::Expand(const char* macro) {
  std::u16string value;
  const std::string expression =
      "m_enviroment->ExpandString(\"" + std::string(macro) + "\", productDataRoot)";
  qon::RequireResult(m_tracer.Get(), kSource, 422, expression.c_str(),
                     m_environment->ExpandString(std::string(macro), value));
  return value;
}

std::vector<ContentReference> ContentStore::GetKnownItems() {
  const std::u16string folder = Folders().Custom();
  Response index;
  if (const Provider custom = Custom()) {
    custom->GetIndex(index);
  } else {
    // The locale may have been changed to one for which there is content from earlier times. There
    // may also be update packages alone, of which nothing can be shown.
    qon::objptr_t<CustomizableContent> source;
    if (qon::CreateInstance<CustomizableContent>(m_locator, source.Ref()) != qon::sOk) return {};
    source->LoadResources(folder);
    source->GetIndex(index);
  }
  // What is damaged or gone is fetched again.
  const auto reader = qon::GetInterface<IUpdatableSettingsService>(m_locator);
  std::erase_if(index.content, [&](const ContentReference& item) {
    return !IsSafeContentId(item.id) ||
           IsDamaged(*reader, ContentFolders::DescriptionOf(folder, item.id));
  });
  return index.content;
}

result_t ContentStore::ReloadCustom(bool isComplete) {
  std::scoped_lock loading(m_loading);
  {
    std::scoped_lock lock(m_lock);
    if (m_isStopped) return qon::eProhibited;
    if (!m_isLoaded) {
      QON_TRACE(m_tracer, 700) << "Postpone content reload (there were no content requests yet)";
      return qon::eInvalidState;
    }
  }
  // Whoever asks meanwhile gets the old content.
  QON_TRACE(m_tracer, 700) << "Unloading content ...";
  Load();
  QON_TRACE(m_tracer, 700) << "Content has been unloaded";
  std::scoped_lock lock(m_lock);
  if (isComplete && !std::exchange(m_isComplete, true)) m_isLocaleNew = true;
  return qon::sOk;
}

result_t ContentStore::ChangeLocale() {
  std::scoped_lock loading(m_loading);
  return qon::Guard(m_tracer.Get(), [&] {
    const Place place = FindPlace();
    Provider custom, standard;  // let go outside the lock
    std::scoped_lock lock(m_lock);
    m_place = place;
    std::swap(custom, m_custom);
    std::swap(standard, m_default);
    m_isBetweenLocales = m_isLocaleNew = m_isLoaded;
    m_isComplete = !m_isLoaded;
  });
}

void ContentStore::FollowLocale() {
  ContentLocale present;
  const bool isKnown = qon::QON_SUCCEEDED(m_environment->GetLocale(present));
  if (isKnown && present != Locale()) ChangeLocale();
}

void ContentStore::Stop() {
  Provider custom, standard;
  std::scoped_lock lock(m_lock);
  m_isStopped = true;
  std::swap(custom, m_custom);
  std::swap(standard, m_default);
}

bool ContentStore::IsStopped() const {
  std::scoped_lock lock(m_lock);
  return m_isStopped;
}

bool ContentStore::IsThere() const {
  std::scoped_lock lock(m_lock);
  return !m_isStopped && !m_isBetweenLocales;
}

bool ContentStore::IsComplete() const {
  std::scoped_lock lock(m_lock);
  return m_isComplete;
}

bool ContentStore::TakeNewLocale() {
  std::scoped_lock lock(m_lock);
  return !m_isBetweenLocales && std::exchange(m_isLocaleNew, false);
}

}  // namespace bl::ipm
