// The settings of the service "UpdaterFacadeProxyFactory": where the updater works. Numbers in
// comments are the fields' places in the 32-bit layout.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/record.h"

namespace product {

struct UpdateSource {
  static constexpr qon::SerialId serid = 0x6D1E5A01;
  std::uint32_t kind = 2;
  std::u16string address;
  std::u16string folder;
  std::uint32_t flags = 0;
  QON_FIELDS(UpdateSource, kind, address, folder, flags)
};

// The defaults describe a working set of folders and index files. Names between percent signs stay
// plain text here, so changing dataFolder doesn't move temporaryFolder, which spells out
// "%DataFolder%" itself.
struct UpdaterFacadeSettings {
  static constexpr qon::SerialId serid = 0x6D1E5A02;
  // A new object already has one source, made of UpdateSource's defaults. Whoever only appends to
  // the list keeps that one in front.
  std::vector<UpdateSource> sources{UpdateSource()};
  std::uint32_t value16 = 0;
  std::u16string baseFolder = u"%BaseFolder%";             // 20
  std::u16string dataFolder = u"%DataFolder%";             // 52
  std::u16string temporaryFolder = u"%DataFolder%/temp/";  // 84
  std::u16string updaterTemporaryFolder;                   // 116
  std::u16string text148;
  std::u16string updateRoot = u"index/u0607g.xml";               // 180
  std::u16string updateConfiguration = u"bases/upd/updcfg.xml";  // 212
  std::u16string text244;
  std::uint32_t value276 = 0;
  std::u16string regionCode;
  // Names the fields a second time, so a new field has to be added here too.
  QON_FIELDS(UpdaterFacadeSettings, sources, value16, baseFolder, dataFolder, temporaryFolder,
             updaterTemporaryFolder, text148, updateRoot, updateConfiguration, text244, value276,
             regionCode)
};

}  // namespace product
