#include "startup_task_data.h"

#include <map>

#include "common/system_owned.h"
#include "platform/tessel/records/profile.h"
#include "platform/tessel/records/task_settings.h"
#include "platform/tessel/task_manager.h"
#include "platform/tessel/task_names.h"
#include "platform/windows/file.h"
#include "platform/windows/text_case.h"
#include "qon/filesystem.h"
#include "wud_platform/bl/retried_step.h"
#include "wud_platform/bl/text_scanner.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl {
namespace {

using tessel::profile::kAntiSpam;
using tessel::profile::kMailMonitoring;

// List files are UTF-16 texts; an odd last byte belongs to no unit. Users may add some there.
std::u16string ReadText(const std::u16string& path) {
  RemoveForeign(path);
  const auto bytes = ReadSystemOwned(path);
  std::u16string text(bytes ? bytes->size() / 2 : 0, u'\0');
  if (!text.empty()) std::memcpy(text.data(), bytes->data(), 2 * text.size());
  return text;
}

std::vector<std::u16string> FindFiles(LogicEnvironment& environment, const char16_t* pattern) {
  std::u16string expanded;
  if (!qon::QON_SUCCEEDED(environment.GetEnvironment()->Expand(pattern, expanded))) return {};
  std::vector<std::u16string> files;
  windows::FileSearch search;
  windows::EntryData data;
  for (bool found = search.FindFirst(expanded, data); found; found = search.FindNext(data)) {
    if (data.attributes & windows::FILE_ATTRIBUTE_DIRECTORY) continue;
    files.push_back(qon::filesystem::Join(qon::filesystem::GetParentPath(expanded), data.name));
  }
  return files;
}

// A line holds one or two numbers and a text.
template <class Entry>
using ReadEntry = Entry (*)(std::u16string_view line);

std::uint32_t TakeNumber(std::u16string_view& line) {
  SkipToNumber(line);
  return static_cast<std::uint32_t>(TakeInteger(line));
}

std::u16string TakeText(std::u16string_view& line) {
  SkipBlanks(line);
  return std::u16string(line);
}

tessel::cMask ReadMask(std::u16string_view line) {
  tessel::cMask mask;
  mask.value = TakeNumber(line);
  mask.text = TakeText(line);
  return mask;
}

tessel::cAntiSpamAddress ReadWeightedAddress(std::u16string_view line) {
  tessel::cAntiSpamAddress address;
  address.fromList = 1;
  address.weight = TakeNumber(line);
  address.text = TakeText(line);
  return address;
}

tessel::cAntiSpamAddress ReadAddress(std::u16string_view line) {
  const std::uint32_t value = TakeNumber(line);
  tessel::cAntiSpamAddress address = ReadWeightedAddress(line);
  address.value = value;
  return address;
}

// Entries are told apart by their texts: the first one stays, so what the user has set wins. The
// result is in the order of the texts.
template <class Entry>
void MergeList(std::vector<Entry>& list, LogicEnvironment& environment, const char16_t* pattern,
               ReadEntry<Entry> read) {
  std::map<std::u16string, Entry> entries;
  for (Entry& entry : list) entries.try_emplace(entry.text, entry);
  for (const std::u16string& file : FindFiles(environment, pattern)) {
    const std::u16string text = ReadText(file);
    for (std::u16string_view rest = text; const auto line = TakeLine(rest);) {
      Entry entry = read(*line);
      if (!entry.text.empty()) entries.try_emplace(entry.text, std::move(entry));
    }
  }
  list.clear();
  for (auto& [text, entry] : entries) list.push_back(std::move(entry));
}

void Merge(tessel::cAntiSpamSettings& settings, LogicEnvironment& environment) {
  MergeList(settings.blackList, environment, u"%Data%\\asbl*.dat", &ReadAddress);
  MergeList(settings.whiteList, environment, u"%Data%\\asol*.dat", &ReadWeightedAddress);
}

void Merge(tessel::cMailMonitoringSettings& settings, LogicEnvironment& environment) {
  MergeList(settings.masks, environment, u"%Data%\\mask_list.dat", &ReadMask);
}

void ResetScripts(tessel::cVulnerabilitiesScanSettings& settings) {
  settings.scripts.clear();
  const auto add = [&](const char16_t* name, std::uint32_t count) {
    for (std::uint32_t index = 1; index <= count; ++index) {
      settings.scripts.push_back({name, index});
    }
  };
  add(u"tsw.ohv", 64);
  add(u"bt.ohv", 26);
}

// A task that does not exist is left out.
template <class Settings, class Update>
qon::result_t UpdateTask(LogicEnvironment& environment, const tessel::ProfileName& task,
                         const Update& update) {
  tessel::ITaskManager& tasks = environment.GetTM();
  Settings settings;
  qon::result_t result = tasks.GetProfileInfo(task, settings);
  if (qon::QON_SUCCEEDED(result)) {
    update(settings);
    result = tasks.SetProfileInfo(task, settings);
  }
  return IsRefused(result) ? result : qon::sOk;
}

qon::result_t InitOHVScanVulnerabilities(LogicEnvironment& environment) {
  const qon::result_t result = UpdateTask<tessel::cVulnerabilitiesScanSettings>(
      environment, tessel::profile::kSystemCheck, &ResetScripts);
  if (!qon::QON_SUCCEEDED(result)) {
    TraceFormatted(nullptr, 300, BL_TRACE_TAG "InitOHVScanVulnerabilities, err = %terr", result);
  }
  return result;
}

}  // namespace

std::map<std::string, RetriedStep::Step> PrepareStartupTaskData(LogicEnvironment& environment) {
  const auto merge = [&](auto& settings) { Merge(settings, environment); };
  return {
      {"anti-spam",
       [&environment, merge] {
         return UpdateTask<tessel::cAntiSpamSettings>(environment, kAntiSpam, merge);
       }},
      {"mail",
       [&environment, merge] {
         return UpdateTask<tessel::cMailMonitoringSettings>(environment, kMailMonitoring, merge);
       }},
      {"vulnerabilities", [&environment] { return InitOHVScanVulnerabilities(environment); }},
  };
}

void CustomizeTaskDefaults(const std::string& task, qon::RecordRef settings,
                           LogicEnvironment& environment) {
  if (auto* mail = settings.As<tessel::cMailMonitoringSettings>()) {
    Merge(*mail, environment);
  } else if (auto* antiSpam = settings.As<tessel::cAntiSpamSettings>()) {
    Merge(*antiSpam, environment);
  } else if (auto* scan = settings.As<tessel::cVulnerabilitiesScanSettings>()) {
    if (windows::EqualNoCase(qon::FromUtf8(task), qon::FromUtf8(tessel::profile::kSystemCheck))) {
      ResetScripts(*scan);
    }
  }
}

}  // namespace bl
