// The encoders and decoders of the engine. All of them work on the caller's thread and answer in the call.
//
// vocabulary.cpp reads a component's name and chooses the class; video_setup.cpp and sound_format.cpp turn the engine's
// settings into those of libavcodec; hardware.cpp knows the graphics cards. snapshot.cpp and deinterlacer.cpp stand
// by themselves.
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

struct SoundCodec;
std::shared_ptr<Component> MakeVideoEncoder(AVCodecID codec, Vendor vendor);
std::shared_ptr<Component> MakeRawEncoder(uint32_t colourSpace);
std::shared_ptr<Component> MakeSoundEncoder(const SoundCodec& codec);
std::shared_ptr<Component> MakeVideoDecoder(AVCodecID codec, Vendor vendor);
std::shared_ptr<Component> MakeSoundDecoder(const SoundCodec& codec);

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
