/*
 * Keeps track of which group each program was put in, as a sorted set of name and group id.
 * GetProgramPlaces collects the pairs from settings, NotePlaces merges new ones into those noted
 * before, and StoreProgramPlaces and LoadProgramPlaces carry the set to and from a text file. The
 * writer and AddLine have to agree on the form of a line.
 */
#include "program_places.h"

#include <charconv>

#include "common/hips_tree.h"
#include "common/own_folder.h"
#include "common/system_owned.h"
#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/utf.h"

namespace bl::hips {
namespace {

constexpr std::uint64_t kMaximumSize = 16 << 20;

// "12 a b.exe" gives id 12 and the name "a b.exe": only the first space separates. A line without
// a leading number that fits 32 bits, without the space or with a name that does not convert is
// skipped.
void AddLine(std::string_view line, ProgramPlaces& places) {
  std::uint32_t id = 0;
  const auto [end, error] = std::from_chars(line.data(), line.data() + line.size(), id);
  const std::string_view rest = line.substr(end - line.data());
  if (error != std::errc() || !rest.starts_with(' ')) return;
  if (const auto name = qon::TryFromUtf8(rest.substr(1))) places.emplace(*name, id);
}

}  // namespace

ProgramPlaces GetProgramPlaces(const tessel::CHipsSettings& settings) {
  ProgramPlaces places;
  WalkBelow(settings.applications, [&](const tessel::HipsApplication& application) {
    if (!(application.id & application.kGroup)) {
      places.emplace(application.name, application.parentId);
    }
    return true;
  });
  return places;
}

std::size_t CountPlaces(const ProgramPlaces& places, const std::u16string& program) {
  // Pairs are sorted by name, then id, and 0 is the lowest id, so this finds the program's first
  // place.
  auto place = places.lower_bound({program, 0});
  std::size_t count = 0;
  for (; place != places.end() && place->first == program; ++place) ++count;
  return count;
}

ProgramPlaces NotePlaces(const ProgramPlaces& former, const ProgramPlaces& ofMaker,
                         const ProgramPlaces& inForce) {
  // With a in group 1 before and in 2 now, changed holds (a, 2) and the old (a, 1) is dropped from
  // noted. If a still stands in 1, that place is noted again beside 2; if it stands in 3, which
  // former does not have, only 2 is noted.
  ProgramPlaces changed = ofMaker;
  std::erase_if(changed, [&](const auto& place) { return former.contains(place); });
  ProgramPlaces noted = former;
  std::erase_if(noted, [&](const auto& place) { return CountPlaces(changed, place.first) != 0; });
  for (const auto& place : inForce) {
    const bool isUsers = CountPlaces(former, place.first) != 0 && !former.contains(place);
    if (CountPlaces(changed, place.first) != 0 && !isUsers) noted.insert(place);
  }
  noted.merge(changed);
  return noted;
}

ProgramPlaces LoadProgramPlaces(const std::u16string& path) {
  RemoveForeign(path);
  CloseToOthers(path);  // older versions have left one that anybody may open
  const auto text = ReadSystemOwned(path, kMaximumSize);
  // The error code is read straight after the failed read, before another call can replace it.
  // Other failures end in an empty set.
  if (!text && windows::GetLastError() == windows::ERROR_SHARING_VIOLATION && !IsForeign(path)) {
    throw qon::ResultCodeException("program_places", 0, qon::eLocked);
  }
  ProgramPlaces places;
  for (std::string_view rest = text ? *text : std::string_view(); !rest.empty();) {
    const std::string_view line = rest.substr(0, rest.find('\n'));
    AddLine(line, places);
    // The 1 skips the line break; the minimum covers a last line that has none.
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
  }
  return places;
}

qon::result_t StoreProgramPlaces(const std::u16string& path, const ProgramPlaces& places) {
  std::string text;
  for (const auto& [name, id] : places) {
    text += std::to_string(id) + ' ' + qon::ToUtf8(name) + '\n';
  }
  MakeOwnFolder(std::u16string(qon::filesystem::GetParentPath(path)));
  if (WriteClosedToOthers(path, text)) return qon::sOk;
  return qon::Win32ErrorToResult(windows::GetLastError());
}

}  // namespace bl::hips
