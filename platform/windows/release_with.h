// A std::unique_ptr's deleter that calls a library's own function:
//
//   std::unique_ptr<X509, ReleaseWith<&X509_free>> certificate;
#pragma once

namespace windows {

template <auto function>
struct ReleaseWith {
  template <class T>
  void operator()(T* object) const {
    function(object);
  }
};

}  // namespace windows
