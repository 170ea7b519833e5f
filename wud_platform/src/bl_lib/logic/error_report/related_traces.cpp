/*
 * Dumps and traces are matched by what their names and creation times say. SelectRelatedTraces
 * first boils the dumps down to one entry per process and the time of the latest blue screen, then
 * sorts the traces by component and time and lets each crash mark those it needs. Marks are kept
 * by position in the given list, so a trace that several crashes want comes out once and the
 * list's order stays. Files whose names do not fit the pattern take no part, except blue screens,
 * of which only the time counts.
 */
#include "related_traces.h"

#include <algorithm>
#include <map>

#include "platform/windows/text_case.h"
#include "qon/filesystem.h"

namespace bl {
namespace {

// Takes digits off the front of a text, and the character that has to follow them.
bool TakeDigits(std::u16string_view& text, char16_t end, std::u16string_view* digits = nullptr) {
  // When nothing but digits is left, find_first_not_of gives npos, which min turns into the size;
  // such digits have no character behind them and fail.
  const std::size_t count = std::min(text.find_first_not_of(u"0123456789"), text.size());
  if (count == 0 || count == text.size() || text[count] != end) return false;
  if (digits) *digits = text.substr(0, count);
  text.remove_prefix(count + 1);
  return true;
}

bool TakeUpTo(std::u16string_view& text, char16_t end) {
  const std::size_t at = text.find(end);
  if (at == 0 || at == text.npos) return false;
  text.remove_prefix(at + 1);
  return true;
}

bool StartsWithDigit(std::u16string_view text) {
  return !text.empty() && text[0] >= u'0' && text[0] <= u'9';
}

std::optional<std::uint32_t> ToNumber(std::u16string_view digits) {
  std::uint64_t number = 0;
  for (const char16_t digit : digits) {
    number = number * 10 + (digit - u'0');
    // Checking after each digit keeps number far below the range of 64 bits however many digits
    // come: 4294967295 passes, 4294967296 gives nothing, and 088 is 88.
    if (number > 0xFFFFFFFF) return {};
  }
  return static_cast<std::uint32_t>(number);
}

// The crashes of one process.
struct Crash {
  std::u16string component;  // of the first dump
  qon::FileTime time;        // of the last one
};

struct CrashIndex {
  explicit CrashIndex(const ReportFiles& dumps) {
    for (const ReportFileRecord& dump : dumps) {
      if (dump.kind == ReportFileKind::kBlueScreen) {
        blueScreen = std::max(blueScreen.value_or(0), dump.creationTime);
      } else if (dump.kind == ReportFileKind::kDump) {
        AddProcess(dump);
      }
    }
  }
  void AddProcess(const ReportFileRecord& dump) {
    const auto origin = GetReportFileOrigin(dump.path);
    if (!origin) return;
    // try_emplace leaves an entry that is there already untouched, so the first dump's component
    // stays, while the time moves on to the latest dump's.
    Crash& crash =
        processes.try_emplace(origin->processId, Crash{origin->component, 0}).first->second;
    crash.time = std::max(crash.time, dump.creationTime);
  }

  std::map<std::uint32_t, Crash> processes;
  std::optional<qon::FileTime> blueScreen;
};

struct Trace {
  qon::FileTime time;
  std::size_t position;  // among all traces
  std::uint32_t processId;

  // Of equal times the first in the list comes last.
  friend bool operator<(const Trace& a, const Trace& b) {
    // Among several traces with the same latest time, std::prev in SelectFor thereby gets the one
    // listed first.
    return a.time != b.time ? a.time < b.time : a.position > b.position;
  }
};

class TraceSelection {
 public:
  explicit TraceSelection(const ReportFiles& traces) : m_isSelected(traces.size()) {
    for (std::size_t i = 0; i < traces.size(); ++i) {
      const auto origin = GetReportFileOrigin(traces[i].path);
      if (!origin) continue;
      m_components[origin->component].push_back({traces[i].creationTime, i, origin->processId});
    }
    for (auto& [component, sorted] : m_components) std::sort(sorted.begin(), sorted.end());
  }

  void SelectFor(std::uint32_t processId, const Crash& crash) {
    for (const auto& [component, traces] : m_components) {
      // The crashed component gives all traces of the process, whatever their time. Another one
      // gives the trace in front of the first that is not earlier than the crash: with traces at
      // 10, 20 and 30 and a crash at 30, that is the one at 20.
      if (component == crash.component) {
        SelectProcess(traces, processId);
      } else if (const auto after = FindFrom(traces, crash.time); after != traces.begin()) {
        m_isSelected[std::prev(after)->position] = true;
      }
    }
  }
  void SelectUpTo(qon::FileTime time) {
    for (const auto& [component, traces] : m_components) {
      for (const Trace& trace : traces) {
        if (trace.time <= time) m_isSelected[trace.position] = true;
      }
    }
  }
  bool IsSelected(std::size_t position) const { return m_isSelected[position]; }

 private:
  using Traces = std::vector<Trace>;

  static Traces::const_iterator FindFrom(const Traces& traces, qon::FileTime time) {
    return std::partition_point(traces.begin(), traces.end(),
                                [time](const Trace& trace) { return trace.time < time; });
  }
  void SelectProcess(const Traces& traces, std::uint32_t processId) {
    for (const Trace& trace : traces) {
      if (trace.processId == processId) m_isSelected[trace.position] = true;
    }
  }

  std::map<std::u16string, Traces> m_components;  // by time
  std::vector<bool> m_isSelected;
};

// Leaves what stands behind the process.
std::optional<std::uint32_t> TakeProcessId(std::u16string_view& path) {
  std::u16string_view digits;
  // For QIV.16.0.1.596c_05.03_14.07_1234.GUI.FULL.dmp the steps drop QIV, then 16, 0 and 1, then
  // 596c up to the underscore, then 05, 03, 14 and 07, and keep 1234; GUI.FULL.dmp is left in
  // path.
  const bool fits = TakeUpTo(path, u'.') && TakeDigits(path, u'.') && TakeDigits(path, u'.') &&
                    TakeDigits(path, u'.') && StartsWithDigit(path) && TakeUpTo(path, u'_') &&
                    TakeDigits(path, u'.') && TakeDigits(path, u'_') && TakeDigits(path, u'.') &&
                    TakeDigits(path, u'_') && TakeDigits(path, u'.', &digits) && path.size() >= 3;
  return fits ? ToNumber(digits) : std::nullopt;
}

}  // namespace

std::optional<ReportFileOrigin> GetReportFileOrigin(std::u16string_view path) {
  const auto processId = TakeProcessId(path);
  if (!processId) return {};
  return ReportFileOrigin{*processId, windows::ToLowerCopy(path.substr(0, 3))};
}

std::u16string_view GetReportFileEnding(std::u16string_view path) {
  std::u16string_view name = path.substr(qon::filesystem::FindFolderPartEnd(path));
  // A failed attempt may have cut off part of name already, so it is returned only on success. It
  // points into the caller's text, which has to outlive it.
  return TakeProcessId(name) ? name : std::u16string_view();
}

ReportFiles SelectRelatedTraces(const ReportFiles& dumps, const ReportFiles& traces) {
  const CrashIndex crashes(dumps);
  TraceSelection selection(traces);
  for (const auto& [processId, crash] : crashes.processes) selection.SelectFor(processId, crash);
  if (crashes.blueScreen) selection.SelectUpTo(*crashes.blueScreen);
  ReportFiles related;
  for (std::size_t i = 0; i < traces.size(); ++i) {
    if (selection.IsSelected(i)) related.push_back(traces[i]);
  }
  return related;
}

}  // namespace bl
