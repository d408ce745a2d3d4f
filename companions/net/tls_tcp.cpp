#include "companions/net/tls_tcp.h"

#include "companions/net/certificates.h"

#include <new>

#include <arpa/inet.h>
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
  session.reset(); // Its descriptor is closed next, and another connection of the process may get the same number.
  return BlockingTcp::Connect(host, port, adapter) && ShakeHands(host);
}

bool TlsTcp::ShakeHands(const std::string& host) {
  gnutls_session_t newSession = nullptr;
  gnutls_certificate_credentials_t newCredentials = nullptr;
  if (gnutls_certificate_allocate_credentials(&newCredentials) < 0) throw std::bad_alloc();
  credentials.reset(newCredentials);
  if (gnutls_init(&newSession, GNUTLS_CLIENT | GNUTLS_NONBLOCK | GNUTLS_NO_SIGNAL) < 0) throw std::bad_alloc();
  session.reset(newSession);
  if (const char* authorities = AuthoritiesFile())
    gnutls_certificate_set_x509_trust_file(newCredentials, authorities, GNUTLS_X509_FMT_PEM);
  else
    gnutls_certificate_set_x509_system_trust(newCredentials);
  gnutls_set_default_priority(newSession);
  gnutls_credentials_set(newSession, GNUTLS_CRD_CERTIFICATE, newCredentials);
  in6_addr ignored; // an address is no name, and some servers refuse it as one
  if (!inet_pton(AF_INET, host.c_str(), &ignored) && !inet_pton(AF_INET6, host.c_str(), &ignored))
    gnutls_server_name_set(newSession, GNUTLS_NAME_DNS, host.data(), host.size());
  serverName = host;
  gnutls_session_set_ptr(newSession, this);
  gnutls_session_set_verify_function(newSession, [](gnutls_session_t checked) {
    return static_cast<TlsTcp*>(gnutls_session_get_ptr(checked))->VerifyPeer()
               ? 0
               : GNUTLS_E_CERTIFICATE_VERIFICATION_ERROR;
  });
  gnutls_transport_set_int(newSession, Descriptor());
  int result;
  while ((result = gnutls_handshake(newSession)) < 0)
    if (!WaitAfter(result)) return false;
  return true;
}

// No exception may pass through the C library that calls this.
bool TlsTcp::VerifyPeer() try {
  unsigned problems = 0, count = 0;
  if (gnutls_certificate_verify_peers3(session.get(), serverName.c_str(), &problems) == 0 && !problems) return true;
  const gnutls_datum_t* chain = gnutls_certificate_get_peers(session.get(), &count);
  if (!chain || !count) return false;
  const std::string fingerprint = FingerprintOf({reinterpret_cast<const char*>(chain->data), chain->size});
  if (IsTrustedByHost(fingerprint)) return true;
  reason = "the certificate is not trusted, and ORVA_ONVIF_CERTIFICATES does not name its fingerprint " + fingerprint;
  return false;
} catch (const std::exception&) {
  return false;
}

// Returns false when the connection is of no more use.
bool TlsTcp::WaitAfter(int result) {
  if (result == GNUTLS_E_AGAIN) return WaitFor(gnutls_record_get_direction(session.get()) ? POLLOUT : POLLIN);
  if (!gnutls_error_is_fatal(result)) return true;
  if (reason.empty()) reason = gnutls_strerror(result);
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
