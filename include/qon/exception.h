// Exceptions carry failures inside a component; at an interface ManageException turns them into
// result codes. The source name and line of an exception are fixed: support tools group failures by
// them, so they do not follow the real line.
#pragma once

#include <exception>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
#include "qon/object.h"
#include "qon/result.h"

namespace qon {

class Exception : public std::exception {
 public:
  Exception(const char* source, std::uint32_t line, std::u16string message = {})
      : m_source(source), m_line(line), m_message(std::move(message)) {}
  Exception(const Exception& other)
      : std::exception(other),
        m_source(other.m_source),
        m_line(other.m_line),
        m_message(other.m_message),
        m_nested(other.m_nested ? other.m_nested->Clone() : nullptr) {}
  Exception& operator=(const Exception&) = delete;

  // All there is to say, also of the exceptions that it wraps: for those who know no more than the
  // standard exception.
  const char* what() const noexcept override;
  // Of the class.
  virtual const char* Name() const noexcept = 0;
  virtual std::u16string Description() const { return m_message; }
  [[noreturn]] virtual void Rethrow() const = 0;
  virtual std::unique_ptr<Exception> Clone() const = 0;

  const char* Source() const { return m_source; }
  std::uint32_t Line() const { return m_line; }
  const std::u16string& Message() const { return m_message; }
  const Exception* Nested() const { return m_nested.get(); }
  void SetNested(std::unique_ptr<Exception> nested) { m_nested = std::move(nested); }

 private:
  const char* m_source;
  std::uint32_t m_line;
  std::u16string m_message;
  std::unique_ptr<Exception> m_nested;
  // Made when somebody asks for it.
  mutable std::once_flag m_isTextMade;
  mutable std::string m_text;
};

// Stands between a class and its base, so that a copy keeps its class. `Derived` names itself in
// `kName`.
template <class Derived, class Base>
class ExceptionBase : public Base {
 public:
  using Base::Base;
  const char* Name() const noexcept override { return Derived::kName; }
  [[noreturn]] void Rethrow() const override { throw static_cast<const Derived&>(*this); }
  std::unique_ptr<Exception> Clone() const override {
    return std::make_unique<Derived>(static_cast<const Derived&>(*this));
  }
};

class ResultCodeException : public ExceptionBase<ResultCodeException, Exception> {
 public:
  static constexpr const char* kName = "ResultCodeException";
  ResultCodeException(const char* source, std::uint32_t line, result_t result,
                      std::u16string message = {})
      : ExceptionBase(source, line, std::move(message)), m_result(result) {}
  std::u16string Description() const override;
  result_t Result() const { return m_result; }

 private:
  result_t m_result;
};

struct CheckResultFailedException : ExceptionBase<CheckResultFailedException, ResultCodeException> {
  static constexpr const char* kName = "CheckResultFailedException";
  using ExceptionBase::ExceptionBase;
};

struct CheckFailedException : ExceptionBase<CheckFailedException, Exception> {
  static constexpr const char* kName = "CheckFailedException";
  using ExceptionBase::ExceptionBase;
};

class GetInterfaceException : public ExceptionBase<GetInterfaceException, ResultCodeException> {
 public:
  static constexpr const char* kName = "GetInterfaceException";
  GetInterfaceException(InterfaceId id, const char* source, std::uint32_t line, result_t result)
      : ExceptionBase(source, line, result), m_id(id) {}
  std::u16string Description() const override;

 private:
  InterfaceId m_id;
};

class BadQueryInterfaceException : public ExceptionBase<BadQueryInterfaceException, Exception> {
 public:
  static constexpr const char* kName = "BadQueryInterfaceException";
  BadQueryInterfaceException(InterfaceId id, const char* source, std::uint32_t line)
      : ExceptionBase(source, line), m_id(id) {}
  std::u16string Description() const override;

 private:
  InterfaceId m_id;
};

// Without a result it takes the thread's last Win32 error when it is constructed.
struct SystemException : ExceptionBase<SystemException, ResultCodeException> {
  static constexpr const char* kName = "SystemException";
  using ExceptionBase::ExceptionBase;
  SystemException(const char* source, std::uint32_t line, std::u16string message);
};

namespace datetime {
// Rethrown or cloned it becomes a plain SystemException.
struct TimeSystemError : SystemException {
  using SystemException::SystemException;
  const char* Name() const noexcept override { return "TimeSystemError"; }
};
}  // namespace datetime

struct RuntimeError : ExceptionBase<RuntimeError, Exception> {
  static constexpr const char* kName = "RuntimeError";
  using ExceptionBase::ExceptionBase;
};

struct InvalidArgumentException : ExceptionBase<InvalidArgumentException, ResultCodeException> {
  static constexpr const char* kName = "InvalidArgumentException";
  using ExceptionBase::ExceptionBase;
};

struct InvalidResultException : ExceptionBase<InvalidResultException, ResultCodeException> {
  static constexpr const char* kName = "InvalidResultException";
  using ExceptionBase::ExceptionBase;
};

struct LockError : std::exception {
  const char* what() const noexcept override { return "LockError"; }
};

namespace contract {
struct RequireViolation : ExceptionBase<RequireViolation, Exception> {
  static constexpr const char* kName = "RequireViolation";
  using ExceptionBase::ExceptionBase;
};
struct InvariantViolation : ExceptionBase<InvariantViolation, Exception> {
  static constexpr const char* kName = "InvariantViolation";
  using ExceptionBase::ExceptionBase;
};
struct EnsureViolation : ExceptionBase<EnsureViolation, Exception> {
  static constexpr const char* kName = "EnsureViolation";
  using ExceptionBase::ExceptionBase;
};
}  // namespace contract

// "name - description. At source(line) ".
std::u16string DisplayText(const Exception& exception);
// The display texts of an exception and of those it wraps, as traces show them: in bytes, with a
// placeholder for a text that has other characters.
std::string DisplayChain(const Exception& exception);

// Only inside a catch-all block: traces `text` and the exception in flight, and gives its code.
result_t ManageException(ITracer* tracer, std::uint32_t level, const char* text);
result_t ManageException(ITracer* tracer, const char* text);
result_t ManageException(IServiceLocator* locator, const char* text);
result_t ManageException();

// Checks that throw.
inline void CheckResult(result_t result, const char* source, std::uint32_t line) {
  if (!QON_SUCCEEDED(result)) throw CheckResultFailedException(source, line, result);
}
inline void Check(bool condition, const char* source, std::uint32_t line) {
  if (!condition) throw CheckFailedException(source, line);
}

// The body of an operation that others call: what it throws is traced and becomes the result. A
// body that returns nothing succeeds.
template <class Body>
result_t Guard(ITracer* tracer, Body&& body) {
  try {
    if constexpr (std::is_void_v<decltype(body())>) {
      body();
      return sOk;
    } else {
      return body();
    }
  } catch (...) {
    return ManageException(tracer, "");
  }
}

// Checks that trace at level 300 and return the result. The expression is the text that support
// tools know the check by.
result_t TraceFailedResult(ITracer* tracer, const char* source, std::uint32_t line,
                           const char* expression, result_t result, std::string_view message = {});
bool TraceFailedCheck(ITracer* tracer, const char* source, std::uint32_t line,
                      const char* expression, bool condition, std::string_view message = {});

// The same as exceptions. Within a Guard such a line fails the whole operation with the result.
inline void RequireResult(ITracer* tracer, const char* source, std::uint32_t line,
                          const char* expression, result_t result, std::string_view message = {}) {
  CheckResult(TraceFailedResult(tracer, source, line, expression, result, message), source, line);
}
inline void RequireCheck(ITracer* tracer, const char* source, std::uint32_t line,
                         const char* expression, bool condition, std::string_view message = {}) {
  Check(TraceFailedCheck(tracer, source, line, expression, condition, message), source, line);
}

// The service that answers `I`, or an exception.
template <class I>
objptr_t<I> GetInterface(IServiceLocator* locator, ClassId clsid = 0) {
  objptr_t<I> result;
  const result_t code =
      locator ? locator->GetService(I::iid, clsid, result.RefVoid()) : eNotInitialized;
  if (!QON_SUCCEEDED(code)) {
    throw GetInterfaceException(I::iid, "include\\qon\\rtl\\error_handling\\../objclient", 110,
                                code);
  }
  return result;
}

// The same for services that may be absent, or fail in any other way.
template <class I>
objptr_t<I> TryGetInterface(IServiceLocator* locator, ClassId clsid = 0) {
  objptr_t<I> result;
  try {
    if (locator && QON_SUCCEEDED(locator->GetService(I::iid, clsid, result.RefVoid()))) {
      return result;
    }
  } catch (...) {
  }
  return {};
}

}  // namespace qon
