#include "tests/broadcast/client/peers.h"

#include "tests/support/paths.h"
#include "tests/support/wait.h"

namespace orva::test::client {

ChildProcess& Peers::Listen(const std::string& command) {
  ChildProcess& process = Run(command);
  const auto isReady = [&] { return IsPortOpen(port) || process.HasEnded(); };
  if (!WaitUntil(isReady, std::chrono::seconds(60)) || process.HasEnded())
    throw std::runtime_error(command + ": " + process.Output());
  return process;
}

std::string Peers::FfmpegSends(const std::string& file, const std::string& output) {
  return "ffmpeg -v error -re -i " + file + " -map 0 -c copy " + output;
}

std::string Peers::ServeTs(const std::string& file) {
  Listen(FfmpegSends(file, "-f mpegts 'tcp://" + Address() + "?listen'"));
  return "tcp://" + Address();
}

std::string Peers::ServeRtsp(const std::string& file, const std::string& videoPayloader,
                             const std::string& audioPayloader, const std::string& userAndPassword) {
  std::string pipeline = "( filesrc location=" + file + " ! matroskademux name=file ";
  if (!videoPayloader.empty()) pipeline += "file.video_0 ! queue ! " + videoPayloader + " name=pay0 ";
  if (!audioPayloader.empty())
    pipeline += "file.audio_0 ! queue ! " + audioPayloader + (videoPayloader.empty() ? " name=pay0 " : " name=pay1 ");
  Listen(BuildPath("tests/broadcast/client/gst_rtsp_peer ") + host + " " + std::to_string(port) + " '" + pipeline +
         ")' " + userAndPassword);
  return "rtsp://" + Address() + "/clip";
}

std::string Peers::ServeRtmp(const std::string& rules) {
  rtmp.emplace(port, rules, host);
  return "rtmp://" + Address() + "/live/";
}

void Peers::MakeCertificate(const std::string& subject) const {
  ChildProcess("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -subj /CN=" + subject +
               " -keyout " + File("key.pem") + " -out " + File("certificate.pem"))
      .Wait();
}

void Peers::ServeTls(uint16_t plainPort, const std::string& certificateSubject) {
  MakeCertificate(certificateSubject);
  Listen("socat OPENSSL-LISTEN:" + std::to_string(port) + ",bind=127.0.0.1,reuseaddr,fork,verify=0,cert=" +
         File("certificate.pem") + ",key=" + File("key.pem") + " TCP:127.0.0.1:" + std::to_string(plainPort));
}

std::string Peers::ServeWeb(const std::string& certificateSubject) {
  const bool isSecure = !certificateSubject.empty();
  if (isSecure) MakeCertificate(certificateSubject);
  std::string temporaryPaths;
  for (const char* kind : {"client_body", "proxy", "fastcgi", "uwsgi", "scgi"})
    temporaryPaths += kind + std::string("_temp_path .; ");
  directory.Write("nginx.conf",
                  "daemon off; master_process off; pid nginx.pid; error_log stderr; events {} http { access_log off; " +
                      temporaryPaths + "server { root .; listen " + Address() +
                      (isSecure ? " ssl; ssl_certificate certificate.pem; ssl_certificate_key key.pem;" : ";") +
                      " location /private { return 401; } location /locked { auth_basic a; auth_basic_user_file "
                      "passwords; } location /redirect { return 302 $args; } } }");
  Listen("/usr/sbin/nginx -e stderr -p " + directory.Path() + " -c nginx.conf");
  return (isSecure ? "https://localhost:" : "http://127.0.0.1:") + std::to_string(port);
}

} // namespace orva::test::client
