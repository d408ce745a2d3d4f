// Provides the sockets under DCMTK's associations. DCMTK's own can't be aborted, raise SIGPIPE, and let a peer that
// trickles hold them for ever.
#pragma once

#include "companions/medical/dicom/toolkit.h"

#include <string>
#include <vector>

#include <dcmtk/dcmnet/assoc.h>
#include <dcmtk/dcmnet/dcmlayer.h>

namespace orva::medical {

using Clock = std::chrono::steady_clock;

constexpr long MaxPduBytes = 16384; // the longest that we receive
constexpr int ConnectSeconds = 1;   // for one attempt, which can't be aborted

// A link has the state of one connection. DCMTK owns the socket, and frees it at a time of its choice.
struct Link {
  // The peer gets the whole time-out again: for each message, and for each few kilobytes of it.
  void RenewDeadline(std::chrono::milliseconds patience = PeerTimeout()) {
    deadline = Clock::now() + patience;
    bytesSinceRenewal = 0;
  }

  const std::function<bool()>& isAborted;
  int socket = -1;
  Clock::time_point deadline = {};
  size_t bytesSinceRenewal = 0;
  size_t readBudget = SIZE_MAX;
  std::string received = {};     // was read before DCMTK got the socket, and comes first
  const char* failure = nullptr; // once set, the connection looks closed to every read
  bool hasTimedOut = false;      // that was the first failure
};

// Makes the connections of one operation.
class Network final : private DcmTransportLayer {
 public:
  Network() = default;
  ~Network() override;

  OFCondition Open(uint16_t listeningPort = 0);
  OFCondition Request(Link& link, T_ASC_Parameters* parameters, T_ASC_Association** association);
  // Takes over a socket, from which `link.received` has the whole request. Any thread may call it.
  OFCondition Accept(Link& link, int socket, T_ASC_Association** association);
  int ListeningSocket() const;

 private:
  DcmTransportConnection* createConnection(DcmNativeSocketType socket, OFBool isSecure) override;

  T_ASC_Network* network = nullptr;
  Link* nextLink = nullptr;
};

// DCMTK knows IPv4 only, and cuts long names.
std::vector<std::string> FindIpv4Addresses(const std::string& host);

} // namespace orva::medical
