// Runs nginx with its RTMP module: it takes publishers, and serves them under rtmp://<address>:<port>/live/.
#pragma once

#include "tests/support/child_process.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/wait.h"

namespace orva::test {

class NginxRtmp {
 public:
  // `rules` are further directives of the application. Without any, a viewer gets audio at once, and video from the
  // next key frame on.
  explicit NginxRtmp(uint16_t port, const std::string& rules = "wait_video on;",
                     const std::string& address = "127.0.0.1")
      : process("/usr/sbin/nginx -e stderr -p " + directory.Path() + " -c " +
                directory.Write("nginx.conf", Configuration(address + ":" + std::to_string(port), rules))) {
    if (!WaitUntil([&] { return IsPortOpen(port) || process.HasEnded(); }) || process.HasEnded())
      throw std::runtime_error("nginx doesn't start: " + process.Output());
  }

  pid_t Id() const { return process.Id(); }

 private:
  // Large chunks halve nginx's work.
  static std::string Configuration(const std::string& listenAt, const std::string& rules) {
    return "load_module /usr/lib/nginx/modules/ngx_rtmp_module.so; daemon off; master_process off; pid nginx.pid;"
           "error_log stderr; events { worker_connections 2048; }"
           "rtmp { access_log off; server { listen " +
           listenAt + "; chunk_size 60000; application live { live on; " + rules + " } } }";
  }

  const TemporaryDirectory directory;
  ChildProcess process;
};

} // namespace orva::test
