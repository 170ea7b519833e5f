// Where the content service finds its content: a source reads one folder, and a chain of decorators
// around it gives the items their final form.
#pragma once

#include <string>
#include <vector>

#include "content_exchange.h"
#include "wud_platform/bl/interfaces/content_records.h"

namespace bl::ipm {

struct LocatedContent {
  qon::anyptr_t content;
  std::u16string folder;  // what the item's addresses are relative to
};

struct IContentSource : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x48D9A225;
  // Once. "Not found" when there is nothing in the folder.
  virtual qon::result_t LoadResources(const std::u16string& folder) { return qon::eNotImplemented; }
  virtual bool HasResources() { return false; }
  // "False" when there is none.
  virtual qon::result_t GetContent(qon::SerialId type, const ContentLocale& locale,
                                   qon::anyptr_t& content, std::u16string& folder) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetContentArray(qon::SerialId type, const ContentLocale& locale,
                                        std::vector<LocatedContent>& items) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetIndex(Response& index) { return qon::eNotImplemented; }
};

struct IContentProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF331286A;
  virtual qon::result_t LoadResources(const std::u16string& folder) { return qon::eNotImplemented; }
  virtual qon::result_t GetIndex(Response& index) { return qon::eNotImplemented; }
  // "False" when there is none, "not found" when it must not be shown.
  virtual qon::result_t GetContent(qon::SerialId type, const ContentLocale& locale,
                                   qon::anyptr_t& content) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetContentArray(qon::SerialId type, const ContentLocale& locale,
                                        std::vector<qon::anyptr_t>& items) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl::ipm
