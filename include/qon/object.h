// Reference-counted objects that answer interfaces by 32-bit id.
#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include "qon/result.h"

namespace qon {

// An interface is a struct of virtual operations with a constant `iid`. Operations stand in slot
// order and answer "not implemented" by default, so that an object writes only what it offers.
// An interface that extends another names it: `using Base = IOther`.
struct IObject {
  static constexpr InterfaceId iid = 0;
  virtual std::uint32_t AddRef() = 0;
  virtual std::uint32_t Release() = 0;
  // Adds a reference on success; an unknown id leaves `out` untouched.
  virtual result_t QueryInterface(InterfaceId id, void** out) = 0;

 protected:
  ~IObject() = default;
};

// The base of every interface through which an object is told of events. Who tells events does not
// own those who hear them: a component's references by such an interface keep it alive, but not
// connected.
struct IEvents : IObject {};

// Counts the living framework objects of this binary (the module, or the program that holds it).
// The host asks for it before it unloads the module.
inline std::atomic<std::int32_t> g_objectCount{0};

struct CountedObject {
  CountedObject() { ++g_objectCount; }
  CountedObject(const CountedObject&) : CountedObject() {}
  CountedObject& operator=(const CountedObject&) = default;
  ~CountedObject() { --g_objectCount; }
};

template <class I>
class objptr_t {
 public:
  objptr_t() = default;
  objptr_t(std::nullptr_t) {}
  objptr_t(I* object) : m_object(object) {
    if (m_object) m_object->AddRef();
  }
  objptr_t(const objptr_t& other) : objptr_t(other.m_object) {}
  objptr_t(objptr_t&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
  template <class Derived>
  requires std::is_convertible_v<Derived*, I*> objptr_t(const objptr_t<Derived>& other)
      : objptr_t(other.Get()) {}
  ~objptr_t() {
    if (m_object) m_object->Release();
  }
  objptr_t& operator=(objptr_t other) noexcept {
    std::swap(m_object, other.m_object);
    return *this;
  }

  // Takes over a reference that the caller owns, as an out-pointer gives it.
  static objptr_t Adopt(I* object) {
    objptr_t result;
    result.m_object = object;
    return result;
  }
  // Gives the reference away.
  I* Detach() { return std::exchange(m_object, nullptr); }
  // Lets an operation fill the pointer; what it held is released first.
  I** Ref() {
    *this = nullptr;
    return &m_object;
  }
  void** RefVoid() { return reinterpret_cast<void**>(Ref()); }

  I* Get() const { return m_object; }
  I* operator->() const { return m_object; }
  I& operator*() const { return *m_object; }
  explicit operator bool() const { return m_object != nullptr; }
  friend bool operator==(const objptr_t& a, const objptr_t& b) { return a.m_object == b.m_object; }

 private:
  I* m_object = nullptr;
};

// Answers `id` with the interface `I` of the object, or with one that `I` extends.
template <class I, class Object>
bool AnswerInterface(Object& object, InterfaceId id, void** out) {
  if constexpr (requires { typename I::Base; }) {
    if (AnswerInterface<typename I::Base>(static_cast<I&>(object), id, out)) return true;
  }
  if (id != I::iid) return false;
  I& answer = static_cast<I&>(object);
  answer.AddRef();
  *out = &answer;
  return true;
}

// The base of plain framework objects. The first interface also answers id 0. An object starts
// with one reference, which MakeObject hands over.
template <class First, class... Others>
class Object : public First, public Others..., private CountedObject {
 public:
  std::uint32_t AddRef() override { return ++m_references; }
  std::uint32_t Release() override {
    const std::uint32_t left = --m_references;
    if (left == 0) delete this;
    return left;
  }
  result_t QueryInterface(InterfaceId id, void** out) override {
    if (id == IObject::iid) {
      AddRef();
      *out = static_cast<First*>(this);
      return sOk;
    }
    const bool answered =
        AnswerInterface<First>(*this, id, out) || (... || AnswerInterface<Others>(*this, id, out));
    return answered ? sOk : eNoInterface;
  }

  virtual ~Object() = default;

 private:
  std::atomic<std::uint32_t> m_references{1};
};

template <class T, class... Arguments>
objptr_t<T> MakeObject(Arguments&&... arguments) {
  return objptr_t<T>::Adopt(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace qon
