// This is a BlockingTcp inside TLS. The server's certificate has to be valid for its name, by the system's authorities
// or by those in the file that SSL_CERT_FILE names, or else to be one that the host trusts by itself.
#pragma once

#include "companions/net/blocking_tcp.h"

#include <memory>

struct gnutls_session_int;
struct gnutls_certificate_credentials_st;

namespace orva::net {

class TlsTcp : public BlockingTcp {
 public:
  using BlockingTcp::BlockingTcp;
  ~TlsTcp() override;

  bool Connect(const std::string& host, uint16_t port, const std::string& adapter) override;
  bool Send(std::string_view bytes) override;
  bool ReceiveAvailable(std::string& bytes) override; // takes all that the socket has told, so it can be polled
  std::string ErrorText() const override;

 private:
  struct Free {
    void operator()(gnutls_session_int* session) const;
    void operator()(gnutls_certificate_credentials_st* credentials) const;
  };
  bool ShakeHands(const std::string& host);
  bool VerifyPeer();
  bool WaitAfter(int result);

  std::unique_ptr<gnutls_certificate_credentials_st, Free> credentials;
  std::unique_ptr<gnutls_session_int, Free> session;
  std::string serverName, reason;
};

} // namespace orva::net
