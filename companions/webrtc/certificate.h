// The certificate that this process shows to the peers of its calls. It has an elliptic key, as every WebRTC peer can
// check; that of GStreamer is an RSA one, which some refuse.
#pragma once

#include <string>

namespace orva::webrtc {

struct Certificate {
  std::string pem;         // with its private key
  std::string fingerprint; // as in a description: the SHA-256 as "AB:CD:..."
};

const Certificate& OwnCertificate(); // made by the first call

} // namespace orva::webrtc
