// These are the encoders and decoders of the engine. All of them work synchronously on the caller's thread.
//
// vocabulary.cpp chooses the class for a component's name; video_setup.cpp and audio_format.cpp translate the engine's
// settings for libavcodec; hardware.cpp finds the graphics cards.
#pragma once

#include "engine/api/codec.h"
#include "engine/component.h"
#include "engine/component_names.h"
#include "engine/libav.h"

#include <mutex>

namespace orva {

class CodecComponent : public Component {
 protected:
  std::mutex lock; // guards every member of the derived class
};

class Encoding {
 public:
  virtual ~Encoding() = default;
  virtual bool Drain(Packet* out) = 0;
};

class EncodesVideo : public Encoding {
 public:
  virtual bool SetEncoderSettings(const VideoEncoderSettings& settings) = 0;
  virtual bool EncodeVideo(const FrameView& frame, bool makeKeyFrame, uint64_t time, Packet* out) = 0;
  virtual bool CodesFields() { return false; }
};

class EncodesAudio : public Encoding {
 public:
  virtual bool SetEncoderFormat(const PcmFormat& format, uint32_t bitRate) = 0; // bit rate 0: the codec's usual one
  virtual bool GetFrameSize(uint32_t* samplesPerChannel) = 0;
  virtual bool EncodeAudio(const uint8_t* pcm, uint32_t length, uint64_t time, Packet* out) = 0;
};

class Decoding {
 public:
  virtual ~Decoding() = default;
  virtual bool Decode(const uint8_t* data, uint32_t length, uint8_t* out, uint32_t capacity, uint32_t* outLength) = 0;
};

// The library creates displays and audio outputs as decoders of raw formats.
class Rendering {
 public:
  virtual ~Rendering() = default;
  virtual bool Render(const uint8_t* data, uint32_t length, uint32_t size) = 0; // size: see LUMSDK_CODEC_DECODE
};

std::shared_ptr<Component> CreateEncoder(const ComponentRequest& request, const EncoderRecord& record);
std::shared_ptr<Component> CreateDecoder(const ComponentRequest& request, const DecoderRecord& record);
std::shared_ptr<Component> MakeDisplayComponent(uint32_t colorSpace, const DecoderRecord& record); // in output/
std::shared_ptr<Component> MakeAudioComponent();                                                   // in output/

struct AudioCodec;
// A side-by-side stream tells players that each frame holds the left and the right eye.
std::shared_ptr<Component> MakeVideoEncoder(AVCodecID codec, Vendor vendor, bool isSideBySide = false);
std::shared_ptr<Component> MakeLayeredEncoder();
std::shared_ptr<Component> MakeRawEncoder(uint32_t colorSpace);
std::shared_ptr<Component> MakeAudioEncoder(const AudioCodec& codec);
std::shared_ptr<Component> MakeVideoDecoder(AVCodecID codec, Vendor vendor);
std::shared_ptr<Component> MakeAudioDecoder(const AudioCodec& codec);

// This holds the options for avcodec_open2.
class CodecOptions {
 public:
  CodecOptions() = default;
  CodecOptions(const CodecOptions&) = delete;
  CodecOptions& operator=(const CodecOptions&) = delete;
  ~CodecOptions() { av_dict_free(&list); }

  void Set(const char* name, const std::string& value) { av_dict_set(&list, name, value.c_str(), 0); }
  void Set(const char* name, int64_t value) { av_dict_set_int(&list, name, value, 0); }
  // A failure writes a log line.
  bool Open(AVCodecContext& context);

 private:
  AVDictionary* list = nullptr;
};

} // namespace orva
