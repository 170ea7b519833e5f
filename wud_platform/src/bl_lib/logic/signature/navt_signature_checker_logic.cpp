#include "navt_signature_checker_logic.h"

#include "qon/filesystem.h"
#include "signature/signature_check.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<NavtSignatureCheckerLogic>(0xDE670B41);

result_t NavtSignatureCheckerLogic::CheckStorage(const std::u16string& name,
                                                 qon::IStream* storage) {
  return Guard([&] {
    const std::u16string root = ExpandEnvironmentString(u"%ProductRoot%");
    qon::Check(!root.empty(), "logic\\navt_signature_checker_logic", 32);
    if (signature::CheckStorageSignature(Tracer(), qon::filesystem::Join(root, u"zt.pbv"),
                                         qon::filesystem::Join(root, u"oper.pbv"), name, storage)) {
      return qon::sOk;
    }
    QON_TRACE(Tracer(), 300) << "Invalid storage signature for " << name;
    return qon::eInvalidSignature;
  });
}

}  // namespace bl
