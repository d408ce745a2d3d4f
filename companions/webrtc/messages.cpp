#include "companions/webrtc/messages.h"

#include <glib.h>

namespace orva::webrtc {

bool IsValue(std::string_view text) {
  return text.size() <= MaxValueBytes && g_utf8_validate_len(text.data(), text.size(), nullptr);
}

bool IsName(std::string_view text) {
  return !text.empty() && text.size() <= MaxNameBytes && IsValue(text) &&
         std::ranges::none_of(text, [](char letter) { return g_ascii_iscntrl(letter); });
}

Message ParseMessage(std::string_view text) {
  constexpr int MostLevels = 4; // copying and writing a value recurse
  bool isTooDeep = false;
  const auto checkDepth = [&](int depth, Message::parse_event_t, Message&) {
    isTooDeep |= depth > MostLevels;
    return !isTooDeep;
  };
  Message message = Message::parse(text, checkDepth, /*allow_exceptions=*/false);
  return message.is_object() && !isTooDeep ? std::move(message) : Message();
}

std::string FormatMessage(const Message& message) {
  return message.dump(/*indent=*/-1, ' ', /*ensure_ascii=*/false, Message::error_handler_t::replace);
}

std::string TextField(const Message& message, const char* name) {
  const auto field = message.find(name);
  return field != message.end() && field->is_string() ? field->get<std::string>() : "";
}

std::optional<uint64_t> NumberField(const Message& message, const char* name) {
  const auto field = message.find(name);
  return field != message.end() && field->is_number_unsigned() ? std::optional(field->get<uint64_t>()) : std::nullopt;
}

MemberId IdField(const Message& message, const char* name) {
  const uint64_t id = NumberField(message, name).value_or(0);
  return id >= 1 && id <= INT32_MAX ? MemberId(id) : NoMember;
}

} // namespace orva::webrtc
