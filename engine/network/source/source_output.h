// A SourceOutput is one of the sixteen outputs of a network source: the packets of one video and one audio stream go to
// the receiver, and those that it wants decoded go on to the decoders and the presenter. It is used from the reader
// thread.
#pragma once

#include "engine/network/source/call_opus_decoder.h"
#include "engine/network/source/loss_concealment.h"
#include "engine/network/source/playout.h"
#include "engine/source/presenter.h"

namespace orva::source {

struct OutputSettings {
  std::shared_ptr<NetworkReceiver> receiver;
  std::function<bool()> isClosed; // nothing is delivered once this is true
  Vendor vendor = Vendor::Software;
  bool isStereo = false, isLowLatency = false, deliversMetadata = false;
  bool concealsLosses = false; // in the audio
  Ticks videoDelay = {}, audioDelay = {};
};

using StreamPointer = std::shared_ptr<const StreamInfo>;
NetworkFormat FormatOf(const StreamPointer& video, const StreamPointer& audio);

class SourceOutput {
 public:
  // The receiver is told of every format but `known`.
  SourceOutput(uint32_t number, const OutputSettings& settings, Presenter& presenter,
               std::optional<NetworkFormat> known);

  // Either may be null. What waits of a stream that has changed is played before the new format is announced.
  void SetStreams(const StreamPointer& video, const StreamPointer& audio);
  void Take(const StreamPointer& stream, const SourcePacket& packet); // ignores those of other streams
  bool Uses(const StreamPointer& stream) const { return stream == video.stream || stream == audio.stream; }
  int64_t LastDue() const { return std::max(video.playout.LastDue(), audio.playout.LastDue()); }
  void Finish(); // the connection has ended: plays what waits

 private:
  struct Medium {
    StreamPointer stream = nullptr; // changes only while the playout is finished
    ArrivalDelay arrival = {};
    bool isDecoding = false; // the playout thread has tried to open the decoder
    Playout playout;
  };
  void TakeVideo(const SourcePacket& packet);
  void TakeAudio(const SourcePacket& packet);
  void Replace(Medium& medium, const StreamPointer& stream);
  int64_t DueTime(Medium& medium, const Medium& other, const SourcePacket& packet, Ticks delay);
  ReceivedPacket Describe(const SourcePacket& packet) const;
  SourcePacket WithoutSideData(const SourcePacket& packet);
  void ShowRawFrame(const SourcePacket& packet);
  void DecodeVideo(const SourcePacket* packet, Ticks lateness);
  void ShowFrame(Eye eye);
  void DecodeAudio(const SourcePacket* packet);
  void DecodeOpusOfCall(const SourcePacket* packet);
  void PlaySamples(int64_t time, std::span<uint8_t> pcm);

  const uint32_t number;
  const OutputSettings settings;
  Presenter& presenter;
  std::optional<NetworkFormat> announced;
  bool needsKeyFrame = true;
  std::vector<uint8_t> sideData, scratch;

  // Each belongs to its playout's thread.
  VideoDecoder videoDecoder;
  SourcePacket rawFrame;
  SlowConsumer slowness; // of the decoder, or of the host's callback
  bool skipsToKeyFrame = false;
  int64_t lastShown = 0;
  AudioDecoder audioDecoder;
  CallOpusDecoder opusDecoder; // for calls; it needs no concealer
  LossConcealer concealer;
  Medium video, audio; // last, so that the threads end first
};

} // namespace orva::source
