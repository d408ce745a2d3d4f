// libFuzzer calls this with whatever an HL7 peer may send.
#include "companions/medical/hl7/reader.h"
#include "companions/medical/text.h"

#include <cstdint>

using namespace orva::medical;

// Feeds arbitrary bytes through frame reading and reply parsing, trapping when an accepted reply's
// frame lacks MSA or when GuessUtf8 would still change its text.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  hl7::FrameReader reader;
  reader.input.assign(reinterpret_cast<const char*>(data), size);
  while (const std::optional<std::string> frame = reader.Take()) {
    const hl7::Reply reply = hl7::ReadReply(*frame, "ID42");
    // The comparison relies on enum order: Committed and every later value count as accepted.
    const bool isAccepted = reply.acknowledgement >= hl7::Reply::Acknowledgement::Committed;
    if (isAccepted && frame->find("MSA") == std::string::npos) __builtin_trap();
    if (GuessUtf8(reply.text) != reply.text) __builtin_trap();
  }
  return 0;
}
