/*
 * Reads the settings files of one folder into memory and answers requests for content by type and
 * locale from there. Loading follows the index or, failing that, a search; both ways end in the
 * same step, which checks a file, parses it and notes the types inside. Requests go through the
 * loaded files in the order of loading and leave the choice of items to the settings service.
 * Loading has to come first, since a request reads nothing from disk.
 */
#include "customizable_content.h"

#include "common/recursive_directory_walk.h"
#include "common/system_owned.h"
#include "common/wildcard.h"
#include "content_folders.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "qon/trace.h"
#include "qon/utf.h"

namespace bl::ipm {
namespace {

using qon::result_t;

constexpr const char* kSource = "customizable_content";
constexpr const char* kTag = "bl\tipm.content.source ";
// The folder of the content, those of its items, and one below.
constexpr std::uint32_t kSearchDepth = 3;

bool IsMetaFile(const qon::FindData& entry) {
  return entry.IsFile() && WildcardMatch(entry.name, u"meta*.xml");
}

// "C:\ipm\default" gives "default". The result points into `path`, so whoever keeps it must copy
// it.
std::u16string_view LastName(std::u16string_view path) {
  return path.substr(qon::filesystem::FindFolderPartEnd(path));
}

// Notes the type of each record in the tree, the branches as well as the leaves. Only settings
// have items to descend into; a null item adds nothing.
void CollectTypes(const qon::anyptr_t& content, std::set<qon::SerialId>& types) {
  if (!content) return;
  types.insert(content.Type()->serid);
  const auto* const branch = content.As<UpdatableSettings>();
  if (!branch) return;
  for (const qon::anyptr_t& item : branch->Items) CollectTypes(item, types);
}

}  // namespace

// The tracer may be missing, but the other three services may not: the constructor throws without
// them. The tracer comes first, as the checks below report to it.
CustomizableContent::CustomizableContent(qon::IServiceLocator* locator)
    : m_tracer(qon::TryGetInterface<qon::ITracer>(locator)) {
  qon::RequireResult(m_tracer.Get(), kSource, 35,
                     "qon::GetInterface(GetServiceLocator(), m_xmlStorageFactory.Ref())",
                     qon::GetInterface(locator, m_storages));
  qon::RequireResult(m_tracer.Get(), kSource, 36,
                     "qon::GetInterface(GetServiceLocator(), m_storageSerializer.Ref())",
                     qon::GetInterface(locator, m_serializer));
  qon::RequireResult(m_tracer.Get(), kSource, 37,
                     "qon::GetInterface(GetServiceLocator(), m_updatableSettingsService.Ref())",
                     qon::GetInterface(locator, m_settings));
}

// Meant for one call per object: a second one would add to the resources, not replace them. Single
// items that fail don't make this fail, but a folder that yields none at all is "not found", even
// with a good index.
result_t CustomizableContent::LoadResources(const std::u16string& folder) {
  return qon::Guard(m_tracer.Get(), [&] {
    if (LoadIndex(folder)) {
      LoadIndexedResources(folder);
    } else {
      SearchResources(folder);
    }
    if (m_resources.empty()) return qon::eNotFound;
    m_name = LastName(folder);
    return qon::sOk;
  });
}

bool CustomizableContent::LoadIndex(const std::u16string& folder) {
  const std::u16string path = ContentFolders::IndexOf(folder);
  // Has to come before the test for existence: an index that somebody else has put there then
  // counts as none, and the folder is searched instead.
  RemoveForeign(path);
  if (qon::filesystem::CheckExists(path) != qon::sOk) {
    QON_TRACE(m_tracer, 700) << kTag << "Load index " << path << ", file does not exists";
    return false;
  }
  qon::objptr_t<qon::IStorage> file;
  result_t result = m_storages->CreateXmlStorageFromFile(path, /*readOnly=*/true, file.Ref());
  if (qon::QON_SUCCEEDED(result)) result = m_serializer->Deserialize(file.Get(), m_index);
  QON_TRACE(m_tracer, 700) << kTag << "Load index " << path << ", result " << qon::Hex(result);
  // A broken index gives false just like a missing one, so either leads to the search.
  return qon::QON_SUCCEEDED(result);
}

void CustomizableContent::LoadIndexedResources(const std::u16string& folder) {
  QON_TRACE(m_tracer, 700) << kTag << "Loading " << m_index.content.size() << " resources..";
  // Views of the ids in `m_index`, which must not change while this is in use.
  std::set<std::string_view> loaded;
  for (const ContentReference& item : m_index.content) {
    // The id becomes part of a path, so one like "..\outside" would lead out of the folder.
    if (!IsSafeContentId(item.id)) {
      QON_TRACE(m_tracer, 300) << kTag << "No folder can have the name " << item.id;
    } else if (loaded.insert(item.id).second) {
      // An id that comes again is passed over, even if its first try failed: "b", "a", "b" loads
      // "b" and then "a". The index itself keeps all its entries, including those left out here.
      LoadResource(ContentFolders::DescriptionOf(folder, item.id));
    }
  }
  QON_TRACE(m_tracer, 700) << kTag << "Loading completed (" << m_resources.size() << " loaded)";
}

void CustomizableContent::SearchResources(const std::u16string& folder) {
  QON_TRACE(m_tracer, 700) << kTag << "Searching resources in " << folder;
  RecursiveDirectoryWalk walk;
  // The end of the walk and an error both stop the loop; what was found until then stays.
  for (result_t more = walk.Open(folder, kSearchDepth); more == qon::sOk; more = walk.Increment()) {
    if (!IsMetaFile(walk.Current())) continue;
    const std::u16string itemFolder = walk.CurrentDirectory();
    if (LoadResource(qon::filesystem::Join(itemFolder, walk.Current().name))) {
      // Builds the index that the folder lacks, from loaded items only, so that GetIndex has an
      // answer in this case, too.
      m_index.content.push_back({qon::ToUtf8(LastName(itemFolder)), {}});
    }
  }
  QON_TRACE(m_tracer, 700) << kTag << "Searching completed (" << m_resources.size() << " found)";
}

bool CustomizableContent::LoadResource(const std::u16string& path) {
  Resource resource{path, std::u16string(qon::filesystem::GetParentPath(path))};
  // Either one is reason enough: a file in a folder of somebody else is refused, and so is a file
  // of somebody else in a proper folder.
  if (IsForeign(resource.folder) || IsForeign(path)) {
    QON_TRACE(m_tracer, 300) << kTag << "Left out, as somebody else has added it: " << path;
    return false;
  }
  result_t result = m_settings->LoadFromXmlFile(path, resource.settings);
  if (qon::QON_SUCCEEDED(result)) {
    // Stands for "no record at all", so that the trace below has a number to show in that case.
    const qon::SerialId type = resource.settings ? resource.settings.Type()->serid : ~0u;
    // Other records can be parsed as well, an index for example. Only this type may be the root,
    // as the requests filter a tree of settings.
    if (type != UpdatableSettings::serid) {
      QON_TRACE(m_tracer, 300) << "bl\tCan not complete updatable settings"
                               << ", serid 0x" << std::hex << type;
      result = qon::eUnexpected;
    }
  }
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << kTag << "Loading for file " << path
                             << " error: " << qon::Hex(result);
    return false;
  }
  CollectTypes(resource.settings, resource.types);
  m_resources.push_back(std::move(resource));
  QON_TRACE(m_tracer, 700) << kTag << "Load resource " << path << " success";
  return true;
}

std::vector<qon::anyptr_t> CustomizableContent::GetItems(const Resource& resource,
                                                         qon::SerialId type,
                                                         const ContentLocale& locale,
                                                         std::uint32_t maximum) {
  QON_TRACE(m_tracer, 700) << "Looking in meta file: " << resource.path;
  // Its filters need not be asked then.
  if (!resource.types.contains(type)) return {};
  // A locale that is not valid UTF-8 finds nothing.
  const auto wideLocale = qon::TryFromUtf8(locale.Text());
  std::vector<qon::anyptr_t> items;
  const bool isFound = wideLocale && qon::QON_SUCCEEDED(m_settings->FilterContent(
                                         resource.settings, type, *wideLocale, items, maximum));
  // Items collected before a failure are dropped, so a file counts fully or not at all.
  return isFound ? items : std::vector<qon::anyptr_t>();
}

result_t CustomizableContent::GetContent(qon::SerialId type, const ContentLocale& locale,
                                         qon::anyptr_t& content, std::u16string& folder) {
  result_t result = qon::sFalse;
  // The first file with a fitting item wins, so the order of the index decides. If none has one,
  // the result is sFalse and the output stays untouched.
  for (const Resource& resource : m_resources) {
    const auto items = GetItems(resource, type, locale, 1);
    if (items.empty()) continue;
    content = items.front();
    folder = resource.folder;
    result = qon::sOk;
    break;
  }
  QON_TRACE(m_tracer, 700) << kTag << "Request serid " << qon::Hex(type) << ", locale "
                           << locale.Text() << ", source " << m_name << ", result "
                           << qon::Hex(result);
  return result;
}

result_t CustomizableContent::GetContentArray(qon::SerialId type, const ContentLocale& locale,
                                              std::vector<LocatedContent>& items) {
  for (const Resource& resource : m_resources) {
    // The highest number there is serves as "no limit". The list belongs to this loop, so its
    // items can be moved out.
    for (qon::anyptr_t& item : GetItems(resource, type, locale, ~0u)) {
      items.push_back({std::move(item), resource.folder});
    }
  }
  // Counts what the caller already had in the list, too, since items are appended.
  QON_TRACE(m_tracer, 700) << kTag << "Request serid " << qon::Hex(type) << ", locale "
                           << locale.Text() << ", source " << m_name << ", found " << items.size();
  return qon::sOk;
}

}  // namespace bl::ipm
