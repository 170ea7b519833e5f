// Records as the content of a storage and back: what the serialisers of all formats have in common.
#pragma once

#include "platform/qon/storage.h"

namespace fake {

qon::result_t ToContent(const qon::RecordRef& record, qon::StorageContent& content,
                        std::string* error = nullptr);
// After a failure the record is as it was.
qon::result_t FromContent(const qon::StorageContent& content, const qon::RecordRef& record,
                          std::string* error = nullptr);
qon::result_t FromContent(const qon::StorageContent& content, qon::anyptr_t& record,
                          std::string* error = nullptr);

}  // namespace fake
