#include "companions/net/tls_tcp.h"

#include <cstdlib>
#include <new>

#include <gnutls/gnutls.h>
#include <poll.h>

namespace orva::net {

void TlsTcp::Free::operator()(gnutls_session_int* session) const { gnutls_deinit(session); }
void TlsTcp::Free::operator()(gnutls_certificate_credentials_st* credentials) const {
  gnutls_certificate_free_credentials(credentials);
}

TlsTcp::~TlsTcp() {
  if (session) gnutls_bye(session.get(), GNUTLS_SHUT_WR); // the socket doesn't block
}

bool TlsTcp::Connect(const std::string& host, uint16_t port, const std::string& adapter) {
  return BlockingTcp::Connect(host, port, adapter) && ShakeHands(host);
}

bool TlsTcp::ShakeHands(const std::string& host) {
  gnutls_session_t newSession = nullptr;
  gnutls_certificate_credentials_t newCredentials = nullptr;
  if (gnutls_certificate_allocate_credentials(&newCredentials) < 0) throw std::bad_alloc();
  credentials.reset(newCredentials);
  if (gnutls_init(&newSession, GNUTLS_CLIENT | GNUTLS_NONBLOCK | GNUTLS_NO_SIGNAL) < 0) throw std::bad_alloc();
  session.reset(newSession);
  const char* authorities = std::getenv("SSL_CERT_FILE");
  if (authorities && *authorities)
    gnutls_certificate_set_x509_trust_file(newCredentials, authorities, GNUTLS_X509_FMT_PEM);
  else
    gnutls_certificate_set_x509_system_trust(newCredentials);
  gnutls_set_default_priority(newSession);
  gnutls_credentials_set(newSession, GNUTLS_CRD_CERTIFICATE, newCredentials);
  gnutls_server_name_set(newSession, GNUTLS_NAME_DNS, host.data(), host.size());
  gnutls_session_set_verify_cert(newSession, host.c_str(), 0);
  gnutls_transport_set_int(newSession, Descriptor());
  int result;
  while ((result = gnutls_handshake(newSession)) < 0)
    if (!WaitAfter(result)) return false;
  return true;
}

// Returns false when the connection is of no more use.
bool TlsTcp::WaitAfter(int result) {
  if (result == GNUTLS_E_AGAIN) return WaitFor(gnutls_record_get_direction(session.get()) ? POLLOUT : POLLIN);
  if (!gnutls_error_is_fatal(result)) return true;
  reason = gnutls_strerror(result);
  return false;
}

bool TlsTcp::Send(std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t size = gnutls_record_send(session.get(), bytes.data(), bytes.size());
    if (size < 0 && !WaitAfter(int(size))) return false;
    if (size > 0) bytes.remove_prefix(size_t(size));
  }
  return true;
}

bool TlsTcp::ReceiveAvailable(std::string& bytes) {
  char buffer[16384];
  do {
    const ssize_t size = gnutls_record_recv(session.get(), buffer, sizeof buffer);
    if (size == GNUTLS_E_AGAIN) return true;
    if (size == 0) reason = "the server has closed the connection";
    if (size == 0 || (size < 0 && !WaitAfter(int(size)))) return false;
    if (size > 0) bytes.append(buffer, size_t(size));
  } while (gnutls_record_check_pending(session.get()));
  return true;
}

std::string TlsTcp::ErrorText() const { return reason.empty() ? BlockingTcp::ErrorText() : reason; }

} // namespace orva::net
