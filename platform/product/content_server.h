// The way to the server of in-product content. What it carries are records of the module.
#pragma once

#include "qon/object.h"
#include "qon/record.h"

namespace product {

struct IContentServerTransport : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF335A091;
  // Returns when the response is filled, or the exchange has failed.
  virtual qon::result_t Exchange(qon::RecordRef request, qon::RecordRef response) {
    return qon::eNotImplemented;
  }
};

}  // namespace product
