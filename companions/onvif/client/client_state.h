// The files of the client share these types.
#pragma once

#include "companions/onvif/client.h"
#include "companions/onvif/client/connection.h"

namespace orva::onvif {

struct RemotePreset {
  std::string token, name;
};

struct RemoteTour {
  std::string token;
  Tour tour;
};

struct PtzLists {
  std::vector<RemotePreset> presets;
  std::vector<RemoteTour> tours;
  uint32_t currentTour = 0;
};

class Client : public Connection {
 public:
  using Connection::Connection;

  std::mutex listsLock;                     // guards ptzLists, never held during a request
  std::map<std::string, PtzLists> ptzLists; // by profile
};

inline Result ResultOf(const Reply& reply) { return reply ? Result::Success : Result::Failed; }

Inventory ReadInventory(Connection& connection, const Connection::IsCanceled& isCanceled);

} // namespace orva::onvif
