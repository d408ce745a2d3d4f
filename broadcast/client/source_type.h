// This header has what a client is created with, and what its URL means for the engine's source.
#pragma once

#include "core/view/view_settings.h"
#include "engine/api/network_source.h"

namespace orva::client {

struct ClientSetup {
  uint32_t number = 0;
  std::string url = {};
  std::string adapter = {};
  uint32_t decoderType = 0;
  ViewWindow window = {}, secondWindow = {};
  bool isStereo = false;
  bool takesSecondSession = false; // The client of an NDI HX sender then gets the video of session 1.
  uint32_t srtLatency = 0, srtOverhead = 0;
  std::shared_ptr<call::CallLink> call = nullptr; // only a WebRTC or SIP receiver has one
};

inline constexpr uint32_t FewAttempts = 10;

struct SourceType {
  std::string_view marks[4]; // The type applies to a URL that begins with one of these.
  NetworkKind kind;
  uint32_t attempts; // to connect, before a failure is reported; 0: no limit
  bool hasWatchdog;
};

const SourceType& ClassifyUrl(std::string_view url);
std::string_view SourceUrl(std::string_view url); // without the prefix "url="
std::string TidyUrl(std::string_view pasted);     // also behind "url="
std::string SourceName(const ClientSetup& setup); // The name holds the URL with its secrets, so it must not be logged.

inline SourceWindow SourceWindowOf(const ViewWindow& window) {
  return {window.handle, !window.stretch, window.displayMode};
}

} // namespace orva::client
