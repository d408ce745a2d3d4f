// Reads what an HL7 peer sends. Nothing in it is trusted.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace orva::medical::hl7 {

inline constexpr std::string_view FrameStart = "\x0B", FrameEnd = "\x1C\r";

// Takes the first whole MLLP frame, and whatever precedes it, out of `input`.
std::optional<std::string> TakeFrame(std::string& input);

struct Reply {
  enum class Acknowledgement {
    Malformed,
    Mismatched, // it acknowledges another message
    Rejected,
    Committed, // stored for later processing: enough for a message, while a query's answer is still to come
    Accepted
  } acknowledgement = Acknowledgement::Malformed;
  enum class Answer { None, NoMatch, Match } answer = Answer::None; // to a query
  std::string text = {};                                            // the message in UTF-8
};

// `controlId` is that of our message, and also the tag of our query.
Reply ReadReply(std::string_view message, std::string_view controlId);

} // namespace orva::medical::hl7
