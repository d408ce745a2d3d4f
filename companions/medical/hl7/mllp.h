// Sends one message and receives its reply, on a connection of their own.
#pragma once

#include "companions/medical/hl7/reader.h"
#include "companions/medical/medical.h"

namespace orva::medical::hl7 {

enum class Delivery {
  None,    // the peer can't have the whole message
  Unknown, // it was sent, but no reply to it came
  Replied
};

// Returns Done when the peer accepts the message. With `answer`, the message is a query, which the peer must answer as
// well.
Result Exchange(const Peer& peer, std::string_view message, std::string_view controlId, Delivery* delivery,
                Reply* answer = nullptr);

} // namespace orva::medical::hl7
