/*
 * Makes the texts of exceptions and turns the one in flight into a result code. DisplayChain joins
 * the DisplayText of an exception and of those nested in it, and DisplayText asks the virtual Name
 * and Description, so a class changes its text by overriding these. The shorter ManageException
 * overloads lead to the one that sorts exceptions by class.
 */
#include "qon/exception.h"

#include <new>
#include <stdexcept>

#include "platform/windows/last_error.h"
#include "qon/number_text.h"
#include "qon/text.h"
#include "qon/trace.h"

namespace qon {
namespace {

std::u16string WithInterfaceId(std::u16string text, InterfaceId id) {
  // BadQueryInterfaceException passes no message, so its description is the id alone.
  if (!text.empty()) text += u": ";
  return text + u"iid = " + HexText16(id);
}

}  // namespace

const char* Exception::what() const noexcept {
  try {
    // Made once, even if several threads ask. The text is kept in the exception, so the pointer
    // lives as long as that does. If making it throws, the flag stays unset and the next call
    // tries again.
    std::call_once(m_isTextMade, [this] { m_text = DisplayChain(*this); });
    return m_text.c_str();
  } catch (...) {
    return Name();
  }
}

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
    : ExceptionBase(source, line, Win32ErrorToResult(windows::GetLastError()), std::move(message)) {
}

std::u16string DisplayText(const Exception& exception) {
  auto text = string_cast<std::u16string>(exception.Name()) + u" - " + exception.Description() +
              u". At " + string_cast<std::u16string>(exception.Source()) + u"(";
  AppendNumber(text, exception.Line());
  return text + u") ";
}

std::string DisplayChain(const Exception& exception) {
  std::string text;
  for (const Exception* e = &exception; e; e = e->Nested()) {
    if (e != &exception) text += ';';
    if (!QON_SUCCEEDED(text::Utf16ToMultiByte(DisplayText(*e), text, text.size()))) {
      // A text that can't be converted doesn't end the loop; the nested ones still follow.
      text += "<Exception display text conversion error>";
    }
  }
  return text;
}

result_t ManageException(ITracer* tracer, std::uint32_t level, const char* text) {
  result_t result = eUnknownException;
  const auto trace = [&](const std::exception& e, result_t code) {
    // Set before tracing, so that the code survives if tracing throws.
    result = code;
    QON_TRACE(tracer, level) << (text ? text : "") << e;
  };
  try {
    try {
      // Needs an exception in flight; without one the program terminates. The handlers run from
      // special to general: with std::exception first, a ResultCodeException would lose its code.
      throw;
    } catch (const contract::RequireViolation& e) {
      trace(e, Code(0x80000073));
    } catch (const contract::InvariantViolation& e) {
      trace(e, Code(0x80000074));
    } catch (const contract::EnsureViolation& e) {
      trace(e, Code(0x80000075));
    } catch (const ResultCodeException& e) {
      // An exception must not come out as success, even if it carries sOk.
      trace(e, e.Result() == sOk ? eUnexpected : e.Result());
    } catch (const std::bad_alloc& e) {
      trace(e, eOutOfMemory);
    } catch (const std::length_error& e) {
      trace(e, eOutOfMemory);
    } catch (const std::exception& e) {
      trace(e, eUnknownException);
    }
  } catch (...) {
    // Not a standard exception, or there was no memory to trace one: the result stands.
  }
  return result;
}

result_t ManageException(ITracer* tracer, const char* text) {
  return ManageException(tracer, 300, text);
}

result_t ManageException(IServiceLocator* locator, const char* text) {
  // TryGetInterface swallows its own failures, so they can't replace the exception being handled.
  // The temporary holds the tracer until the call returns.
  return ManageException(TryGetInterface<ITracer>(locator).Get(), 300, text);
}

result_t ManageException() { return ManageException(nullptr, 300, nullptr); }

result_t TraceFailedResult(ITracer* tracer, const char* source, std::uint32_t line,
                           const char* expression, result_t result, std::string_view message) {
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(tracer, 300) << source << ":" << line << "(" << expression
                           << "),(QON_SUCCEEDED(_result)) failed: result = " << Hex{result}
                           << (message.empty() ? "" : ", ") << message;
  }
  // Handed back unchanged, so that RequireResult can pass it on to CheckResult.
  return result;
}

bool TraceFailedCheck(ITracer* tracer, const char* source, std::uint32_t line,
                      const char* expression, bool condition, std::string_view message) {
  if (!condition) {
    QON_TRACE(tracer, 300) << source << ":" << line << "(" << expression
                           << "),(bool) failed: result = 0" << (message.empty() ? "" : ", ")
                           << message;
  }
  return condition;
}

}  // namespace qon
