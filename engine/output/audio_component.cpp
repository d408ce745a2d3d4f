// The PCM decoder plays the blocks that it is handed.
#include "engine/codecs/codec.h"
#include "engine/component.h"
#include "engine/output/audio_output.h"
#include "engine/output/view_interfaces.h"

namespace orva {
namespace {

class AudioComponent : public Component, public TakesAudioFormat, public PlaysAudio, public Rendering {
 public:
  bool Run() override {
    std::lock_guard guard(lock);
    return isRunning = true;
  }
  void Stop() override {
    std::lock_guard guard(lock);
    isRunning = false;
    output->DropQueued();
  }
  void Close() override { output->Close(); }

  bool SetAudioFormat(const PcmFormat& wanted) override {
    if (!wanted.IsValid()) return false;
    std::lock_guard guard(lock);
    format = wanted;
    return true;
  }
  AudioOutput* AudioOutputOf(uint32_t stream) override { return stream == 0 ? output.get() : nullptr; }

  bool Render(const uint8_t* pcm, uint32_t length, uint32_t /*size*/) override {
    std::lock_guard guard(lock);
    if (!isRunning || !pcm) return false;
    output->Play(format, pcm, length);
    return true;
  }

 private:
  std::mutex lock; // guards the format and the running state
  PcmFormat format = UsualAudio;
  bool isRunning = false;
  const std::shared_ptr<AudioOutput> output = std::make_shared<AudioOutput>();
};

} // namespace

std::shared_ptr<Component> MakeAudioComponent() { return std::make_shared<AudioComponent>(); }

} // namespace orva
