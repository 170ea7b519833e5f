// How this product tunes generic components: each is called with a component of its class right
// after the component was made. An exception fails the creation.
#pragma once

#include "qon/object.h"

namespace bl {

class BlCore;

// Runs the component's hook, if it has one.
void Configure(qon::ClassId clsid, qon::IObject& component, BlCore* core);

}  // namespace bl
