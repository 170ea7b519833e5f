// Settings files of the newer framework, which carry those of the older one inside.
#pragma once

#include <string>

#include "platform/qon/storage.h"
#include "qon/result.h"

namespace bl::upgrade {

using qon::result_t;

// 1 for a file of the older framework, 0 for one of the newer, 0x8000005C for one that is too short
// to be either.
result_t IsTesselSettingsFile(const std::u16string& path);

// Writes the older framework's settings into a file of their own, which the caller deletes.
result_t ExtractTesselSettingsFile(const std::u16string& path, std::u16string& tempFile);

// Opens the services' settings and their persistent data, if there is any, in a copy of the file,
// which the caller deletes. The portal agent's data is taken out of it when that is asked for.
result_t LoadQonSettings(const std::u16string& path, qon::IStorage** settings,
                         qon::IStorage** persistentData, bool removePortalData,
                         std::u16string& tempFile);
result_t RemoveQpxAgentNode(qon::IStorage& persistentData);

// Whether the product is known to the portal. Throws when what the registry has of it is no text.
bool HasQpxCredentials();

// A name in the temporary folder that no file has.
result_t GetTempFilePath(std::u16string& path);
result_t SetFileAttributes(const std::u16string& path, std::uint32_t attributes);

}  // namespace bl::upgrade
