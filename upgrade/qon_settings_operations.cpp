#include "upgrade/qon_settings_operations.h"

#include "common/product_version_info.h"
#include "common/temp_file.h"
#include "platform/qon/thread_pool.h"
#include "platform/tessel/registry.h"
#include "platform/tessel/root.h"
#include "platform/windows/last_error.h"
#include "platform/windows/text_case.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/trace.h"
#include "qon/utf.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/retried_step.h"

namespace bl::upgrade {
namespace {

using qon::IStorage;
using qon::objptr_t;

constexpr const char* kSource = "upgrade\\core\\qon_settings_operations";
constexpr const char* kTesselSettingsNodeName = "tesselSettings";
constexpr const char* kTesselSettingsValueName = "data";
constexpr const char* kQonSettingsNodeName = "qonSettings";
constexpr const char* kPersistentDataNodeName = "persistentData";

// Ends the operation with the result of a call that failed.
void Require(std::uint32_t line, const char* call, result_t result) {
  qon::RequireResult(ModuleTracer().Get(), kSource, line, call, result);
}

template <class Body>
result_t Run(Body&& body) {
  try {
    body();
    return qon::sOk;
  } catch (const qon::ResultCodeException& error) {
    return error.Result();
  }
}

objptr_t<IStorage> OpenDocument(const std::u16string& path, bool readOnly) {
  const auto factory = qon::GetInterface<qon::IXmlStorageFactory>(ts_qon::GetSL());
  objptr_t<IStorage> root;
  Require(61, "xmlStorageFactory->CreateXmlStorageFromFile(fileName, readOnly, root.Ref())",
          factory->CreateXmlStorageFromFile(path, readOnly, root.Ref()));
  return root;
}

}  // namespace

result_t IsTesselSettingsFile(const std::u16string& path) {
  std::string magic(tessel::kSettingsFileMagic.size(), '\0');
  std::size_t read = 0;
  const result_t result = Run([&] {
    qon::File file;
    Require(35, "file.Open(fileName)",
            file.Open(path, qon::File::kRead | qon::File::kShareRead, qon::File::kOpenExisting));
    Require(38, "file.Read(magic)", file.Read(magic.data(), magic.size(), read));
  });
  if (result < 0) return result;
  if (read < magic.size()) return qon::eInvalidSize;
  return magic == tessel::kSettingsFileMagic ? 1 : 0;
}

result_t ExtractTesselSettingsFile(const std::u16string& path, std::u16string& tempFile) {
  return Run([&] {
    objptr_t<IStorage> node;
    Require(72, "root->GetNode(TesselSettingsNodeName, node.Ref())",
            OpenDocument(path, /*readOnly=*/true)->GetNode(kTesselSettingsNodeName, node.Ref()));
    qon::variant_t data;
    Require(75, "node->GetValue(TesselSettingsValueName, data)",
            node->GetValue(kTesselSettingsValueName, data));
    const auto* settings = data.GetIf<qon::Blob>();
    Require(77, "data.type()", settings ? qon::sOk : qon::eInvalidType);
    std::u16string name;
    Require(80, "GetTempFilePath(name)", GetTempFilePath(name));
    qon::File file;
    Require(83, "file.Open(name)",
            file.Open(name, qon::File::kWrite | qon::File::kShareRead, qon::File::kCreateNew));
    TempFile written(name);
    const result_t result = file.Write(settings->data(), settings->size());
    file.Close();
    Require(85, "file.Write(data)", result);
    tempFile = written.Release();
  });
}

result_t LoadQonSettings(const std::u16string& path, IStorage** settings, IStorage** persistentData,
                         bool removePortalData, std::u16string& tempFile) {
  if (!qon::TraceFailedCheck(ModuleTracer().Get(), kSource, 98, "qonSettingsStorage != 0",
                             settings != nullptr)) {
    return qon::eInvalidArgument;
  }
  return Run([&] {
    std::u16string name;
    Require(102, "GetTempFilePath(name)", GetTempFilePath(name));
    Require(104, "CopyFile(fileName, name)",
            qon::filesystem::CopyFile(path, name, /*failIfExists=*/true));
    TempFile copy(name);
    Require(105, "SetFileAttributes(name, 0)", SetFileAttributes(name, 0));
    const objptr_t<IStorage> root = OpenDocument(name, /*readOnly=*/false);
    objptr_t<IStorage> services, data;
    Require(111, "root->GetNode(QonSettingsNodeName, qonSettingsStorage)",
            root->GetNode(kQonSettingsNodeName, services.Ref()));
    const result_t found = root->GetNode(kPersistentDataNodeName, data.Ref());
    if (found < 0) {
      QON_TRACE(ModuleTracer().Get(), 300)
          << "UPGR\tLoadQonSettings: failed to load node " << kPersistentDataNodeName
          << ", err: " << qon::Hex(found);
    } else if (removePortalData) {
      QON_TRACE(ModuleTracer().Get(), 700)
          << "bl\tQPX creds found, try removing QPX persistent data";
      Require(124, "RemoveQpxAgentNode(persistentStorage)", RemoveQpxAgentNode(*data));
    }
    *settings = services.Detach();
    *persistentData = data.Detach();
    tempFile = copy.Release();
  });
}

result_t RemoveQpxAgentNode(IStorage& persistentData) {
  return Run([&] {
    std::size_t count = 0;
    Require(135, "persistentStorage->GetNodesCount(count)", persistentData.GetNodesCount(count));
    for (std::size_t i = 0; i < count; ++i) {
      objptr_t<IStorage> entry;
      Require(139, "persistentStorage->GetNode(i, entry.Ref())",
              persistentData.GetNode(i, entry.Ref()));
      // Nobody finds the data of an entry without a name.
      qon::variant_t value;
      entry->GetValue("name", value);
      const auto* name = value.GetIf<std::u16string>();
      if (!name || !windows::EqualNoCase(*name, u"QPX-agent")) continue;
      QON_TRACE(ModuleTracer().Get(), 700) << "bl\tRemoving QPX persistent data";
      const result_t removed = entry->RemoveNode("data");
      if (removed != qon::ePathNotFound) Require(147, "entry->RemoveNode(\"data\")", removed);
    }
  });
}

// A machine on which the product has not kept anything yet has no such key. A registry that refuses
// a look may have it.
bool HasQpxCredentials() {
  const auto factory = qon::GetInterface<qon::IRegistryStorageFactory>(ts_qon::GetSL());
  const std::string key =
      "HKEY_LOCAL_MACHINE\\" + qon::ToUtf8(LoadProductVersionInfo().GetRegistryRoot()) + "\\data";
  objptr_t<IStorage> data;
  qon::variant_t secret;
  const result_t found = TryThreeTimes([&] {
    const result_t opened = factory->OpenStorage(key, data.Ref(), false);
    return opened < 0 ? opened : data->GetValue("OneTimeRegistrationSharedSecret", secret);
  });
  if (found == qon::eFileNotFound || found == qon::ePathNotFound) {
    QON_TRACE(ModuleTracer().Get(), 700) << "bl\tOneTimeRegistrationSharedSecret not found";
    return false;
  }
  qon::CheckResult(found, "upgrade\\core\\settings_utils", 51);
  const auto* text = secret.GetIf<std::u16string>();
  qon::Check(text, "upgrade\\core\\settings_utils", 52);
  QON_TRACE(ModuleTracer().Get(), 700) << "bl\tIs QPX creds empty: " << text->empty();
  return !text->empty();
}

result_t GetTempFilePath(std::u16string& path) {
  return Run([&] {
    const auto environment = qon::GetInterface<qon::IEnvironment>(ts_qon::GetSL());
    std::u16string folder;
    Require(160, "environment->ExpandEnvironmentVars(\"%Temp%\", folder)",
            environment->Expand(u"%Temp%", folder));
    const std::u16string random = qon::filesystem::MakeTempFileName();
    path = qon::filesystem::Join(
        folder, std::u16string_view(random).substr(qon::filesystem::FindFolderPartEnd(random)));
  });
}

result_t SetFileAttributes(const std::u16string& path, std::uint32_t attributes) {
  if (windows::SetFileAttributes(path, attributes)) return qon::sOk;
  return qon::Win32ErrorToResult(windows::GetLastError());
}

}  // namespace bl::upgrade
