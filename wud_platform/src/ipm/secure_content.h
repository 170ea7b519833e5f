// Content is shown to all users. Until now each of them could add to its folders.
#pragma once

#include <string>

#include "expand_content_uri_adaptor.h"

namespace bl::ipm {

// Only the service adds to a folder of content from now on, and what users have put there goes. So
// does all of a downloaded item of which that was a part: it is fetched again. Once this is done it
// costs little.
void SecureContent(const std::u16string& folder, ContentOrigin origin);

}  // namespace bl::ipm
