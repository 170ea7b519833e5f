/*
 * Reads fields that records of different types have in common by looking up their names at run
 * time, so no record type has to be known here.
 */
#include "content_head.h"

namespace bl::ipm {

qon::result_t GetContentId(const qon::anyptr_t& content, std::string& id) {
  if (!content) return qon::eInvalidArgument;
  const qon::Field* const field = content.Type()->Find("contentId");
  // A field of another kind counts as none, as its bytes would not be text.
  if (!field || field->type->kind != qon::ValueKind::kText) return qon::eNotFound;
  const auto bytes = field->type->bytes(field->locate(content.Value()));
  id.assign(bytes.begin(), bytes.end());
  return qon::sOk;
}

bool IsShowDisabled(const qon::anyptr_t& content) {
  const qon::Field* const field = content ? content.Type()->Find("disableShow") : nullptr;
  return field && field->type->kind == qon::ValueKind::kBool && field->In<bool>(content.Value());
}

}  // namespace bl::ipm
