// libFuzzer calls this with the challenge of a SIP registrar, which is answered. See run.sh.
#include "companions/sip/request.h"

#include <cstdlib>

using namespace orva;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string text(reinterpret_cast<const char*>(data), size);
  const sip::Home home = sip::MakeHome();
  const msg_auth_t* const challenge = sip_www_authenticate_make(home.get(), text.c_str());
  net::Authorizer authorizer({"ann", "secret"});
  if (!challenge || !authorizer.Accept(sip::DigestsIn(challenge))) return 0;
  for (int count = 0; count < 2; ++count) {
    const std::string answer = authorizer.Authorization("REGISTER", "sip:example.com");
    if (!answer.starts_with("Digest ") || answer.find_first_of("\r\n") != answer.npos) abort();
    if (answer.find("secret") != answer.npos && text.find("secret") == text.npos) abort();
  }
  return 0;
}
