// Provides the sockets under DCMTK's associations. DCMTK's own can't be aborted, raise SIGPIPE, and let a peer that
// trickles hold them for ever.
#pragma once

#include "companions/medical/dicom/toolkit.h"

#include <dcmtk/dcmnet/assoc.h>
#include <dcmtk/dcmnet/dcmlayer.h>

namespace orva::medical {

using Clock = std::chrono::steady_clock;

// A link has the state of one connection. DCMTK owns the socket, and frees it at a time of its choice.
struct Link {
  // The peer gets the whole time-out again: for each message, and for each few kilobytes of it.
  void RenewDeadline() {
    deadline = std::min(Clock::now() + PeerTimeout(), lastDeadline);
    bytesSinceRenewal = 0;
  }

  const std::function<bool()>& isAborted;
  int socket = -1;
  Clock::time_point deadline = {};
  Clock::time_point lastDeadline = Clock::time_point::max(); // no renewal goes beyond it
  size_t bytesSinceRenewal = 0;
  size_t readBudget = SIZE_MAX;
  const char* failure = nullptr; // once set, the connection looks closed to every read
};

// Makes the connections of one operation.
class Network final : private DcmTransportLayer {
 public:
  Network() = default;
  ~Network() override;

  OFCondition Open(uint16_t listeningPort = 0);
  T_ASC_Network* For(Link& link); // the next connection is this link's
  int ListeningSocket() const;

 private:
  DcmTransportConnection* createConnection(DcmNativeSocketType socket, OFBool isSecure) override;

  T_ASC_Network* network = nullptr;
  Link* nextLink = nullptr;
};

// DCMTK knows IPv4 only, and cuts long names. The result is empty when the host has no such address.
std::string FindIpv4Address(const std::string& host);

} // namespace orva::medical
