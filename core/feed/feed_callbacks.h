// FeedCallbacks is the FeedObserver that calls the host. `Prefix` is what every callback begins with. No lock that an
// export needs is held during a call, apart from the gate of the input whose feeder makes it.
#pragma once

#include "core/api/host_callback.h"
#include "core/feed/feed_parts.h"

namespace orva {

template <class... Prefix>
class FeedCallbacks : public HostCaller<Prefix...>, public FeedObserver {
 public:
  template <class Result, class... Arguments>
  using Callback = HostCallback<Result (*)(Prefix..., Arguments..., void*)>;
  using BufferCallback = Callback<uint32_t, double, uint8_t*, uint32_t>;
  using TrackCallback = Callback<uint32_t, uint32_t, double, uint8_t*, uint32_t>;
  using HostCaller<Prefix...>::HostCaller;
  using HostCaller<Prefix...>::Call;

  Callback<uint32_t, double, uint8_t*, uint32_t, uint32_t> video;
  BufferCallback audio, videoDecoder, audioDecoder, videoDisplay, audioDisplay;
  TrackCallback audioMx, audioDecoderMx;
  Callback<uint32_t, double, double> videoTimer, audioTimer;
  Callback<void, const char*> snapshotDone;
  Callback<void, const char*, uint8_t*, uint32_t> snapshotStream;

  bool OnVideoPacket(double time, const Packet& packet) override {
    return Call(video, time, packet.data, packet.length, uint32_t(packet.keyFrame));
  }
  bool OnAudioPacket(uint32_t track, double time, const Packet& packet) override {
    return OfferAudio(audioMx, audio, track, time, BytesOf(packet));
  }
  bool WantsFrames(Tap tap) const override { return FrameCallback(tap).IsSet(); }
  bool OnFrame(Tap tap, double time, Bytes frame) override { return Offer(FrameCallback(tap), time, frame); }
  bool OnPcm(Tap tap, uint32_t track, double time, Bytes pcm) override {
    return tap == Tap::Decoded ? OfferAudio(audioDecoderMx, audioDecoder, track, time, pcm)
                               : Offer(audioDisplay, time, pcm);
  }
  bool OnTick(Medium medium, double time, double arrivalTime) override {
    return Call(medium == Medium::Video ? videoTimer : audioTimer, time, arrivalTime);
  }
  const HostCalls& Calls() const override { return *this; }

  // The host is told of the end of a stream by a call with time 0 and a null buffer.
  void AnnounceEndOfPackets() {
    OnVideoPacket(0, {});
    Offer(audio, 0, {});
    Call(audioMx, 0u, 0.0, ForHost({}), 0u);
  }
  void AnnounceEndOfPreview() {
    for (const BufferCallback* callback : {&videoDecoder, &audioDecoder}) Offer(*callback, 0, {});
    Call(audioDecoderMx, 0u, 0.0, ForHost({}), 0u);
    for (const BufferCallback* callback : {&videoDisplay, &audioDisplay}) Offer(*callback, 0, {});
  }

  bool Offer(const BufferCallback& callback, double time, Bytes bytes) const {
    return Call(callback, time, ForHost(bytes), uint32_t(bytes.size()));
  }

 private:
  static uint8_t* ForHost(Bytes bytes) { return const_cast<uint8_t*>(bytes.data()); }
  const BufferCallback& FrameCallback(Tap tap) const { return tap == Tap::Decoded ? videoDecoder : videoDisplay; }

  // The callback of all tracks comes first, then that of the first track; the last one that is called decides.
  bool OfferAudio(const TrackCallback& ofAll, const BufferCallback& ofFirst, uint32_t track, double time,
                  Bytes bytes) const {
    const bool vetoes = Call(ofAll, track, time, ForHost(bytes), uint32_t(bytes.size()));
    return track == 0 && ofFirst.IsSet() ? Offer(ofFirst, time, bytes) : vetoes;
  }
};

} // namespace orva
