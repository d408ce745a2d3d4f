// These are the servers that are measured. Each runs as a process of its own, this program with arguments, so that its
// CPU time and memory are its alone.
#pragma once

#include "bench/checks.h"

#include <stdexcept>
#include <string>

namespace orva::bench {

inline constexpr uint32_t Width = 1920, Height = 1080, FrameRate = 30;

// Starts session 0 of a server for H.264 alone.
void StartVideo(void* server, uint32_t bitRate, uint32_t flags);

// Feeds the H.264 file in a loop, without end. The kind is "rtsp", "rtmp", "gst-rtsp", or "publish" to an RTMP server.
[[noreturn]] void Serve(const std::string& kind, uint16_t port, const std::string& clip);

} // namespace orva::bench
