// A StreamRecording records the packets of one stream of a client as they are received. All functions are safe from any
// thread, and no lock is held while the host is called.
#pragma once

#include "broadcast/client/audio_transcoder.h"
#include "broadcast/client/callbacks.h"
#include "core/audio/waiting_audio.h"
#include "core/record/file_sink.h"
#include "core/record/source_timeline.h"
#include "engine/api/network_source.h"

namespace orva::client {

struct RecordRequest {
  FileTarget target;
  bool recordsMetadata = false;
};

class StreamRecording {
 public:
  StreamRecording(const std::shared_ptr<ClientCallbacks>& host, uint32_t stream);

  // A running recording goes on in a new file if its own can't hold the new format.
  void SetFormat(const NetworkFormat& format);
  void Interrupt(); // The connection has ended. The packets of a later one follow without the gap.
  void Detach();    // The source goes away, so this stops the recording and forgets the format.

  Status Start(const RecordRequest& request);
  Status Stop(bool noWait, uint32_t milliseconds);
  void Pause(uint64_t now);
  void Resume(uint64_t now);
  void Segment();
  std::shared_ptr<medical::Examination> Examination() const { return files.Examination(); }

  void TakeVideo(const ReceivedPacket& packet);
  void TakeAudio(const ReceivedPacket& packet);
  void TakeMetadata(int64_t time, Bytes data);

 private:
  struct Active {
    RecordRequest request;
    NetworkFormat format; // The current file was made for this format.
    std::unique_ptr<SourceTimeline> timeline;
    uint32_t writtenAudio = audio::Pcm;
    bool takesAudio = true; // else what comes now waits for the key frame that begins a new file
    std::unique_ptr<AudioTranscoder> transcoder = nullptr;
  };

  template <class Work>
  void WithLock(Work work);
  template <class Work>
  void WhileActive(Work work);
  std::optional<FileStreams> Prepare();
  bool FitAudio();
  bool FitsFile() const;
  bool ContinueInNewFile();
  uint64_t EndOfFrames() const;
  void ReleaseAudio(uint64_t end);
  void StampAudio(Packet packet);
  void Close();

  const std::shared_ptr<ClientCallbacks> host;
  const uint32_t stream;

  std::mutex starts; // One start at a time waits for its file. It is taken before `lock`.
  std::mutex lock;   // It guards the members below.
  FileSink files;
  NetworkFormat format; // format of the packets that arrive
  uint64_t run = 0;
  WaitingAudio audio{8 << 20}; // in that format and of that run; a sender may want to fill the memory
  std::optional<Active> active;
};

} // namespace orva::client
