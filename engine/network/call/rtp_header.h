// The header of an RTP packet (RFC 3550, 5.1).
#pragma once

#include <cstdint>

#include <gst/gst.h>

namespace orva::call {

struct RtpHeader {
  static constexpr size_t TimeOffset = 4, SourceOffset = 8, Size = 12;

  // Reads zeros where the packet is too short.
  explicit RtpHeader(GstBuffer* packet) {
    uint8_t bytes[Size] = {};
    gst_buffer_extract(packet, 0, bytes, sizeof bytes);
    payloadType = bytes[1] & 0x7F;
    sequenceNumber = GST_READ_UINT16_BE(bytes + 2);
    time = GST_READ_UINT32_BE(bytes + TimeOffset);
    source = GST_READ_UINT32_BE(bytes + SourceOffset);
  }

  uint8_t payloadType;
  uint16_t sequenceNumber;
  uint32_t time, source; // in the units of the codec's clock; the SSRC
};

} // namespace orva::call
