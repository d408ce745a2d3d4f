#include "companions/medical/hl7/reader.h"

#include "companions/medical/text.h"

#include <algorithm>

namespace orva::medical::hl7 {
namespace {

constexpr size_t NameLength = 3; // of a segment's name

class Message {
 public:
  explicit Message(std::string_view text) : text(text) {}

  bool HasHeader() const { return text.starts_with("MSH") && text.size() > NameLength + 1; }

  // Returns the first segment of that name, or an empty text. Some senders end their segments with line feeds.
  std::string_view Segment(std::string_view name) const {
    for (size_t start = 0; start < text.size();) {
      const size_t end = std::min(text.find('\r', start), text.size());
      const size_t lineEnd = start + std::min(text.substr(start, end - start).find('\n'), end - start);
      const std::string_view segment = text.substr(start, lineEnd - start);
      if (segment.size() > NameLength && segment.starts_with(name) && segment[NameLength] == Separator())
        return segment;
      start = lineEnd + 1;
    }
    return {};
  }

  std::string_view Field(std::string_view name, size_t number) const {
    std::string_view rest = Segment(name);
    if (name == "MSH") --number; // the separator itself counts as MSH-1
    for (; number; --number) {
      const size_t next = rest.find(Separator());
      if (next == std::string_view::npos) return {};
      rest.remove_prefix(next + 1);
    }
    return rest.substr(0, rest.find(Separator()));
  }

 private:
  char Separator() const { return text[NameLength]; }

  const std::string_view text;
};

Reply::Acknowledgement AcknowledgementOf(const Message& message, std::string_view controlId) {
  using enum Reply::Acknowledgement;
  if (message.Segment("MSA").empty()) return Malformed;
  const std::string_view code = message.Field("MSA", 1);
  if (code != "AA" && code != "CA") return Rejected;
  if (message.Field("MSA", 2) != controlId) return Mismatched;
  return code == "AA" ? Accepted : Committed;
}

Reply::Answer AnswerOf(const Message& message, std::string_view queryTag) {
  using enum Reply::Answer;
  const std::string_view tag = message.Field("QAK", 1), state = message.Field("QAK", 2);
  if (!tag.empty() && tag != queryTag) return None;
  if (state == "NF") return NoMatch;
  if (!state.empty() && state != "OK") return None;
  if (!message.Segment("PID").empty()) return Match;
  return message.Segment("QAK").empty() ? None : NoMatch;
}

std::string InUtf8(std::string_view text, std::string_view characterSet) {
  constexpr std::string_view Latin = "8859/";
  constexpr size_t LongestPartNumber = 2;
  if (characterSet.starts_with(Latin) && characterSet.size() <= Latin.size() + LongestPartNumber)
    if (auto utf8 = ToUtf8(std::string(text), "ISO-8859-" + std::string(characterSet.substr(Latin.size()))))
      return *utf8;
  return GuessUtf8(text);
}

} // namespace

std::optional<std::string> TakeFrame(std::string& input) {
  const size_t start = input.find(FrameStart), end = input.find(FrameEnd, start);
  if (end == std::string::npos) return std::nullopt;
  std::string message = input.substr(start + FrameStart.size(), end - start - FrameStart.size());
  input.erase(0, end + FrameEnd.size());
  return message;
}

Reply ReadReply(std::string_view text, std::string_view controlId) {
  const Message message(text);
  if (!message.HasHeader()) return {};
  return {AcknowledgementOf(message, controlId), AnswerOf(message, controlId), InUtf8(text, message.Field("MSH", 18))};
}

} // namespace orva::medical::hl7
