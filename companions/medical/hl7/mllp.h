// Sends one message and receives its reply, on a connection of their own.
#pragma once

#include "companions/medical/hl7/reader.h"
#include "companions/medical/medical.h"

namespace orva::medical::hl7 {

// Returns Done when the peer accepts the message. With `answer`, the message is a query, which the peer must answer as
// well.
Result Exchange(const Peer& peer, std::string_view message, std::string_view controlId, Reply* answer = nullptr);

} // namespace orva::medical::hl7
