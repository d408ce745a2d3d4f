// A Presenter is where the decoded frames and the audio of one stream end up: a window, or two for stereo, and a sound
// card. Any thread may use it, and nothing here waits for either.
#pragma once

#include "engine/api/display.h"
#include "engine/output/audio_output.h"
#include "engine/output/display.h"
#include "engine/source/decoders.h"

namespace orva::source {

// A StereoMode is how one window shows two eyes. With a second window each eye has its own, and only `swapsEyes`
// counts.
struct StereoMode {
  enum Layout : uint32_t { SideBySide, TopAndBottom, AlternateRows, LeftOnly, RightOnly, Count };
  Layout layout = AlternateRows;
  bool swapsEyes = false;
};

class Presenter {
 public:
  Presenter() : Presenter({}, {}) {}
  Presenter(const SourceWindow& first, const SourceWindow& second);
  ~Presenter() { Close(); }
  void Close();

  void SetWindow(const SourceWindow& first); // keeps the other settings
  StreamDisplays Displays();
  void SetPixelAspect(double aspect); // width by height, of the frames that follow
  void SetStereoMode(const StereoMode& mode);

  // The frame is tightly packed YV12. Of a stereo pair the left eye comes first. Frames come from one thread at a time.
  void Show(uint32_t width, uint32_t height, const uint8_t* frame, Eye eye = Eye::Both);
  void Blank() { Displays().first->Blank(); }

  const std::shared_ptr<AudioOutput> audio = std::make_shared<AudioOutput>();

 private:
  void ShowPair();
  void Compose(uint32_t width, uint32_t height, const uint8_t* frame, StereoMode::Layout layout, bool isSecondPlace);

  std::mutex lock; // guards the next three; never held while a frame is copied
  std::shared_ptr<Display> first;
  WindowHandle firstWindow;
  StereoMode stereo;
  const std::shared_ptr<Display> second; // null without a second window

  std::mutex pairLock; // guards all that follows, and is taken before `lock`
  // The newest frames are kept, since the mode may change in a pause.
  struct {
    uint32_t width = 0, height = 0;
    std::vector<uint8_t> eyes[2];
    bool isComplete = false; // else the right eye is still to come
  } pair;
  FrameScaler scaler;
  std::vector<uint8_t> composed;
};

} // namespace orva::source
