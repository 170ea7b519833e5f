// News from a server, as the product fetches and keeps them.
#pragma once

#include "platform/testing/host.h"

// Puts signed news on the content server, and beside them a package from a server that nobody
// trusts. Lets the product ask for both, and prints the content that it has then.
qon::result_t ShowContent(fake::Host& host);
