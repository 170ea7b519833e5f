/*
 * Finds the name and the image path of a program from the id of a process, the id of an
 * application or a path. Processes lead through the monitor to their application and its image;
 * the other two ways ask the provider of applications. Both services are looked up on first use
 * and kept by Get. Failed results become exceptions in Require, except where a path can stand in
 * for what is not known.
 */
#include "reporting/writer/application_finder.h"

#include "qon/exception.h"
#include "qon/trace.h"

namespace bl::reporting {
namespace {

constexpr const char* kSource = "reporting\\reports_writer";
constexpr std::uint64_t kAnyProcess = ~std::uint64_t{0};
constexpr std::uint64_t kIdleProcess = 8, kSystemProcess = 4;

void Require(qon::result_t result, const char16_t* message) {
  if (!qon::QON_SUCCEEDED(result)) throw qon::ResultCodeException(kSource, 0, result, message);
}

// An operation that gives an object may also succeed with "there is none".
template <class I>
void Require(qon::result_t result, const qon::objptr_t<I>& found, const char16_t* message) {
  Require(qon::QON_SUCCEEDED(result) && !found ? qon::eNotFound : result, message);
}

// The product name comes before the description, and the path is the last resort. The result
// refers to one of the arguments, so it has to be copied before they go.
const std::u16string& DisplayName(const product::VersionTexts& texts, const std::u16string& path) {
  if (!texts.productName.empty()) return texts.productName;
  return texts.description.empty() ? path : texts.description;
}

}  // namespace

template <class I>
qon::objptr_t<I> ApplicationFinder::Get(qon::objptr_t<I>& kept) {
  {
    std::scoped_lock lock(m_lock);
    // A lookup that found nothing leaves this empty, so the next call asks the host again.
    if (kept) return kept;
  }
  // The host may make the object now, which may ask for a program in its turn.
  auto found = qon::TryGetInterface<I>(m_locator);
  std::scoped_lock lock(m_lock);
  // Two threads may have looked at the same time. The first to get here wins, and the other drops
  // its own object and returns the kept one.
  if (!kept) kept = std::move(found);
  return kept;
}

qon::objptr_t<product::IProcess> ApplicationFinder::FindProcess(std::uint64_t id) {
  const auto monitor = Get(m_processMonitor);
  if (!monitor) throw qon::CheckFailedException(kSource, 0, u"Cannot find ProcessMonitor");
  qon::objptr_t<product::IProcess> process;
  // An id with anything in the upper half is the product's own; a smaller one is a plain PID. So 4
  // goes to GetProcessByPid and 0x100000004 to GetProcess.
  if (id >> 32) {
    Require(monitor->GetProcess(id, process.Ref()), process, u"GetProcess failed");
  } else {
    Require(monitor->GetProcessByPid(static_cast<std::uint32_t>(id), process.Ref()), process,
            u"GetProcessByPID failed");
  }
  return process;
}

ApplicationInfo ApplicationFinder::OfProcess(std::uint64_t id) {
  if (id == 0) throw qon::CheckFailedException(kSource, 0, u"Invalid PID");
  // Must be caught before FindProcess, which would take all ones for a process id of 64 bits.
  if (id == kAnyProcess) return OfApplication(kUnknownApplication);
  // The idle process is reported as the system process: 8 is looked up as 4.
  const auto process = FindProcess(id == kIdleProcess ? kSystemProcess : id);
  qon::objptr_t<product::IApplication> application;
  Require(process->GetApplication(application.Ref()), application, u"GetApplication failed");
  qon::objptr_t<product::IImage> image;
  Require(application->GetImage(image.Ref()), image, u"GetImage failed");
  std::u16string path;
  // The path is required, unlike the version texts: without those, NameOf gives the path as the
  // name.
  Require(image->GetPath(path), u"GetPath failed");
  return {NameOf(*image, path), path};
}

std::u16string ApplicationFinder::NameOf(product::IImage& image, const std::u16string& path) const {
  product::VersionTexts texts;
  const qon::result_t result = image.GetVersionTexts(texts);
  if (qon::QON_SUCCEEDED(result)) return DisplayName(texts, path);
  QON_TRACE(m_tracer, 300) << "Failed to get ModuleVersionInfo, res = " << qon::Hex(result);
  return path;
}

// Throws for an unknown id as well, since there is no path here to fall back on.
ApplicationInfo ApplicationFinder::OfApplication(std::uint64_t id) {
  const auto applications = Get(m_applications);
  if (!applications) throw qon::CheckFailedException(kSource, 0, u"Cannot find applications");
  product::ApplicationRecord application;
  Require(applications->GetInfo(id, application), u"GetInfo failed");
  return {DisplayName(application.texts, application.path), application.path};
}

ApplicationInfo ApplicationFinder::OfPath(const std::u16string& path) {
  const auto applications = Get(m_applications);
  if (!applications) throw qon::CheckFailedException(kSource, 0, u"Cannot find applications");
  std::uint64_t id = 0;
  product::ApplicationRecord application;
  qon::result_t result = applications->GetIdByPath(path, id);
  if (qon::QON_SUCCEEDED(result)) result = applications->GetInfo(id, application);
  // Either of the two calls may say this, and it has to be checked before Require, which would
  // throw. The path then serves as the name too; other failures still throw.
  if (result == product::IApplicationInfoProvider::eUnknown) return {path, path};
  Require(result, u"GetInfo failed");
  return {DisplayName(application.texts, application.path), application.path};
}

}  // namespace bl::reporting
