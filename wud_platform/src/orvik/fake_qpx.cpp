#include "wud_platform/src/orvik/fake_qpx.h"

#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<FakeQpx>(0x12F8C63D, Inside<IQpxOption>());

}  // namespace bl
