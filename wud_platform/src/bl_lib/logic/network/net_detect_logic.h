// Answers what the updater asks about the network: whether it may ping, for whom it acts, by which
// proxy it reaches an address, and where its servers are.
#pragma once

#include "platform/tessel/impersonation.h"
#include "platform/tessel/records/network_requests.h"
#include "platform/tessel/records/updater_settings.h"
#include "wud_platform/bl/interfaces/host_file_controller.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class NetDetectLogic final : public Logic<> {
 public:
  NetDetectLogic(LogicEnvironment& environment,
                 qon::objptr_t<IHostFileController> hostFileController);

 private:
  // These answer codes of the older framework; 1 stands for an answered question.
  result_t OnMessage(const tessel::Message& message);
  result_t OnPingFlagRequest(const tessel::MessageBuffer& buffer);
  result_t OnProxyAddressRequest(tessel::cProxyAddressRequest& request);
  result_t OnInetServerUrlsRequest(tessel::cInetServerUrlsRequest& request);
  result_t OnImpersonate();

  result_t ReadPingFlag(std::uint32_t& flag);
  // False when the user at the console is to be taken instead.
  bool ImpersonateAccount(tessel::IImpersonation& impersonation);
  bool GetAccount(tessel::cUpdaterTaskSettings& settings) const;

  const qon::objptr_t<IHostFileController> m_hostFileController;
};

}  // namespace bl
