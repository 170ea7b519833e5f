// The public key at which all trust starts. It is a setting of the build (SIGNATURE_ANCHOR_KEY in
// CMake). Without one the library trusts the tests' own key, whose private half is known to all.
#pragma once

#include "signature/property_tree.h"

namespace navt {

// Whether it is the tests' own.
bool IsTestAnchor();
// A registry with the key, which may sign root key registries; null without memory for trees.
NodePtr MakeAnchorRegistry();

}  // namespace navt
