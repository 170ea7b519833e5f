// Asks the cloud reputation network.
#pragma once

#include "platform/qon/stream.h"
#include "qon/object.h"

namespace product {

using qon::result_t;

struct FileInfoRequest {
  qon::objptr_t<qon::IStream> file;
};

struct IRequesterCallback : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xDDA05434;
  virtual result_t OnCompleted() { return qon::eNotImplemented; }
};
struct INyqRequester : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x95EC534F;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  // The callback hears when the answer has come.
  virtual result_t MakeAsyncRequest(const FileInfoRequest& request, IRequesterCallback* callback) {
    return qon::eNotImplemented;
  }
};

}  // namespace product
