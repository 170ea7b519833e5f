#include "integrity_control_warmer.h"

#include <set>

#include "common/auto_switch_user.h"
#include "common/wildcard.h"
#include "platform/windows/folders.h"
#include "qon/filesystem.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/orvik/browser_path.h"

namespace bl {

const LogicConstructor kConstructor =
    Constructs<IntegrityControlWarmer, IPersistentStorage>(0xCAF11846);

namespace {

using qon::filesystem::CheckExists;

constexpr const char* kSource = "integrity_control_warmer";

bool HasWildcards(std::u16string_view text) { return text.find_first_of(u"*?") != text.npos; }

void ReplaceAll(std::u16string& text, std::u16string_view from, const std::u16string& to) {
  for (std::size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) {
    text.replace(at, from.size(), to);
  }
}

// "C:\", or the root of a network share.
std::u16string GetRoot(std::u16string_view path) {
  if (path.size() >= 2 && path[1] == u':') return std::u16string(path.substr(0, 2)) + u'\\';
  if (!path.starts_with(u"\\\\")) return {};
  const std::size_t server = path.find(u'\\', 2);
  return std::u16string(
      path.substr(0, server == path.npos ? server : path.find(u'\\', server + 1)));
}

}  // namespace

IntegrityControlWarmer::IntegrityControlWarmer(LogicEnvironment& environment,
                                               const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "IntegrityControlWarmer"),
      m_isComplete(storage, "IntegrityControlWarmer", "IsWarmUpComplete") {
  Connect(Signals().OnPostOsUpgrade, &IntegrityControlWarmer::OnPostOsUpgrade);
  Connect(Signals().OnStartupDelayed, &IntegrityControlWarmer::OnDelayedStartup);
  Connect(Signals().OnStop, &IntegrityControlWarmer::OnGoingToStop);
}

void IntegrityControlWarmer::OnPostOsUpgrade() {
  QON_TRACE(Tracer(), 700) << "OnPostOsUpgrade";
  m_isComplete.Set(false);
}

void IntegrityControlWarmer::OnDelayedStartup() {
  if (m_isComplete.Get()) {
    QON_TRACE(Tracer(), 700) << "Skipping warm up 'cause it has been completed already";
    return;
  }
  StartWarmUp();
}

// Without the list of files nothing is begun: the drives would be walked anew at each start.
void IntegrityControlWarmer::StartWarmUp() {
  FilePatterns filePatterns;
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), filePatterns), kSource, 67);
  const auto processor = std::make_shared<Processor>(GetServiceLocator());
  {
    std::scoped_lock lock(Lock());
    if (IsStopping()) {
      QON_TRACE(Tracer(), 700) << "Warming up cancelled: Service is stopping";
      return;
    }
    if (m_processor) {
      QON_TRACE(Tracer(), 700) << "Warming up goes on already";
      return;
    }
    m_processor = processor;
  }
  FireAsync([this, processor, filePatterns] {
    Guard([&] { WarmUp(*processor, filePatterns); });
    std::scoped_lock lock(Lock());
    m_processor = nullptr;
  });
}

void IntegrityControlWarmer::OnGoingToStop() {
  QON_TRACE(Tracer(), 700) << "On going to stop";
  auto processor = qon::TakeUnder(Lock(), m_processor);
  if (processor) processor->Stop();
}

void IntegrityControlWarmer::WarmUp(Processor& processor, const FilePatterns& filePatterns) {
  QON_TRACE(Tracer(), 700) << "Start warming up..";
  WarmUpBrowserDrives(processor);
  WarmUpFiles(processor, filePatterns);
  if (processor.IsStopped()) {
    QON_TRACE(Tracer(), 700) << "Warming up was interrupted.";
    return;
  }
  m_isComplete.Set(true);
  QON_TRACE(Tracer(), 700) << "Warming up is complete.";
}

void IntegrityControlWarmer::WarmUpBrowserDrives(Processor& processor) {
  std::set<std::u16string> roots;
  for (const std::uint32_t view : {0, 1}) {
    for (const auto browser : {orvik::kInternetExplorer, orvik::kChrome, orvik::kFirefox}) {
      const std::u16string root = GetRoot(orvik::GetBrowserExecutablePath(
          GetServiceLocator(), AutoSwitchUser::kNobody, browser, view));
      if (!root.empty() && CheckExists(root) == qon::sOk) roots.insert(root);
    }
  }
  for (const std::u16string& root : roots) WarmUpFolder(processor, root);
}

void IntegrityControlWarmer::WarmUpFolder(Processor& processor, const std::u16string& folder) {
  if (processor.IsStopped()) return;
  Guard([&] {
    QON_TRACE(Tracer(), 700) << "Warming up folder " << folder;
    processor.ProcessFolder(folder);
    QON_TRACE(Tracer(), 700) << "Folder " << folder << " warm up is complete";
  });
}

void IntegrityControlWarmer::WarmUpFiles(Processor& processor, const FilePatterns& filePatterns) {
  Paths patterns;
  qon::CheckResult(filePatterns->GetPatterns(patterns), kSource, 204);
  std::set<std::u16string> warm;
  for (const std::u16string& pattern : patterns) {
    for (std::u16string& file : ExpandFilePattern(pattern)) {
      qon::filesystem::ToLowerInPlace(file);
      if (warm.insert(file).second) WarmUpFile(processor, file);
    }
  }
}

void IntegrityControlWarmer::WarmUpFile(Processor& processor, const std::u16string& path) {
  if (processor.IsStopped()) return;
  Guard([&] {
    QON_TRACE(Tracer(), 700) << "Warming up file " << path;
    processor.ProcessFile(path);
  });
}

IntegrityControlWarmer::Paths IntegrityControlWarmer::ExpandFilePattern(
    const std::u16string& pattern) const {
  Paths files;
  const std::u16string path = ExpandSystemDirMacros(pattern);
  if (path.empty()) {
    QON_TRACE(Tracer(), 300) << "Failed to expand " << pattern;
  } else if (HasWildcards(path)) {
    const std::size_t root = qon::filesystem::FindFolderPartEnd(
        std::u16string_view(path).substr(0, path.find_first_of(u"*?")));
    const std::u16string folder(qon::filesystem::GetParentPath(path.substr(0, root) + u'*'));
    QON_TRACE(Tracer(), 700) << "looking for files with pattern '" << path << " in " << folder;
    SearchPatternSegments(folder, std::u16string_view(path).substr(root), files);
  } else if (CheckExists(path) == qon::sOk) {
    QON_TRACE(Tracer(), 700) << "Found file: " << path;
    files.push_back(path);
  } else {
    QON_TRACE(Tracer(), 600) << "File " << path << " was not found";
  }
  return files;
}

std::u16string IntegrityControlWarmer::ExpandSystemDirMacros(std::u16string pattern) const {
  ReplaceAll(pattern, u"%systemx86dir%", windows::SHGetFolderPath(windows::CSIDL_SYSTEMX86));
  ReplaceAll(pattern, u"%systemdir%", windows::SHGetFolderPath(windows::CSIDL_SYSTEM));
  return pattern.find(u'%') == pattern.npos ? pattern : ExpandEnvironmentString(pattern);
}

void IntegrityControlWarmer::SearchPatternSegments(const std::u16string& path,
                                                   std::u16string_view segments,
                                                   Paths& files) const {
  if (segments.empty()) {
    if (CheckExists(path) == qon::sOk) {
      QON_TRACE(Tracer(), 700) << "Found file " << path;
      files.push_back(path);
    } else {
      QON_TRACE(Tracer(), 700) << "File " << path << " was not found";
    }
    return;
  }
  const std::size_t end = segments.find_first_of(u"\\/");
  const std::u16string_view segment = segments.substr(0, end);
  const std::u16string_view others = end == segments.npos ? u"" : segments.substr(end + 1);
  if (!HasWildcards(segment)) {
    return SearchPatternSegments(qon::filesystem::Join(path, segment), others, files);
  }
  qon::FileFind search;
  result_t more = search.Open(path);
  if (!qon::QON_SUCCEEDED(more)) {
    QON_TRACE(Tracer(), 300) << "Failed to open folder " << path << ", err = " << qon::Hex(more);
  }
  for (; more == qon::sOk; more = search.Next()) {
    if (!WildcardMatch(search.GetName(), segment)) continue;
    SearchPatternSegments(qon::filesystem::Join(path, search.GetName()), others, files);
  }
}

}  // namespace bl
