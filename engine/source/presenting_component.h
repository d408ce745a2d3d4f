// This is a source whose outputs each have a Presenter: it takes the calls of api/display.h.
#pragma once

#include "engine/source/presenter.h"

namespace orva::source {

class PresentingComponent : public Component, public ShowsVideo, public ShowsStereo, public PlaysAudio {
 public:
  StreamDisplays DisplaysOf(uint32_t stream) override {
    return stream < presenters.size() ? presenters[stream]->Displays() : StreamDisplays{};
  }
  AudioOutput* AudioOutputOf(uint32_t stream) override {
    return stream < presenters.size() ? presenters[stream]->audio.get() : nullptr;
  }
  bool SetStereoMode(uint32_t stream, uint32_t layout, bool swapsEyes) override {
    if (stream >= presenters.size() || layout >= StereoMode::Count) return false;
    presenters[stream]->SetStereoMode({StereoMode::Layout(layout), swapsEyes});
    return true;
  }

 protected:
  void ClosePresenters() {
    for (const auto& presenter : presenters) presenter->Close();
  }

  std::vector<std::unique_ptr<Presenter>> presenters; // by stream; filled by the constructor, and constant afterwards
};

} // namespace orva::source
