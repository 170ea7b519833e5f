// Packs what is to be sent: a crash's dumps, with the traces and the description of the machine, or
// everything together.
#pragma once

#include <functional>

#include "common/support_environment.h"
#include "platform/qon/service_locator.h"
#include "report_sending.h"

namespace bl {

// Their paths, as far as there was something to pack.
struct ReportArchives {
  std::u16string log;
  std::u16string dump;
  std::u16string blueScreen;
};

class ReportPacker {
 public:
  using IsStopped = std::function<bool()>;
  using Progress = std::function<void(SendingStage stage, std::uint64_t percent)>;

  // Works on the files of the settings. What it is given must live as long.
  ReportPacker(qon::IServiceLocator* locator, SendSettings& settings, IsStopped isStopped,
               Progress progress);

  const SupportEnvironment& Environment() const { return m_environment; }

  // Describes the machine, and packs that, too.
  void AddSystemInformation();
  // Throws SendingReportException. What was packed until then stays.
  ReportArchives Pack();
  // The name under which the server gets an archive; empty when there is nothing in it.
  std::u16string GetUploadName(const std::u16string& archive) const;

 private:
  using Kinds = std::initializer_list<ReportFileKind>;

  bool IsSelected(ReportFileKind kind) const;
  ReportFiles FilesOf(Kinds kinds) const;
  ReportArchives PackInto(const std::u16string& systemInformation);
  void ForgetFile(const std::u16string& path);
  void SaveSystemInformation(const std::u16string& path);
  void AddTracesTo(const std::u16string& systemInformation);
  std::u16string PackDumps(ReportFileKind kind, const std::u16string& name, Kinds kinds);
  void Zip(const std::u16string& path, const ReportFiles& files, const Progress& progress) const;
  std::u16string GetMachineId() const;

  qon::IServiceLocator* const m_locator;
  const SupportEnvironment m_environment;
  SendSettings& m_settings;
  const IsStopped m_isStopped;
  const Progress m_progress;
};

}  // namespace bl
