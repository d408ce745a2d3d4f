/*
 * Builds a self-signed certificate on a P-256 key when one is first asked for, and hands out that
 * same one for the rest of the process. The key is attached before signing, and each field is set
 * before it too, since a signature covers only what is there when it is made. The finished
 * certificate is exported as PEM, joined with its private key, and as DER for the fingerprint. A
 * failing GnuTLS step throws, and as nothing is kept then, the next request starts afresh.
 */
#include "companions/webrtc/certificate.h"

#include "companions/ascii.h"
#include "companions/net/certificates.h"
#include "companions/net/encoding.h"

#include <ctime>
#include <gnutls/x509.h>
#include <memory>
#include <stdexcept>

namespace orva::webrtc {
namespace {

// T is the structure behind a GnuTLS handle, since the handle types are themselves pointers.
template <class T, void (*free)(T*)>
using Owned = std::unique_ptr<T, decltype([](T* object) { free(object); })>;

void Check(int code) {
  if (code < 0) throw std::runtime_error(std::string("no certificate for calls: ") + gnutls_strerror(code));
}

// Returns what one of GnuTLS's functions writes.
template <class Export>
std::string Text(Export write) {
  gnutls_datum_t data = {};
  Check(write(&data));
  const std::string text(reinterpret_cast<const char*>(data.data), data.size);
  // GnuTLS has allocated the buffer, so its own function frees it, once the text is copied.
  gnutls_free(data.data);
  return text;
}

// Peers go by the fingerprint alone. The times leave room for clocks that are wrong.
Certificate MakeCertificate() {
  constexpr time_t Day = 24 * 60 * 60;
  gnutls_x509_privkey_t newKey = nullptr;
  gnutls_x509_crt_t newCertificate = nullptr;
  Check(gnutls_x509_privkey_init(&newKey));
  const Owned<gnutls_x509_privkey_int, gnutls_x509_privkey_deinit> key(newKey);
  Check(gnutls_x509_crt_init(&newCertificate));
  const Owned<gnutls_x509_crt_int, gnutls_x509_crt_deinit> certificate(newCertificate);

  Check(gnutls_x509_privkey_generate(newKey, GNUTLS_PK_ECDSA, GNUTLS_CURVE_TO_BITS(GNUTLS_ECC_CURVE_SECP256R1), 0));
  Check(gnutls_x509_crt_set_version(newCertificate, 3));
  std::string serial = net::RandomBytes(16);
  // A cleared top bit keeps the number positive, and the next bit keeps the first byte from being
  // zero: 0xFF becomes 0x7F, and 0x00 becomes 0x40.
  serial[0] = char((serial[0] & 0x7F) | 0x40); // it is a positive number
  Check(gnutls_x509_crt_set_serial(newCertificate, serial.data(), serial.size()));
  Check(gnutls_x509_crt_set_dn(newCertificate, "CN=WebRTC", nullptr));
  Check(gnutls_x509_crt_set_activation_time(newCertificate, time(nullptr) - 365 * Day));
  Check(gnutls_x509_crt_set_expiration_time(newCertificate, time(nullptr) + 3650 * Day));
  Check(gnutls_x509_crt_set_key(newCertificate, newKey));
  Check(gnutls_x509_crt_sign2(newCertificate, newCertificate, newKey, GNUTLS_DIG_SHA256, 0));

  const auto write = [&](gnutls_x509_crt_fmt_t form) {
    return Text([&](gnutls_datum_t* text) { return gnutls_x509_crt_export2(newCertificate, form, text); });
  };
  const std::string privateKey =
      Text([&](gnutls_datum_t* text) { return gnutls_x509_privkey_export2(newKey, GNUTLS_X509_FMT_PEM, text); });
  Certificate made{write(GNUTLS_X509_FMT_PEM) + privateKey, UpperCase(net::FingerprintOf(write(GNUTLS_X509_FMT_DER)))};
  // The step is three because an inserted colon shifts the rest: "ABCDEF" becomes "AB:CDEF" at 2
  // and "AB:CD:EF" at 5, and 8 is the end.
  for (size_t colon = 2; colon < made.fingerprint.size(); colon += 3) made.fingerprint.insert(colon, ":");
  return made;
}

} // namespace

const Certificate& OwnCertificate() {
  static const Certificate& certificate = *new Certificate(MakeCertificate()); // GLib's threads outlive static objects
  return certificate;
}

} // namespace orva::webrtc
