// The PCM decoder: it plays the blocks that it is handed.
#include "companions/engine/component.h"
#include "companions/engine/output/audio_output.h"

namespace orva {
namespace {

class AudioRenderer : public Component {
 public:
  bool Run() override {
    std::lock_guard guard(lock);
    return isRunning = true;
  }
  void Stop() override {
    // Render holds the same lock while it plays, so no block can slip in between the cleared flag
    // and the emptied queue.
    std::lock_guard guard(lock);
    isRunning = false;
    output.DropQueued();
  }
  void Close() override { output.Close(); }

  bool SetAudioFormat(uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate, uint32_t, uint32_t) override {
    const HostPcm wanted = {channels, bitsPerSample, sampleRate};
    // A refused format leaves the last valid one in force. An accepted one counts from the next
    // block on, as Render passes it along with each.
    if (!wanted.IsValid()) return false;
    std::lock_guard guard(lock);
    format = wanted;
    return true;
  }
  bool SetVolume(uint32_t level) override {
    output.SetVolume(level);
    return true;
  }
  bool SetAudioOutput(uint32_t number) override {
    output.SetRenderer(number);
    return true;
  }

  bool Render(const uint8_t* pcm, uint32_t length, uint32_t) override {
    // Held until Play returns, so neither Stop nor a change of format can come in the middle of a
    // block.
    std::lock_guard guard(lock);
    if (!isRunning || !pcm) return false;
    output.Play(format, pcm, length);
    return true;
  }

 private:
  std::mutex lock; // guards the format and the running state
  HostPcm format = UsualAudio;
  bool isRunning = false;
  AudioOutput output;
};

} // namespace

std::shared_ptr<Component> CreateAudio(const ComponentRequest& request) {
  // Without a decoder record, or with another name in the brackets, there is no component and the
  // result is null.
  if (!request.decoder || NameInBrackets(request.name, "Tolvek Brisan Decoder") != "PCM") return nullptr;
  return std::make_shared<AudioRenderer>();
}

} // namespace orva
