// The encoders and decoders of the engine. All of them work synchronously on the caller's thread.
//
// vocabulary.cpp parses a component's name and chooses the class; video_setup.cpp and audio_format.cpp translate the
// engine's settings for libavcodec; hardware.cpp finds the graphics cards.
#pragma once

#include "companions/engine/component.h"
#include "companions/engine/libav.h"

#include <mutex>

namespace orva {

enum class Vendor { Software, Intel, Amd, Nvidia };

class CodecComponent : public Component {
 public:
  // 64 recorders with 16 tracks each would run out of indexes, and nothing here is looked up by its index.
  std::string IndexClass(const ComponentRequest&) const override { return {}; }

 protected:
  std::mutex lock; // guards every member of the derived class
};

struct AudioCodec;
std::shared_ptr<Component> MakeVideoEncoder(AVCodecID codec, Vendor vendor);
std::shared_ptr<Component> MakeRawEncoder(uint32_t colorSpace);
std::shared_ptr<Component> MakeAudioEncoder(const AudioCodec& codec);
std::shared_ptr<Component> MakeVideoDecoder(AVCodecID codec, Vendor vendor);
std::shared_ptr<Component> MakeAudioDecoder(const AudioCodec& codec);

// Options for avcodec_open2.
class CodecOptions {
 public:
  CodecOptions() = default;
  CodecOptions(const CodecOptions&) = delete;
  CodecOptions& operator=(const CodecOptions&) = delete;
  ~CodecOptions() { av_dict_free(&list); }

  void Set(const char* name, const std::string& value) { av_dict_set(&list, name, value.c_str(), 0); }
  void Set(const char* name, int64_t value) { av_dict_set_int(&list, name, value, 0); }
  // False with a log line.
  bool Open(AVCodecContext& context);

 private:
  AVDictionary* list = nullptr;
};

} // namespace orva
