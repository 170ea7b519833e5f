#include "wud_platform/src/orvik/browser_path.h"

#include "common/auto_switch_user.h"
#include "platform/qon/thread_pool.h"
#include "platform/windows/folders.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/security_token.h"
#include "qon/system.h"
#include "qon/trace.h"
#include "qon/wow64_fs_redirection_guard.h"
#include "wud_platform/src/orvik/registry_text.h"

namespace bl::orvik {
namespace {

constexpr const char* kSource = "source\\orvik_helpers";

[[noreturn]] void Fail(result_t result, std::u16string message) {
  throw qon::CheckResultFailedException(kSource, 0, result, std::move(message));
}

std::u16string WithCode(const char16_t* message, result_t result) {
  return message + qon::HexText16(static_cast<std::uint32_t>(result));
}

// Installers write paths with blanks and without quotes: such a command is a path as a whole.
void QuoteIfUnquoted(std::u16string& command) {
  if (command.find(u'"') == command.npos) command = u'"' + command + u'"';
}

bool IsBlank(char16_t unit) {
  return unit == u'\0' || unit == u' ' || (unit >= u'\t' && unit <= u'\r') || unit == u'\u3000' ||
         (unit >= u'\u2000' && unit <= u'\u200A');
}

// What stands before the first blank outside of quotes, without the quotes.
bool TakeExecutable(std::u16string_view command, std::u16string& executable) {
  std::u16string token;
  bool isQuoted = false, hasStarted = false;
  for (const char16_t unit : command) {
    if (unit == u'"') {
      isQuoted = !isQuoted;
      hasStarted = true;
    } else if (isQuoted || !IsBlank(unit)) {
      token += unit;
      hasStarted = true;
    } else if (hasStarted) {
      break;
    }
  }
  if (hasStarted) executable = std::move(token);
  return hasStarted;
}

std::u16string ExecutableOf(std::u16string command) {
  QuoteIfUnquoted(command);
  std::u16string executable;
  qon::Check(TakeExecutable(command, executable), kSource, 0);
  return executable;
}

// The machine's classes first, then the user's. An empty command of the user's is an answer, too.
result_t ReadClassOpenCommand(qon::IServiceLocator* locator, const std::u16string& classKey,
                              std::u16string& command) {
  command.clear();
  const std::u16string key = classKey + u"\\shell\\open\\command";
  const result_t result =
      ReadRegistryString(locator, windows::HKEY_CLASSES_ROOT, key, u"", command);
  if (!command.empty()) return result;
  return ReadRegistryString(locator, windows::HKEY_CURRENT_USER, u"Software\\Classes\\" + key, u"",
                            command);
}

std::u16string Get64BitInternetExplorer(qon::IServiceLocator* locator) {
  qon::objptr_t<qon::IEnvironment> environment;
  const result_t found = qon::GetInterface(locator, environment);
  if (!qon::QON_SUCCEEDED(found)) {
    Fail(found, WithCode(u"IEnvironment not available, err = ", found));
  }
  std::u16string path;
  const result_t expanded =
      environment->Expand(u"%ProgramW6432%\\Internet Explorer\\iexplore.exe", path);
  if (!qon::QON_SUCCEEDED(expanded)) {
    Fail(expanded, WithCode(u"ExpandEnvironmentVars error, err = ", expanded));
  }
  const qon::Wow64FsRedirectionGuard asOnTheMachine;
  return qon::filesystem::CheckExists(path) == qon::sOk ? path : std::u16string();
}

std::u16string GetInternetExplorerPath(qon::IServiceLocator* locator, std::uint32_t view) {
  if (view == 1) {
    const std::u16string path = Get64BitInternetExplorer(locator);
    if (!path.empty()) return path;
  }
  std::u16string command;
  if (!qon::QON_SUCCEEDED(ReadClassOpenCommand(locator, u"Applications\\iexplore.exe", command))) {
    command = u"iexplore.exe";
  }
  return ExecutableOf(command);
}

std::u16string ReadFirefoxVersion(qon::IServiceLocator* locator, RegistryView view) {
  std::u16string version;
  for (const char16_t* edition : {u"Mozilla Firefox", u"Mozilla Firefox ESR"}) {
    if (!version.empty()) break;
    ReadRegistryString(locator, windows::HKEY_LOCAL_MACHINE,
                       std::u16string(u"SOFTWARE\\Mozilla\\") + edition, u"CurrentVersion", version,
                       view);
  }
  return version;
}

std::u16string GetFirefoxVersion(qon::IServiceLocator* locator) {
  const std::u16string version = ReadFirefoxVersion(locator, RegistryView::kDefault);
  if (!version.empty() || !qon::IsWow64(windows::GetCurrentProcessId())) return version;
  QON_TRACE(qon::TryGetInterface<qon::ITracer>(locator), 700)
      << "Try read FF version without wow64 redirector";
  return ReadFirefoxVersion(locator, RegistryView::k64Bit);
}

std::u16string GetFirefoxPath(qon::IServiceLocator* locator) {
  std::u16string command;
  if (qon::QON_SUCCEEDED(ReadClassOpenCommand(locator, u"FirefoxHTML", command)) ||
      qon::QON_SUCCEEDED(ReadClassOpenCommand(locator, u"Applications\\firefox.exe", command))) {
    return ExecutableOf(command);
  }
  const std::u16string version = GetFirefoxVersion(locator);
  if (version.empty()) throw qon::CheckFailedException(kSource, 0, u"Firefox not available");
  const result_t result = ReadRegistryString(
      locator, windows::HKEY_LOCAL_MACHINE,
      u"SOFTWARE\\Mozilla\\Mozilla Firefox\\" + version + u"\\Main", u"PathToExe", command);
  if (!qon::QON_SUCCEEDED(result)) Fail(result, u"Firefox not available");
  return ExecutableOf(command);
}

// Empty when the process or the folder is not there.
std::u16string GetUserFolderPath(std::uint32_t processId, std::uint32_t csidl,
                                 std::u16string_view relativePath) {
  windows::Token user;
  const bool isOwn = processId == AutoSwitchUser::kNobody;
  if (!isOwn && !qon::QON_SUCCEEDED(qon::OpenProcessTokenById(processId, user))) return {};
  const std::u16string folder = windows::SHGetFolderPath(csidl, isOwn ? nullptr : &user);
  return folder.empty() ? folder : qon::filesystem::Join(folder, relativePath);
}

result_t FindChromeInFolder(std::uint32_t processId, std::uint32_t csidl, std::u16string& command) {
  command = GetUserFolderPath(processId, csidl, u"Google\\Chrome\\Application\\chrome.exe");
  if (command.empty()) return qon::eNotFound;
  const result_t exists = qon::filesystem::CheckExists(command);
  return exists == qon::sFalse ? qon::eNotFound : exists;
}

result_t FindChromeCommand(qon::IServiceLocator* locator, std::uint32_t processId,
                           std::u16string& command) {
  for (const char16_t* classKey : {u"ChromeHTML", u"Applications\\chrome.exe"}) {
    const result_t result = ReadClassOpenCommand(locator, classKey, command);
    if (qon::QON_SUCCEEDED(result)) return result;
  }
  constexpr struct {
    const char16_t* key;
    const char16_t* value;
    const char16_t* rest;
  } kPlaces[] = {
      {u"SOFTWARE\\Google\\Update", u"LastInstallerSuccessLaunchCmdLine", u""},
      {u"SOFTWARE\\Chromium", u"InstallerSuccessLaunchCmdLine", u""},
      {u"Software\\Microsoft\\Windows\\CurrentVersion\\App Paths\\chrome.exe", u"", u""},
      {u"Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\Google Chrome",
       u"InstallLocation", u"\\chrome.exe"},
  };
  for (const auto& place : kPlaces) {
    const result_t result = ReadCurrentUserString(locator, place.key, place.value, command);
    if (qon::QON_SUCCEEDED(result)) return command += place.rest, result;
  }
  const result_t result = FindChromeInFolder(processId, windows::CSIDL_PROGRAM_FILES, command);
  if (qon::QON_SUCCEEDED(result)) return result;
  return FindChromeInFolder(processId, windows::CSIDL_LOCAL_APPDATA, command);
}

std::u16string GetChromePath(qon::IServiceLocator* locator, std::uint32_t processId) {
  std::u16string command;
  const result_t result = FindChromeCommand(locator, processId, command);
  if (!qon::QON_SUCCEEDED(result)) Fail(result, u"Chrome command not available");
  return ExecutableOf(command);
}

}  // namespace

std::u16string GetBrowserExecutablePath(qon::IServiceLocator* locator, std::uint32_t processId,
                                        std::uint32_t browserType,
                                        std::uint32_t internetExplorerView) {
  std::u16string path;
  qon::Guard(qon::TryGetInterface<qon::ITracer>(locator).Get(), [&] {
    if (browserType < kInternetExplorer || browserType > kChrome) return;
    const AutoSwitchUser asUser(processId);
    if (browserType == kInternetExplorer) {
      path = GetInternetExplorerPath(locator, internetExplorerView);
    } else {
      path = browserType == kFirefox ? GetFirefoxPath(locator) : GetChromePath(locator, processId);
    }
  });
  return path;
}

}  // namespace bl::orvik
