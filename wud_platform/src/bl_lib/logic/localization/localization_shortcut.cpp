/*
 * Brings the product's start menu folder and shortcuts in line with a new localization. The signal
 * handler notes the old and the new name and starts m_follow; Follow then does the work under the
 * same mutex. It writes the web link file, renames the folder, and renames the shortcuts in it and
 * points them to the right documentation. The registry notes the present name of each entry right
 * after its rename, so a run that was broken off can be taken up again from what is really there.
 */
#include "localization_shortcut.h"

#include <algorithm>
#include <map>
#include <optional>

#include "common/localized_texts.h"
#include "common/product_version_info.h"
#include "common/put_in_place.h"
#include "common/temp_file.h"
#include "common/valid_utf16.h"
#include "platform/qon/localization.h"
#include "platform/windows/folders.h"
#include "platform/windows/last_error.h"
#include "platform/windows/shell_link.h"
#include "platform/windows/text_case.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "qon/text.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\localization_shortcut";

// By these names the registry and the texts know the entries of the menu.
struct MenuEntry {
  // Serves twice: as the name of the registry value and as the start of the text's key.
  const char* valueName;
  // If set, the key ends with the product type in upper case: for "qiv", "HelpShortcutName"
  // becomes "HelpShortcutNameQIV". The registry value has no such ending.
  bool hasTextByProduct;
};
constexpr MenuEntry kFolder = {"StartMenuFolderName", true};
// The first one of two that have the same file name counts.
constexpr MenuEntry kShortcuts[] = {{"HelpShortcutName", true},
                                    {"LaunchShortcutName", true},
                                    {"LicenseAgreementShortcutName", false},
                                    {"UninstallShortcutName", true},
                                    {"WebLinkShortcutName", false}};

// Reads the last error of the thread, so the call being checked must be the last one before it.
// Another system call in between could replace the code.
void CheckWindows(bool succeeded) {
  if (!succeeded) qon::CheckResult(qon::Win32ErrorToResult(windows::GetLastError()), kSource, 0);
}

std::u16string GetText(qon::ILocalizer& texts, const std::u16string& key) {
  std::u16string text;
  qon::CheckResult(texts.GetString(key, text), kSource, 0);
  return text;
}

std::u16string ReadName(qon::IStorage& names, const char* valueName) {
  qon::variant_t value;
  qon::CheckResult(names.GetValue(valueName, value), kSource, 0);
  const auto* name = value.GetIf<std::u16string>();
  // A value of another type is an error and not an empty name, which would stand for the programs
  // folder itself.
  if (!name) throw qon::BadCast();
  return *name;
}

// Without the last extension.
std::u16string_view StemOf(std::u16string_view fileName) {
  // "a.b.lnk" gives "a.b". Without a dot, rfind gives npos and the whole name stays.
  return fileName.substr(0, fileName.rfind(u'.'));
}

bool IsLocaleName(std::u16string_view name) {
  // Starting as if a hyphen had just been read refuses a leading hyphen, and the empty name at the
  // end, with no extra test.
  char16_t previous = u'-';
  for (const char16_t unit : name) {
    const char16_t lower = windows::ToLower(unit);
    // A hyphen needs a letter before it, and everything else must be a letter from a to z. So
    // "en-US" passes, while "en--us" and "en1" do not.
    if (lower == u'-' ? previous == u'-' : lower < u'a' || lower > u'z') return false;
    previous = lower;
  }
  // Refuses a trailing hyphen as in "en-".
  return previous != u'-';
}

// Where the localization stands in a path of the documentation: "en-us" in "C:\P\Doc\en-us\a.chm".
struct LocalePlace {
  std::size_t position;
  std::size_t length;
};
std::optional<LocalePlace> FindDocumentationLocale(const std::u16string& path) {
  constexpr std::u16string_view kFolder = u"\\Doc\\";
  // Starts at the last backslash, so the file name itself is not considered, and goes one folder
  // to the left each time.
  for (std::size_t end = path.rfind(u'\\'); end != path.npos && end != 0;
       end = path.rfind(u'\\', end - 1)) {
    // For "C:\P\Doc\en-us\a.chm" end is 14 and begin is 9, and the five characters from 4 on are
    // "\Doc\". The result is position 9, length 5. With no backslash further left, npos + 1 wraps
    // to 0.
    const std::size_t begin = path.rfind(u'\\', end - 1) + 1;
    // Keeps the subtraction below from going under zero. Folders further left begin even earlier,
    // so the search can end here.
    if (begin < kFolder.size()) return std::nullopt;
    const std::u16string_view before(path.data() + begin - kFolder.size(), kFolder.size());
    if (windows::EqualNoCase(before, kFolder) &&
        IsLocaleName(std::u16string_view(path).substr(begin, end - begin))) {
      return LocalePlace{begin, end - begin};
    }
  }
  return std::nullopt;
}

// The file for the localization or, without its region, for its language. Nothing when none exists.
std::optional<std::u16string> FindTarget(const std::u16string& target, std::string localization) {
  const std::optional<LocalePlace> place = FindDocumentationLocale(target);
  // For "pt-BR" the path is tried with "pt-BR" and then with "pt". A target outside the
  // documentation has no place to replace and is tried once as it is.
  for (;;) {
    std::u16string candidate = target;
    if (place) {
      candidate.replace(place->position, place->length,
                        qon::string_cast<std::u16string>(localization));
    }
    if (windows::GetFileAttributes(candidate) != windows::INVALID_FILE_ATTRIBUTES) return candidate;
    const std::size_t hyphen = localization.rfind('-');
    if (!place || hyphen == localization.npos) return std::nullopt;
    localization.resize(hyphen);
  }
}

std::vector<std::u16string> ListFiles(const std::u16string& folder) {
  std::vector<std::u16string> names;
  qon::FileFind search;
  qon::result_t result = qon::OpenFolderSearch(search, folder);
  for (; result == qon::sOk; result = search.Next()) {
    if (search.Current().IsFile()) names.push_back(search.GetName());
  }
  // The loop ends in the same way at the last file and at a failure; this check tells them apart,
  // so that a partial list is not taken for a full one.
  qon::CheckResult(result, kSource, 0);
  return names;
}

}  // namespace

// The names of the menu's entries in the language that it leaves and in the one that it gets.
class LocalizationShortcut::MenuTexts {
 public:
  // The texts of the new language are required, and the constructor throws without them. Those of
  // the previous one may stay null.
  MenuTexts(qon::IServiceLocator* locator, std::u16string productType, const std::string& previous,
            const std::string& localization)
      : m_productType(std::move(productType)),
        m_texts(OpenLocalizedTexts(locator, u"shortcuts", localization)) {
    try {
      m_previousTexts = OpenLocalizedTexts(locator, u"shortcuts", previous);
    } catch (...) {
      // They only help to find what has another name than the noted one.
      qon::ManageException();
    }
  }

  std::u16string GetNewName(const MenuEntry& entry) const { return GetText(*m_texts, Key(entry)); }

  // The noted name, unless the entry has another one: the power may have failed after it was
  // renamed and before that was noted.
  template <class IsThere>
  std::u16string FindPresentName(const MenuEntry& entry, qon::IStorage& names,
                                 IsThere isThere) const {
    std::u16string noted = ReadName(names, entry.valueName);
    if (isThere(noted)) return noted;
    // Say the registry still has the old name but the folder was renamed already: the old texts
    // find nothing, the new ones give the name that is there.
    for (const auto& texts : {m_previousTexts, m_texts}) {
      std::u16string name;
      const bool isKnown = texts && qon::QON_SUCCEEDED(texts->GetString(Key(entry), name));
      if (isKnown && !name.empty() && isThere(name)) return name;
    }
    // Nothing was found under any name. The caller gets the noted one and meets the missing entry
    // itself.
    return noted;
  }

 private:
  std::u16string Key(const MenuEntry& entry) const {
    const auto name = qon::string_cast<std::u16string>(entry.valueName);
    return entry.hasTextByProduct ? name + m_productType : name;
  }

  const std::u16string m_productType;
  const qon::objptr_t<qon::ILocalizer> m_texts;
  qon::objptr_t<qon::ILocalizer> m_previousTexts;
};

const LogicConstructor kConstructor = Constructs<LocalizationShortcut>(0x07D82481);

LocalizationShortcut::LocalizationShortcut(LogicEnvironment& environment)
    : Logic(environment, "LocalizationShortcut") {
  Connect(Signals().OnLocalizationChanged, &LocalizationShortcut::OnLocalizationChanged);
}

void LocalizationShortcut::OnLocalizationChanged(const std::string& previous,
                                                 const std::string& localization) {
  QON_TRACE(Tracer(), 700) << "oldLocale = " << previous << " newLocale = " << localization;
  {
    // Waits for a run of Follow that is under way, so the two names do not change in the middle of
    // it.
    std::scoped_lock renaming(m_renaming);
    m_previous = previous;
    m_localization = localization;
  }
  // Stands outside the block because Follow locks the same mutex.
  m_follow.Take();
}

// Somebody may hold an entry open. What is missing stays so.
result_t LocalizationShortcut::Follow() {
  // Held for the whole run: the methods below read m_localization without a lock of their own.
  std::scoped_lock renaming(m_renaming);
  const result_t result = Guard([&] { Rename(); });
  // A missing entry or file becomes a success, as there is nothing to rename. Other failures are
  // passed on as they are.
  return result == qon::eNotFound || result == qon::eFileNotFound ? qon::sFalse : result;
}

// The order decides what has changed when one of the steps fails: each name goes to the registry as
// soon as its entry has it.
void LocalizationShortcut::Rename() const {
  // Comes first because a shortcut may be pointed to this file later, and by then it should exist.
  UpdateWebLinkFile();
  const auto names = OpenNames();
  const MenuTexts texts(GetServiceLocator(), windows::ToUpper(ExpandOrThrow(u"%ProductType%")),
                        m_previous, m_localization);
  // The shortcuts have to be looked for under the folder's new path.
  const std::u16string folder = RenameFolder(*names, texts);
  RenameShortcuts(*names, texts, folder);
}

void LocalizationShortcut::UpdateWebLinkFile() const {
  const auto texts = OpenLocalizedTexts(GetServiceLocator(), u"Weblink", m_localization);
  const std::u16string address = GetText(*texts, u"WebLinkAddress");
  QON_TRACE(Tracer(), 700) << "new web link address in zt*.url: " << address;
  // Text with half of a surrogate pair has no proper UTF-8 form, so the run stops before the file
  // is written.
  qon::CheckResult(IsValidUtf16(address) ? qon::sOk : qon::eInvalidArgument, kSource, 0);
  const std::u16string path = GetWebLinkPath();
  CheckWindows(
      windows::WriteFileAtomically(path, "[InternetShortcut]\r\nURL=" + qon::ToUtf8(address)));
  QON_TRACE(Tracer(), 700) << "Created file " << path;
}

std::u16string LocalizationShortcut::RenameFolder(qon::IStorage& names,
                                                  const MenuTexts& texts) const {
  const std::u16string programs = windows::SHGetFolderPath(windows::CSIDL_COMMON_PROGRAMS);
  // An empty path would put the folder names right under the root of a drive.
  CheckWindows(!programs.empty());
  const std::u16string oldName =
      texts.FindPresentName(kFolder, names, [&](const std::u16string& name) {
        return qon::filesystem::CheckIsDirectory(programs + u'\\' + name) == qon::sOk;
      });
  const std::u16string oldFolder = programs + u'\\' + oldName;
  const std::u16string newName = texts.GetNewName(kFolder);
  QON_TRACE(Tracer(), 700) << "Change the folder name '" << oldFolder << "' to '" << newName << "'";
  const std::u16string newFolder = programs + u'\\' + newName;
  // If the run breaks off between this move and the note below, FindPresentName finds the folder
  // by its new text next time.
  qon::CheckResult(qon::filesystem::MoveFile(oldFolder, newFolder), kSource, 0);
  qon::CheckResult(names.SetValue(kFolder.valueName, newName), kSource, 0);
  return newFolder;
}

void LocalizationShortcut::RenameShortcuts(qon::IStorage& names, const MenuTexts& texts,
                                           const std::u16string& folder) const {
  QON_TRACE(Tracer(), 700) << "Change the names of all the labels...";
  struct NewName {
    std::u16string name;
    const char* valueName;
  };
  // Listed once before any rename, so a file that has just got its new name is not met again under
  // it.
  const std::vector<std::u16string> files = ListFiles(folder);
  const auto isThere = [&](const std::u16string& name) {
    return std::ranges::find(files, name, &StemOf) != files.end();
  };
  // The key is the present name without extension. The transparent comparison lets find take a
  // view without building a string.
  std::map<std::u16string, NewName, std::less<>> newNames;
  for (const MenuEntry& shortcut : kShortcuts) {
    newNames.emplace(texts.FindPresentName(shortcut, names, isThere),
                     NewName{texts.GetNewName(shortcut), shortcut.valueName});
  }
  for (const std::u16string& file : files) {
    const auto found = newNames.find(StemOf(file));
    // Files in the folder that are not the product's known entries keep their names.
    if (found == newNames.end()) continue;
    const auto& [name, valueName] = found->second;
    const std::u16string oldPath = folder + u'\\' + file;
    // If the noted name is "Hilfe" and the new text is "Help", "Hilfe.lnk" becomes "Help.lnk".
    const std::u16string newPath = folder + u'\\' + name + u".lnk";
    QON_TRACE(Tracer(), 700) << "Renaming '" << oldPath << "' to '" << newPath << "'";
    CheckWindows(windows::MoveFile(oldPath, newPath, /*replace=*/true));
    qon::CheckResult(names.SetValue(valueName, name), kSource, 0);
    // Done after the name is noted, so a target that cannot be updated does not leave the registry
    // with a name that is gone.
    UpdateShortcutTarget(newPath);
  }
}

void LocalizationShortcut::UpdateShortcutTarget(const std::u16string& shortcut) const {
  QON_TRACE(Tracer(), 700) << "shortcutPath = " << shortcut;
  windows::ShellLink link;
  CheckWindows(windows::LoadShellLink(shortcut, link));
  QON_TRACE(Tracer(), 700) << "Target field in shortcut = " << link.path;
  const std::size_t extension = link.path.rfind(u'.');
  // The search starts at the last dot, so the ending decides and not a folder: "C:\a.url\b.exe" is
  // no web link.
  if (extension != link.path.npos && link.path.find(u".url", extension) != link.path.npos) {
    link.path = GetWebLinkPath();
  } else {
    // A shortcut to an old text is better than one to nothing.
    const std::optional<std::u16string> target = FindTarget(link.path, m_localization);
    // Leaves the shortcut with its old target and reports no error.
    if (!target) return;
    QON_TRACE(Tracer(), 700) << "New target field in shortcut = " << *target;
    link.path = *target;
  }
  // The changed link is saved beside the shortcut and put in its place afterwards, so a failed
  // save leaves the old one whole. The second call is skipped when the first fails, which keeps
  // its error code for the check.
  const TempFile written{shortcut + u".new"};
  CheckWindows(windows::SaveShellLink(written.Path(), link) &&
               PutInPlace(written.Path(), shortcut));
}

qon::objptr_t<qon::IStorage> LocalizationShortcut::OpenNames() const {
  const auto storages = qon::GetInterface<qon::IRegistryStorageFactory>(GetServiceLocator());
  const std::u16string key = LoadProductVersionInfo().GetRegistryRoot() + u"\\Installer\\Shortcuts";
  qon::objptr_t<qon::IStorage> names;
  // A missing key is created, so success here does not mean that any names are noted yet.
  qon::CheckResult(storages->OpenStorage("hklm\\" + qon::ToUtf8(key), names.Ref(), /*create=*/true),
                   kSource, 0);
  return names;
}

std::u16string LocalizationShortcut::ExpandOrThrow(const std::u16string& variable) const {
  std::u16string value = ExpandEnvironmentString(variable);
  // An empty value would still give a path that looks usable: without the product root, the web
  // link would become "\zt_de.url" on the current drive.
  qon::Check(!value.empty(), kSource, 0);
  return value;
}

std::u16string LocalizationShortcut::GetWebLinkPath() const {
  // With the root "C:\P" and "de" this is "C:\P\zt_de.url". The file is written and the shortcut
  // is pointed to it by this one method, so the two agree.
  return ExpandOrThrow(u"%ProductRoot%") + u"\\zt_" +
         qon::string_cast<std::u16string>(m_localization) + u".url";
}

}  // namespace bl
