#include "qon/exception.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "platform/testing/host.h"
#include "platform/windows/last_error.h"

namespace qon {
namespace {

constexpr const char* kSource = "logic\\reset_settings";

TEST(Exception, DescribesItself) {
  EXPECT_EQ(CheckResultFailedException(kSource, 1, eNotFound).Description(),
            u"0x8000004c (Not found)");
  EXPECT_EQ(ResultCodeException(kSource, 1, eInvalidArgument, u"Failed").Description(),
            u"Failed: 0x80000046 (Invalid argument)");
  EXPECT_EQ(GetInterfaceException(0x6EF3329B, kSource, 1, eNotSupported).Description(),
            u"0x80000042 (Not supported): iid = 0x6ef3329b");
  EXPECT_EQ(BadQueryInterfaceException(0x0FF1D94D, kSource, 1).Description(), u"iid = 0x0ff1d94d");
  EXPECT_EQ(DisplayText(CheckFailedException(kSource, 201)),
            u"CheckFailedException - . At logic\\reset_settings(201) ");
  windows::SetLastError(2);
  EXPECT_EQ(SystemException(kSource, 1, u"Open").Description(),
            u"Open: 0x80010102 (File not found)");
  EXPECT_EQ(SystemException(kSource, 1, eNotFound, u"Can't create weak ptr").Description(),
            u"Can't create weak ptr: 0x8000004c (Not found)");
}

TEST(Exception, ACopyKeepsItsClassAndWhatItWraps) {
  CheckResultFailedException outer(kSource, 1, eNotFound);
  outer.SetNested(std::make_unique<RuntimeError>(kSource, 2, u"\u0416"));
  const std::unique_ptr<Exception> copy = outer.Clone();
  try {
    copy->Rethrow();
  } catch (const CheckResultFailedException& e) {
    EXPECT_EQ(e.Result(), eNotFound);
    EXPECT_STREQ(
        e.what(),
        "CheckResultFailedException - 0x8000004c (Not found). At logic\\reset_settings(1) ;"
        "<Exception display text conversion error>");
  }

  const datetime::TimeSystemError time(kSource, 3, u"");
  EXPECT_STREQ(time.Name(), "TimeSystemError");
  EXPECT_STREQ(time.Clone()->Name(), "SystemException");
  EXPECT_THROW(time.Rethrow(), SystemException);
}

template <class Thrown>
result_t Managed(const Thrown& thrown, ITracer* tracer = nullptr, const char* text = nullptr) {
  try {
    throw thrown;
  } catch (...) {
    return ManageException(tracer, text);
  }
}

TEST(ManageException, MapsEveryExceptionToACode) {
  EXPECT_EQ(Managed(contract::RequireViolation(kSource, 1)), Code(0x80000073));
  EXPECT_EQ(Managed(contract::InvariantViolation(kSource, 1)), Code(0x80000074));
  EXPECT_EQ(Managed(contract::EnsureViolation(kSource, 1)), Code(0x80000075));
  EXPECT_EQ(Managed(CheckResultFailedException(kSource, 1, eNotFound)), eNotFound);
  EXPECT_EQ(Managed(ResultCodeException(kSource, 1, sOk)), eUnexpected);
  EXPECT_EQ(Managed(RuntimeError(kSource, 1)), eUnknownException);
  EXPECT_EQ(Managed(std::bad_alloc()), eOutOfMemory);
  EXPECT_EQ(Managed(std::length_error("")), eOutOfMemory);
  EXPECT_EQ(Managed(std::runtime_error("")), eUnknownException);
  EXPECT_EQ(Managed(7), eUnknownException);
}

TEST(ManageException, TracesTheException) {
  fake::Host host;
  Managed(CheckResultFailedException(kSource, 1, eNotFound), host.tracer.Get(), "Reset failed: ");
  Managed(std::runtime_error("plain"), host.tracer.Get());
  Managed(7, host.tracer.Get(), "never written");
  try {
    throw std::bad_alloc();
  } catch (...) {
    EXPECT_EQ(ManageException(host.Locator(), "by locator: "), eOutOfMemory);
    host.Remove<ITracer>();
    EXPECT_EQ(ManageException(host.Locator(), "no tracer"), eOutOfMemory);
  }
  EXPECT_EQ(host.tracer->Text(),
            "300 Reset failed: CheckResultFailedException - 0x8000004c (Not found). At "
            "logic\\reset_settings(1) \n"
            "300 plain\n"
            "300 by locator: std::bad_alloc\n");
}

TEST(Checks, TraceTheFailedExpression) {
  const auto tracer = MakeObject<fake::Tracer>();
  EXPECT_EQ(TraceFailedResult(tracer.Get(), kSource, 201, "userPreferences->ResetUserSettings()",
                              eInvalidArgument),
            eInvalidArgument);
  EXPECT_FALSE(TraceFailedCheck(tracer.Get(), kSource, 7, "ready", false, "too early"));
  EXPECT_EQ(TraceFailedResult(tracer.Get(), kSource, 1, "Call()", sFalse), sFalse);
  EXPECT_EQ(tracer->Text(),
            "300 logic\\reset_settings:201(userPreferences->ResetUserSettings()),(QON_SUCCEEDED("
            "_result)) failed: result = 0x80000046\n"
            "300 logic\\reset_settings:7(ready),(bool) failed: result = 0, too early\n");
}

TEST(GetInterface, ThrowsWhenThereIsNone) {
  fake::Host host;
  EXPECT_TRUE(GetInterface<ITracer>(host.Locator()));
  host.Remove<ITracer>();
  EXPECT_FALSE(TryGetInterface<ITracer>(host.Locator()));
  try {
    GetInterface<ITracer>(host.Locator());
    ADD_FAILURE();
  } catch (const GetInterfaceException& e) {
    EXPECT_EQ(DisplayText(e),
              u"GetInterfaceException - 0x80000001 (Interface not supported): iid = 0x6ef3329b. At "
              u"include\\qon\\rtl\\error_handling\\../objclient(110) ");
  }
  EXPECT_THROW(GetInterface<ITracer>(nullptr), GetInterfaceException);
}

}  // namespace
}  // namespace qon
