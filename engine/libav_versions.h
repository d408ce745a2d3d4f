// What libav* 7 of Debian 13 does in another way than libav* 5.1 of Debian 12. Nothing else asks for its version.
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include <new>
#include <span>

namespace orva::libav {

#if LIBAVUTIL_VERSION_MAJOR >= 58

// Both branches of this condition define the same four functions, so callers need no version check
// of their own.
inline int64_t Duration(const AVFrame& frame) { return frame.duration; }
inline bool IsKeyFrame(const AVFrame& frame) { return frame.flags & AV_FRAME_FLAG_KEY; }
inline bool IsInterlaced(const AVFrame& frame) { return frame.flags & AV_FRAME_FLAG_INTERLACED; }

inline void SetInterlaced(AVFrame& frame, bool isInterlaced) {
  constexpr int flags = AV_FRAME_FLAG_INTERLACED | AV_FRAME_FLAG_TOP_FIELD_FIRST;
  // The two flags are set and cleared together, so an interlaced frame is always marked as top
  // field first. All other flags of the frame, such as the one for key frames, keep their values.
  frame.flags = isInterlaced ? frame.flags | flags : frame.flags & ~flags;
}

#else

inline int64_t Duration(const AVFrame& frame) { return frame.pkt_duration; }
inline bool IsKeyFrame(const AVFrame& frame) { return frame.key_frame; }
inline bool IsInterlaced(const AVFrame& frame) { return frame.interlaced_frame; }
inline void SetInterlaced(AVFrame& frame, bool isInterlaced) {
  // Both fields get the same value, so here too an interlaced frame has its top field first.
  frame.interlaced_frame = frame.top_field_first = isInterlaced;
}

#endif

#if LIBAVCODEC_VERSION_MAJOR >= 61

inline AVSampleFormat FirstSampleFormat(const AVCodec& codec) {
  // This stays null when the codec names no list, and the result is then AV_SAMPLE_FMT_NONE.
  // Otherwise the first entry of the list is taken.
  const void* formats = nullptr;
  avcodec_get_supported_config(nullptr, &codec, AV_CODEC_CONFIG_SAMPLE_FORMAT, 0, &formats, nullptr);
  return formats ? *static_cast<const AVSampleFormat*>(formats) : AV_SAMPLE_FMT_NONE;
}

// The list ends with 0/0. It is null if the codec takes any rate.
inline const AVRational* FrameRates(const AVCodec& codec) {
  const void* rates = nullptr;
  avcodec_get_supported_config(nullptr, &codec, AV_CODEC_CONFIG_FRAME_RATE, 0, &rates, nullptr);
  return static_cast<const AVRational*>(rates);
}

// The span points into the memory of the stream and owns nothing, so it must not outlive the
// stream or a change of its side data. It is empty when there is no entry of this type.
inline std::span<const uint8_t> SideData(const AVStream& stream, AVPacketSideDataType type) {
  const AVCodecParameters& codec = *stream.codecpar;
  const AVPacketSideData* found = av_packet_side_data_get(codec.coded_side_data, codec.nb_coded_side_data, type);
  return found ? std::span<const uint8_t>(found->data, found->size) : std::span<const uint8_t>();
}

// The stream owns the returned memory, and the caller only fills its `size` bytes. A failed
// allocation throws, so the result is never null.
inline uint8_t* NewSideData(AVStream& stream, AVPacketSideDataType type, size_t size) {
  AVCodecParameters& codec = *stream.codecpar;
  AVPacketSideData* made = av_packet_side_data_new(&codec.coded_side_data, &codec.nb_coded_side_data, type, size, 0);
  return made ? made->data : throw std::bad_alloc();
}

inline void CountFields(AVCodecContext&) {} // its H.264 parser does so by itself

#else

inline AVSampleFormat FirstSampleFormat(const AVCodec& codec) { return codec.sample_fmts[0]; }
inline const AVRational* FrameRates(const AVCodec& codec) { return codec.supported_framerates; }

inline std::span<const uint8_t> SideData(const AVStream& stream, AVPacketSideDataType type) {
  size_t size = 0;
  const uint8_t* data = av_stream_get_side_data(&stream, type, &size);
  // The size counts only together with data, so a missing entry gives an empty span, as in the
  // other branch.
  return {data, data ? size : 0};
}

inline uint8_t* NewSideData(AVStream& stream, AVPacketSideDataType type, size_t size) {
  uint8_t* data = av_stream_new_side_data(&stream, type, size);
  return data ? data : throw std::bad_alloc();
}

// The clock of H.264 counts fields.
inline void CountFields(AVCodecContext& context) { context.ticks_per_frame = 2; }

#endif

} // namespace orva::libav
