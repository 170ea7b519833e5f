// Every component of this product. How it is made, what it needs and by what it is found says its
// own .cpp (logic_constructor.h).
#pragma once

#include <span>

#include "qon/object.h"
#include "wud_platform/bl/logic_factory.h"

namespace bl {

enum class RowKind { kLogic, kService };

struct LogicRow {
  const char* name;
  qon::ClassId clsid;
  RowKind kind = RowKind::kLogic;
};

// In the order of their registration, which decides who answers an interface that several name.
std::span<const LogicRow> LogicRows();

// Registers every row. Components are made later, on the first request or at the start.
void RegisterLogicTable(LogicFactory& factory);

}  // namespace bl
