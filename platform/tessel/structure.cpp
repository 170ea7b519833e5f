#include "platform/tessel/structure.h"

#include "platform/qon/record_content.h"

namespace tessel {

bool IsEqual(qon::RecordRef a, qon::RecordRef b) {
  if (!a || !b) return !a && !b;
  qon::StorageContent left, right;
  return a.Type()->serid == b.Type()->serid && fake::ToContent(a, left) >= 0 &&
         fake::ToContent(b, right) >= 0 && left == right;
}

}  // namespace tessel
