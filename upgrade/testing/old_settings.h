// The settings that versions 13 to 16 leave behind, as a user may have changed them:
//
//   InstallDefaults(dataFolder);
//   WriteTesselSettings(u"C:\\install.cfg", MakeOldSettings(13));
//
// The comments in the source say what an upgrade makes of each part.
#pragma once

#include <string>

#include "platform/qon/storage.h"
#include "platform/tessel/registry.h"

namespace bl::upgrade {

inline constexpr std::u16string_view kOldProxyPassword = u"correct horse";

tessel::RegistryKey MakeOldSettings(int version);

// The older framework's file.
void WriteTesselSettings(std::u16string_view path, const tessel::RegistryKey& top);
// The newer framework's, with the same settings inside. Services and persistent data may be null.
void WriteQonSettings(std::u16string_view path, const tessel::RegistryKey& top,
                      std::shared_ptr<qon::StorageContent> services,
                      std::shared_ptr<qon::StorageContent> persistentData);

// Puts what versions 14 and 15 began with into the product's data folder.
void InstallDefaults(std::u16string_view dataFolder);

}  // namespace bl::upgrade
