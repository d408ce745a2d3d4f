// Lists the codecs that a call can carry, and how each travels in RTP.
#pragma once

#include "engine/api/call_link.h"

#include <string_view>

namespace orva::call {

inline constexpr int AnyPayloadType = -1;

struct RtpCodec {
  bool isVideo;
  uint32_t code;            // FourCC, or audio format
  const char* encodingName; // in SDP and in RTP caps
  int payloadType;          // the static one, or AnyPayloadType
  uint32_t clockRate;       // 0: the sample rate
  PcmFormat pcm;            // what the codec decodes to; 0 where SDP tells
  const char* frameCaps;    // the caps of frames on the link's side
  const char* payloader;    // this and the next with properties, as gst_parse_launch reads them
  const char* depayloader;

  // These two give what `a=rtpmap` says of an outgoing track of this format.
  uint32_t ClockRate(const PcmFormat& sent) const { return clockRate ? clockRate : sent.sampleRate; }
  uint32_t Channels(const PcmFormat& sent) const { return pcm.channels ? pcm.channels : sent.channels; }
  // Returns the format for SetIncomingSessions from the peer's `a=rtpmap`, where no channel count means 1.
  AudioFormat IncomingFormat(uint32_t rtpClockRate, uint32_t channels) const;
};

// A call can carry H264, H265; OPUS, MPEG4-GENERIC and MP4A-LATM (both AAC), PCMU, PCMA, G722, G726-32 and L16. These
// three return null for any other codec.
const RtpCodec* FindRtpVideoCodec(uint32_t fourCc);
const RtpCodec* FindRtpAudioCodec(uint32_t audioFormat);
const RtpCodec* FindRtpCodec(std::string_view encodingName); // in any letter case

// These two return the form in which a session's audio leaves: for SIP, G.711 at 8 kHz, AAC without ADTS, and 16-bit
// PCM for what a call can't carry.
AudioFormat SipAudioFormat(const AudioFormat& ofSession);
AudioFormat WebRtcAudioFormat(const AudioFormat& ofSession); // always Opus

} // namespace orva::call
