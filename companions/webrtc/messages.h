// Reads and writes the JSON messages of the room and of file channels. What comes from outside is read only through
// these functions, which never throw.
#pragma once

#include "companions/webrtc/webrtc.h"

#include <nlohmann/json.hpp>

namespace orva::webrtc {

using Message = nlohmann::json;

inline constexpr size_t MostOpenRequests = 16; // a member's unanswered requests for properties

// Returns null for anything but an object of a few levels.
Message ParseMessage(std::string_view text);
std::string FormatMessage(const Message& message); // bytes that are not UTF-8 become U+FFFD

// The result is empty, or nothing, when the field is missing or of another type.
std::string TextField(const Message& message, const char* name);
std::optional<uint64_t> NumberField(const Message& message, const char* name); // whole and not negative
MemberId IdField(const Message& message, const char* name);                    // else NoMember

} // namespace orva::webrtc
