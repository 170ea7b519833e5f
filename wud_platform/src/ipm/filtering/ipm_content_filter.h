// Picks from a tree of content what is meant for this product: all items of one type that lie below
// no branch whose filters fail.
#pragma once

#include <vector>

#include "ipm_filter_match.h"
#include "qon/variant.h"

namespace bl::ipm {

// Adds items until the list has as many as it may. "Cancelled" when the content ends the search; 1
// when it cannot be finished. The items found until then stay in the list.
qon::result_t FilterContent(FilterFacts facts, const qon::anyptr_t& root, qon::SerialId type,
                            std::vector<qon::anyptr_t>& items, std::size_t maximum);

}  // namespace bl::ipm
