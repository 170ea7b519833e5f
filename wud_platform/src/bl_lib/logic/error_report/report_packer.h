// Packs what is to be sent: a crash's dumps, with the traces and the description of the machine, or
// everything together.
#pragma once

#include <functional>

#include "common/support_environment.h"
#include "common/temp_file.h"
#include "platform/qon/service_locator.h"
#include "report_sending.h"

namespace bl {

// As far as there was something to pack. They go with their owner, however the sending ends: nobody
// asks the user again about what is in them.
struct ReportArchives {
  TempFile log;
  TempFile dump;
  TempFile blueScreen;
};

// Whether a file has the name of such an archive: a power cut has left it.
bool IsPackedReport(std::u16string_view path);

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
  // Throws SendingReportException. The settings name no file afterwards that could not be packed.
  ReportArchives Pack();
  // The name under which the server gets an archive; empty when there is nothing in it.
  std::u16string GetUploadName(const std::u16string& archive) const;

 private:
  using Kinds = std::initializer_list<ReportFileKind>;

  bool IsSelected(ReportFileKind kind) const;
  ReportFiles FilesOf(Kinds kinds) const;
  ReportArchives PackInto(const std::u16string& systemInformation);
  void SaveSystemInformation(const std::u16string& path);
  void AddTracesTo(const std::u16string& systemInformation);
  TempFile PackAs(const std::u16string& name, const ReportFiles& files) const;
  // Whether anything is in the archive.
  bool Zip(const std::u16string& path, const ReportFiles& files, const Progress& progress) const;
  void LeaveOut(const std::u16string& path) const;
  std::u16string GetMachineId() const;

  qon::IServiceLocator* const m_locator;
  const SupportEnvironment m_environment;
  SendSettings& m_settings;
  const IsStopped m_isStopped;
  const Progress m_progress;
};

}  // namespace bl
