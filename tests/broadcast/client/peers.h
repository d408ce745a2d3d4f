// These are other people's servers and senders on loopback, or on another host of a private network, for the length of
// a test.
#pragma once

#include "tests/support/child_process.h"
#include "tests/support/nginx_rtmp.h"
#include "tests/support/numbered_clip.h"
#include "tests/support/tcp_peer.h"
#include "tests/support/temporary_directory.h"

#include <list>

namespace orva::test::client {

// These options of ffmpeg give H.264 with B-frames and a key frame every 0.4 s.
inline const std::string H264 = "-c:v libx264 -preset veryfast -bf 2 -b_strategy 0 -g 10 -sc_threshold 0 ";

class Peers {
 public:
  explicit Peers(std::string host = "127.0.0.1") : host(std::move(host)) {}
  std::string Address() const { return host + ":" + std::to_string(port); }
  std::string File(std::string_view name) const { return directory.File(name); }

  ChildProcess& Run(const std::string& command) { return processes.emplace_back(command); }
  ChildProcess& Listen(const std::string& command); // returns when it has the port
  void KillAll() { processes.clear(); }
  void SignalAll(int number) {
    for (ChildProcess& process : processes) process.Signal(number);
  }

  // Sends the file at its own speed, without encoding. `output` is the format, other options and the URL.
  static std::string FfmpegSends(const std::string& file, const std::string& output);
  // These return the URL.
  std::string ServeTs(const std::string& file); // serves one client over TCP
  // The payloaders are GStreamer's for a Matroska file's streams; either may be empty.
  std::string ServeRtsp(const std::string& file, const std::string& videoPayloader, const std::string& audioPayloader,
                        const std::string& userAndPassword = "");
  std::string ServeRtmp(const std::string& rules = ""); // the stream key is to be appended
  // Serves in TLS what another server has at this port. The certificate is in the file "certificate.pem".
  void ServeTls(uint16_t plainPort, const std::string& certificateSubject);
  // Serves the directory over HTTP, or with a subject over HTTPS. "/private" is refused, "/locked" needs a login of the
  // file "passwords", and "/redirect?URL" leads there.
  std::string ServeWeb(const std::string& certificateSubject = "");

  const std::string host;
  const uint16_t port = FreePort();
  const TemporaryDirectory directory;

 private:
  void MakeCertificate(const std::string& subject) const;

  std::optional<NginxRtmp> rtmp;
  std::list<ChildProcess> processes;
};

} // namespace orva::test::client
