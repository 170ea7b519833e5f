// Links that the user interface shows to the visitors of a partner's site.
#pragma once

#include <string>

#include "qon/object.h"

namespace bl {

struct IUserInteractionLinkInfo : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x657D1C2E;
  // A domain that is no partner's gets the first partner's link, "not found" without any partner.
  virtual qon::result_t GetLink(const std::u16string& domain, std::u16string& link) {
    return qon::eNotImplemented;
  }
  // "Not found" for a domain that is no partner's.
  virtual qon::result_t GetPreferredLink(const std::u16string& domain, std::string& link) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
