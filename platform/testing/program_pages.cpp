#include "platform/product/program_pages.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {

// Reads the file, and finds nothing in it.
class ProgramPages final : public qon::Object<product::IFileExaminer, product::IProgramExaminer> {
 public:
  explicit ProgramPages(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}

  qon::result_t Read(qon::IStream* file, std::uint32_t, std::uint32_t) override {
    m_calls->Add("ReadProgram");
    char buffer[4096];
    std::uint32_t count = 0;
    do {
      const qon::result_t result = file->Read(buffer, sizeof buffer, &count);
      if (!qon::QON_SUCCEEDED(result)) return result;
    } while (count);
    return qon::sOk;
  }
  qon::result_t Examine(const std::u16string& path, std::uint32_t) override {
    m_calls->Add("ExamineProgram", path);
    return qon::sOk;
  }

 private:
  const std::shared_ptr<CallLog> m_calls;
};

const HostService<ProgramPages, product::IFileExaminer, product::IProgramExaminer> kService;

}  // namespace
}  // namespace fake
