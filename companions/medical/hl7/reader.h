// Reads what an HL7 peer sends. Nothing in it is trusted.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace orva::medical::hl7 {

// Finds the ends of the MLLP frames in what a connection brings, and looks at each byte only once. Some senders leave
// out the byte before a frame or the one behind its end.
class FrameReader {
 public:
  std::optional<std::string> Take();                                             // returns all up to the next end
  std::string_view Rest() const { return std::string_view(input).substr(next); } // which has no end yet

  std::string input; // append to it

 private:
  size_t next = 0, searched = 0; // where the next frame begins, and up to where it has no end
};

struct Reply {
  enum class Acknowledgement {
    None,       // the frame holds something else
    Mismatched, // it acknowledges another message
    Rejected,
    Committed, // stored for later processing: enough for a message, while a query's answer is still to come
    Accepted
  } acknowledgement = Acknowledgement::None;
  enum class Answer { None, NoMatch, Match } answer = Answer::None; // to a query
  std::string text = {}; // the message in UTF-8, whatever the character set that it names
};

// `controlId` is that of our message, and also the tag of our query.
Reply ReadReply(std::string_view frame, std::string_view controlId);

} // namespace orva::medical::hl7
