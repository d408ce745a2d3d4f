#include "companions/medical/hl7/reader.h"

#include "companions/ascii.h"
#include "companions/medical/text.h"
#include "companions/net/encoding.h"

#include <algorithm>
#include <utility>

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
      const size_t end = std::min(text.find_first_of("\r\n", start), text.size());
      const std::string_view segment = text.substr(start, end - start);
      if (segment.size() > NameLength && segment.starts_with(name) && segment[NameLength] == Separator())
        return segment;
      start = end + 1;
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
  if (message.Segment("MSA").empty()) return None;
  const std::string_view code = net::Trim(message.Field("MSA", 1)), id = net::Trim(message.Field("MSA", 2));
  if (code != "AA" && code != "CA") return Rejected;
  if (!id.empty() && id != controlId) return Mismatched; // without one it is ours: the connection has had no other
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

// MSH-18 has these names or, from some senders, others for the same sets. Case, blanks, hyphens and slashes don't
// count.
struct CharacterSet {
  std::string_view name;
  const char* encoding;
};
constexpr CharacterSet characterSets[] = {{"~GB", "GB18030"},      {"~BIG5", "CP950"},    {"~KS", "CP949"},
                                          {"~EUCKR", "CP949"},     {"~EUCJP", "EUC-JP"},  {"~TIS620", "TIS-620"},
                                          {"~CNS11643", "EUC-TW"}, {"~SHIFTJIS", "CP932"}};
// Their number follows.
constexpr CharacterSet numberedSets[] = {
    {"~8859", "ISO-8859-"}, {"~ISO8859", "ISO-8859-"}, {"~WINDOWS125", "CP125"}, {"~CP125", "CP125"}};
constexpr std::string_view registeredSet = "~ISOIR", escapedSets = "~ISO2022";

// Returns an empty text for ASCII, Unicode and what is unknown.
std::string EncodingOf(std::string_view name) {
  constexpr size_t LongestNumber = 2;
  for (const auto& [start, encoding] : numberedSets)
    if (name.starts_with(start) && name.size() <= start.size() + LongestNumber)
      return encoding + std::string(name.substr(start.size()));
  if (name.starts_with(registeredSet)) {
    const auto number = net::ParseNumber<uint32_t>(name.substr(registeredSet.size()));
    const char* const encoding = EncodingOfRegistered(number.value_or(0));
    return encoding ? encoding : "";
  }
  return "";
}

// The field may repeat: then the first set is that of the start, and escape sequences select the others.
std::string InUtf8(std::string_view text, std::string_view stated) {
  std::string names = UpperCase("~" + std::string(stated));
  std::erase_if(names, [](char letter) {
    return letter != '~' && !(letter >= 'A' && letter <= 'Z') && !(letter >= '0' && letter <= '9');
  });
  for (const auto& [name, encoding] : characterSets)
    if (names.find(name) != names.npos) return ToUtf8(std::string(text), encoding);
  const std::string first = EncodingOf(std::string_view(names).substr(0, names.find('~', 1)));
  if (names.find(registeredSet) != names.npos || names.find(escapedSets) != names.npos)
    return FromIso2022(text, first.empty() ? nullptr : first.c_str());
  return first.empty() ? GuessUtf8(text) : ToUtf8(std::string(text), first.c_str());
}

} // namespace

std::optional<std::string> FrameReader::Take() {
  constexpr char FrameEnd = '\x1C';
  const size_t end = input.find(FrameEnd, std::exchange(searched, input.size()));
  if (end == std::string::npos) return std::nullopt;
  searched = end + 1;
  const size_t start = std::exchange(next, searched);
  return input.substr(start, end - start);
}

// The second byte of a Chinese character can look like a separator, so the text is converted before it is taken apart.
Reply ReadReply(std::string_view frame, std::string_view controlId) {
  const std::string_view text = frame.substr(std::min(frame.find("MSH"), frame.size()));
  const Message header(text);
  if (!header.HasHeader()) return {};
  std::string utf8 = InUtf8(text, header.Field("MSH", 18));
  const Message message(utf8);
  const Reply::Acknowledgement acknowledgement = AcknowledgementOf(message, controlId);
  const Reply::Answer answer = AnswerOf(message, controlId);
  return {acknowledgement, answer, std::move(utf8)};
}

} // namespace orva::medical::hl7
