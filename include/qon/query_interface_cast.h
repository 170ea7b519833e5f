// From one interface of an object to another.
#pragma once

#include "qon/exception.h"
#include "qon/object.h"

namespace qon {

// A null source gives null; an object that does not answer `I` is a programming error and throws.
template <class I, class Source>
objptr_t<I> query_interface_cast(Source* source, std::uint32_t line = 43) {
  objptr_t<I> result;
  if (source && !QON_SUCCEEDED(source->QueryInterface(I::iid, result.RefVoid()))) {
    throw BadQueryInterfaceException(I::iid, "include\\qon\\rtl\\query_interface_cast", line);
  }
  return result;
}

template <class I, class Source>
objptr_t<I> query_interface_cast(const objptr_t<Source>& source) {
  return query_interface_cast<I>(source.Get(), 55);
}

// For objects that may or may not answer `I`.
template <class I, class Source>
objptr_t<I> TryQueryInterface(Source* source) {
  objptr_t<I> result;
  if (!source || !QON_SUCCEEDED(source->QueryInterface(I::iid, result.RefVoid()))) return {};
  return result;
}

}  // namespace qon
