// RecorderCallbacks: the fifteen callbacks of one recorder, and the only place from which they are called. No lock that
// an export needs is held during a call, apart from the gate of the input whose feeder makes it.
#pragma once

#include "core/api/host_callback.h"
#include "include/orva/recording.h"

#include <span>

namespace orva {

class RecorderCallbacks : public HostCaller<uint32_t> {
 public:
  using Bytes = std::span<const uint8_t>;
  using BufferCallback = HostCallback<ORVA_SHARE_RECORD_BUFFER_CALLBACK>;
  using TrackCallback = HostCallback<ORVA_SHARE_RECORD_TRACK_CALLBACK>;

  explicit RecorderCallbacks(uint32_t record) : HostCaller(record), record(record) {}

  HostCallback<ORVA_SHARE_RECORD_FILE_CALLBACK> done, snapshotDone;
  HostCallback<ORVA_SHARE_RECORD_FAIL_CALLBACK> fail;
  HostCallback<ORVA_SHARE_RECORD_PICTURE_CALLBACK> snapshotStream;
  HostCallback<ORVA_SHARE_RECORD_VIDEO_CALLBACK> video;
  BufferCallback audio, media, videoDecoder, audioDecoder, videoDisplay, audioDisplay;
  TrackCallback audioMx, audioDecoderMx;
  HostCallback<ORVA_SHARE_RECORD_TIMER_CALLBACK> videoTimer, audioTimer;

  const uint32_t record;

  // True when the host vetoes, by returning non-zero.
  bool Offer(const BufferCallback& callback, double time, Bytes bytes) const {
    return Call(callback, time, ForHost(bytes), uint32_t(bytes.size()));
  }
  bool OfferVideo(double time, Bytes bytes, uint32_t isKeyFrame) const {
    return Call(video, time, ForHost(bytes), uint32_t(bytes.size()), isKeyFrame);
  }
  // To the callback of all tracks, then to that of the first track; the last one that is called decides.
  bool OfferAudio(const TrackCallback& ofAll, const BufferCallback& ofFirst, uint32_t track, double time,
                  Bytes bytes) const {
    const bool objects = Call(ofAll, track, time, ForHost(bytes), uint32_t(bytes.size()));
    return track == 0 && ofFirst.IsSet() ? Offer(ofFirst, time, bytes) : objects;
  }

  void AnnounceEndOfStream(bool ofMuxedBytesToo) const {
    uint8_t* const none = nullptr;
    OfferVideo(0, {}, 0);
    Offer(audio, 0, {});
    Call(audioMx, 0u, 0.0, none, 0u);
    if (ofMuxedBytesToo) Offer(media, 0, {});
    for (const BufferCallback* callback : {&videoDecoder, &audioDecoder}) Offer(*callback, 0, {});
    Call(audioDecoderMx, 0u, 0.0, none, 0u);
    for (const BufferCallback* callback : {&videoDisplay, &audioDisplay}) Offer(*callback, 0, {});
  }

 private:
  static uint8_t* ForHost(Bytes bytes) { return const_cast<uint8_t*>(bytes.data()); }
};

} // namespace orva
