// Reads anything as the configuration of the dump server, and each line of it as the versions of a
// product and as a server, from which it draws.
//
// Watches: dump_server_config.cpp
#include "dump_server_config.h"

#include <sstream>
#include <typeinfo>

#include "qon/exception.h"

namespace {

void Choose(const std::string& config) {
  for (const std::int32_t draw : {0, 1, 0x7FFF}) {
    try {
      bl::ChooseDumpServer(config, {21, 3, 10, 394, 2}, bl::ReportFileKind::kDump, draw);
    } catch (const qon::ResultCodeException&) {
    } catch (const std::bad_cast&) {  // an address that is no text
    }
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  const std::string text(data, size);
  std::string products, servers;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    products += "<Product name='QIV' version='" + line + "'><Report type='product'/></Product>";
    servers += "<S chance='" + line + "' url='" + line + "'/>";
  }
  Choose(text);
  Choose("<C>" + products + "</C>");
  Choose("<C><Product name='QIV' version='21'><Report type='product'>" + servers +
         "</Report></Product></C>");
  return 0;
}
