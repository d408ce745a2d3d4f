// libFuzzer calls this with what a member sends to a WebRTC room. See run.sh.
#include "companions/webrtc/messages.h"

#include <cstdlib>

using namespace orva::webrtc;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Message message = ParseMessage({reinterpret_cast<const char*>(data), size});
  if (message.is_null()) return 0;
  for (const char* field : {"type", "name", "value", "sdp"}) {
    const std::string text = TextField(message, field);
    if (IsName(text) && !IsValue(text)) abort();
  }
  (void)NumberField(message, "request");
  if (IdField(message, "to") < NoMember) abort();
  // What the room passes on is a message again, to the last byte.
  message.erase("to");
  message["from"] = 1;
  const std::string relayed = FormatMessage(message);
  if (FormatMessage(ParseMessage(relayed)) != relayed) abort();
  return 0;
}
