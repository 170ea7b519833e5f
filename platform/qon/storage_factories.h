// Makes the host's storages and serialisers. Objects that answer several interfaces are registered
// under each of them.
#pragma once

#include "platform/qon/storage.h"

namespace fake {

qon::objptr_t<qon::IXmlStorageFactory> CreateXmlStorageFactory();
qon::objptr_t<qon::IRegistryStorageFactory> CreateRegistryStorageFactory();
// Also IJsonWriterFactory.
qon::objptr_t<qon::IJsonStorageFactory> CreateJsonStorageFactory();
// Also ISerializerFactory and IBinarySerializerFactory.
qon::objptr_t<qon::IStorageSerializer> CreateSerializers();
// Also IMetaInfoProvider.
qon::objptr_t<qon::IDescriptorProvider> CreateDescriptorProvider();

}  // namespace fake
