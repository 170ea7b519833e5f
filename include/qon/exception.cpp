#include "qon/exception.h"

#include <new>
#include <stdexcept>

#include "platform/windows/last_error.h"
#include "qon/number_text.h"
#include "qon/trace.h"
#include "qon/utf.h"

namespace qon {
namespace {

std::u16string Widen(const char* text) {
  std::u16string result;
  for (; text && *text; ++text) result += static_cast<unsigned char>(*text);
  return result;
}

std::u16string WithInterfaceId(std::u16string text, InterfaceId id) {
  if (!text.empty()) text += u": ";
  return text + u"iid = " + HexText16(id);
}

template <class... Texts>
void TraceFailure(ITracer* tracer, std::uint32_t level, const Texts&... texts) {
  QON_TRACE(tracer, level).Write(texts...);
}

}  // namespace

std::u16string ResultCodeException::Description() const {
  std::u16string text = Message();
  if (!text.empty()) text += u": ";
  return text + HexText16(m_result) + u" (" + ResultCodeToText(m_result) + u")";
}

std::u16string GetInterfaceException::Description() const {
  return WithInterfaceId(ResultCodeException::Description(), m_id);
}

std::u16string BadQueryInterfaceException::Description() const {
  return WithInterfaceId(Exception::Description(), m_id);
}

SystemException::SystemException(const char* source, std::uint32_t line, std::u16string message)
    : ExceptionBase(source, line, Win32ErrorToResult(windows::GetLastError()),
                    std::move(message)) {}

std::u16string DisplayText(const Exception& exception) {
  return Widen(exception.what()) + u" - " + exception.Description() + u". At " +
         Widen(exception.Source()) + u"(" + Widen(std::to_string(exception.Line()).c_str()) + u") ";
}

std::string DisplayChain(const Exception& exception) {
  std::string text;
  for (const Exception* e = &exception; e; e = e->Nested()) {
    if (e != &exception) text += ';';
    text += ToUtf8(DisplayText(*e));
  }
  return text;
}

result_t ManageException(ITracer* tracer, std::uint32_t level, const char* text) {
  if (!text) text = "";
  const auto framework = [&](const Exception& e, result_t code) {
    TraceFailure(tracer, level, text, DisplayChain(e));
    return code;
  };
  const auto standard = [&](const std::exception& e, result_t code) {
    TraceFailure(tracer, level, text, e.what());
    return code;
  };
  // Tracing itself may run out of memory; the caller gets its code all the same.
  try {
    try {
      throw;
    } catch (const contract::RequireViolation& e) {
      return framework(e, Code(0x80000073));
    } catch (const contract::InvariantViolation& e) {
      return framework(e, Code(0x80000074));
    } catch (const contract::EnsureViolation& e) {
      return framework(e, Code(0x80000075));
    } catch (const ResultCodeException& e) {
      return framework(e, e.Result() == sOk ? eUnexpected : e.Result());
    } catch (const Exception& e) {
      return framework(e, eUnknownException);
    } catch (const std::bad_alloc& e) {
      return standard(e, eOutOfMemory);
    } catch (const std::length_error& e) {
      return standard(e, eOutOfMemory);
    } catch (const std::exception& e) {
      return standard(e, eUnknownException);
    }
  } catch (const std::bad_alloc&) {
    return eOutOfMemory;
  } catch (...) {
    return eUnknownException;
  }
}

result_t ManageException(ITracer* tracer, const char* text) {
  return ManageException(tracer, 300, text);
}

result_t ManageException(IServiceLocator* locator, const char* text) {
  return ManageException(TryGetInterface<ITracer>(locator).Get(), 300, text);
}

result_t ManageException() { return ManageException(nullptr, 300, nullptr); }

result_t TraceFailedResult(ITracer* tracer, const char* source, std::uint32_t line,
                           const char* expression, result_t result, std::string_view message) {
  if (!QON_SUCCEEDED(result)) {
    TraceFailure(tracer, 300, source, ":", line, "(", expression,
                 "),(QON_SUCCEEDED(_result)) failed: result = ", Hex{result},
                 message.empty() ? "" : ", ", message);
  }
  return result;
}

bool TraceFailedCheck(ITracer* tracer, const char* source, std::uint32_t line,
                      const char* expression, bool condition, std::string_view message) {
  if (!condition) {
    TraceFailure(tracer, 300, source, ":", line, "(", expression,
                 "),(bool) failed: result = 0", message.empty() ? "" : ", ", message);
  }
  return condition;
}

}  // namespace qon
