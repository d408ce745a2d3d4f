// DICOM and HL7 share what this header declares. Every call of this companion runs on the caller's thread, may be made
// on any thread, and logs why it fails. Texts are UTF-8. Patient data stays out of the log.
//
//   dicom_network.h   echo, query, worklist, download, upload
//   dicom_files.h     information, conversions, DICOMDIR
//   dicom_video.h     what turns an MP4 stream into a DICOM file
//   hl7.h             HL7 version 2 over MLLP
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>

namespace orva::medical {

enum class [[nodiscard]] Result{Done,        Failed,     NothingFound, InvalidArgument, NotSupported,
                                Unreachable, // no connection, or one that broke or stalled
                                Refused,     // by the peer
                                Unreadable,  Unwritable, Cancelled};

struct Peer {
  std::string host;
  uint32_t port = 0;
  std::string theirName, ourName;  // AE titles, or HL7's "application^facility"
  std::function<bool()> isAborted; // polled during every wait
};

// Returns how long a peer may stay silent: 30 s, or what ORVA_MEDICAL_TIMEOUT_MS says.
std::chrono::milliseconds PeerTimeout();

// Logs "what: why" and returns `result`.
Result Fail(Result result, const std::string& what, const std::string& why);
Result Fail(Result result, const Peer& peer, const std::string& why);

std::string LocalTimeText(const char* format); // now, in strftime's formats

} // namespace orva::medical
