// The object behind a handle of the media engine. Each kind of component overrides the calls that it supports; every
// other call fails. registry.cpp owns the components and their handles.
#pragma once

#include "companions/engine/engine.h"

#include <memory>
#include <string>
#include <string_view>

namespace orva {

struct ComponentRequest;

class Component {
 public:
  virtual ~Component() = default;

  // Called once, after the index is known to be free: opens files and devices. False refuses the create call.
  virtual bool Open() { return true; }
  virtual bool Run() { return true; }
  virtual void Stop() {}
  // Called once by destroy, before the last reference goes: ends threads, finishes files. Nothing is called back after
  // it.
  virtual void Close() {}
  virtual bool HasFailed() const { return false; } // asked after Close: something that it took was not written
  // Video capture components get the handles 0..63: the library keeps tables by them.
  virtual bool TakesWindowSlot() const { return false; }
  // Instances of one class can't share an index. Empty: any number of instances may have the same index.
  virtual std::string IndexClass(const ComponentRequest& request) const;

  virtual bool SetVideoFormat(uint32_t, uint32_t, uint32_t, uint32_t, double) { return false; }
  virtual bool SetAudioFormat(uint32_t, uint32_t, uint32_t, uint32_t /*bitRate*/, uint32_t /*extraValue*/) {
    return false;
  }
  virtual bool GetVideoFormat(uint32_t*, uint32_t*, uint32_t*, uint32_t*, double*) { return false; }
  virtual bool GetAudioFormat(uint32_t*, uint32_t*, uint32_t*) { return false; }
  virtual bool GetNumberOfOutputFormats(uint32_t*) { return false; }
  virtual bool GetVideoOutputFormat(uint32_t, uint32_t*, uint32_t*, uint32_t*, double*) { return false; }
  virtual bool GetAudioOutputFormat(uint32_t, uint32_t*, uint32_t*, uint32_t*) { return false; }

  virtual bool GetStandard(uint32_t*) { return false; }
  virtual bool SetStandard(uint32_t) { return false; }
  virtual bool DetectStandard(uint32_t*) { return false; }
  virtual bool GetSignalLock(uint32_t*) { return false; }
  virtual bool GetInput(uint32_t*) { return false; }
  virtual bool SetInput(uint32_t) { return false; }

  virtual bool SetDisplayRegion(Rect) { return false; }
  virtual bool GetDisplayRegion(Rect*) { return false; }
  virtual bool SetMirror(uint32_t, uint32_t) { return false; }
  virtual bool GetMirror(uint32_t*, uint32_t*) { return false; }
  virtual bool SetAspectRatio(uint32_t) { return false; }
  virtual bool GetAspectRatio(uint32_t*) { return false; }
  virtual bool RefreshDisplay() { return false; }
  virtual bool SetVolume(uint32_t) { return false; }
  virtual bool SetAudioOutput(uint32_t) { return false; }

  enum class PictureControl { Device, Display, Camera, Compression };
  virtual bool GetControl(PictureControl, uint32_t /*property*/, uint32_t* /*value*/, uint32_t* /*flag*/) {
    return false;
  }
  virtual bool SetControl(PictureControl, uint32_t /*property*/, uint32_t /*value*/, uint32_t /*flag*/) {
    return false;
  }
  virtual bool GetControlRange(PictureControl, uint32_t, uint32_t* /*low*/, uint32_t* /*high*/,
                               uint32_t* /*standard*/) {
    return false;
  }
  virtual bool GetProperty(uint32_t /*id*/, void* /*buffer*/, uint32_t /*bytes*/) { return false; }
  virtual bool SetProperty(uint32_t /*id*/, const void* /*buffer*/, uint32_t /*bytes*/) { return false; }

  virtual bool SetDeinterlaceMethod(uint32_t) { return false; }
  virtual bool Deinterlace(uint8_t*, uint32_t) { return false; }

  virtual bool SetEncoderSettings(const VideoEncoderSettings&) { return false; }
  virtual bool EncodeVideo(const RawFrame&, bool /*makeKeyFrame*/, uint64_t, Packet*) { return false; }
  virtual bool EncodeAudio(const uint8_t*, uint32_t, uint64_t, Packet*) { return false; }
  virtual bool Drain(Packet*) { return false; }
  virtual bool GetFrameSize(uint32_t*) { return false; }
  virtual bool Render(const uint8_t*, uint32_t, uint32_t) { return false; }
  virtual bool Decode(const uint8_t*, uint32_t, bool, uint8_t*, uint32_t, uint32_t*) { return false; }
  virtual bool SetExtraParameters(uint32_t, uint32_t) { return false; }

  virtual bool SetEncryptKey(const char*) { return false; }
  virtual bool SetVideoStream(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, double, uint32_t, uint32_t) {
    return false;
  }
  virtual bool SetAudioStream(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t) { return false; }
  virtual bool GetPhysicalObject(void**) { return false; }
  virtual bool SetFailsafeDuration(uint64_t, uint64_t) { return false; }
  virtual bool WriteVideo(uint32_t, const uint8_t*, uint32_t, bool, uint64_t /*delay*/, uint64_t, uint64_t) {
    return false;
  }
  virtual bool WriteAudio(uint32_t, const uint8_t*, uint32_t, uint64_t /*delay*/, uint64_t) { return false; }
  virtual bool WriteMetadata(const uint8_t*, uint32_t, uint64_t, uint32_t) { return false; }
  virtual bool SetMetadataHeader(const MetadataHeader&, bool /*wide*/) { return false; }
};

// What a create call asks for. Exactly one of the records is set.
struct ComponentRequest {
  std::string_view name;
  uint32_t index = 0;
  const CaptureRecord* capture = nullptr;
  const RendererRecord* renderer = nullptr;
  const DecoderRecord* decoder = nullptr;
  const EncoderRecord* encoder = nullptr;
  const DeinterlacerRecord* deinterlacer = nullptr;
};

// "X" of a name "<kind> (X)"; empty for any other name.
constexpr std::string_view NameInBrackets(std::string_view name, std::string_view kind) {
  if (!name.starts_with(kind) || !name.substr(kind.size()).starts_with(" (") || !name.ends_with(')')) return {};
  return name.substr(kind.size() + 2, name.size() - kind.size() - 3);
}

// Each factory gets the request of its kind, reads the rest of the name, and returns null for what it can't open. One
// log line says why. Factories touch no file and no device, since callers try 64 indexes: that is for Open.
std::shared_ptr<Component> CreateCapture(const ComponentRequest& request);      // capture/
std::shared_ptr<Component> CreateFileRenderer(const ComponentRequest& request); // containers/file_renderer.cpp
std::shared_ptr<Component> CreateDecoder(const ComponentRequest& request);      // codecs/vocabulary.cpp
std::shared_ptr<Component> CreateDisplay(const ComponentRequest& request);      // output/: decoders of raw layouts
std::shared_ptr<Component> CreateAudio(const ComponentRequest& request);        // output/: the PCM decoder
std::shared_ptr<Component> CreateEncoder(const ComponentRequest& request);      // codecs/vocabulary.cpp
std::shared_ptr<Component> CreateDeinterlacer(const ComponentRequest& request); // codecs/deinterlacer.cpp

// registry.cpp
EngineHandle RegisterComponent(std::shared_ptr<Component> component,
                               const ComponentRequest& request); // negative: refused
std::shared_ptr<Component> FindComponent(EngineHandle handle);
bool DestroyComponent(EngineHandle handle); // false: there is none, or it has failed

} // namespace orva
