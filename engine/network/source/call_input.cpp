#include "engine/network/source/call_input.h"

#include "companions/log.h"
#include "engine/api/call_link.h"

namespace orva::source {
namespace {

using namespace std::chrono_literals;

int StreamOf(size_t session, bool isVideo) { return int(2 * session + !isVideo); }

class CallInput final : public NetworkInput {
 public:
  explicit CallInput(const InputRequest& request) : request(request) {}

  ConnectResult Open() override {
    if (!request.call) {
      CompanionLog("NetworkSource( %s ) FAIL!! ONLY A CHATTER MAKES THIS KIND OF CLIENT", request.url.c_str());
      return {.status = network_status::NotSupported};
    }
    inbox = request.call->OpenInbox();
    return {.isConnected = true};
  }

  const std::vector<StreamInfo>& Streams() const override { return streams; }

  bool Read(InputPacket& packet) override {
    constexpr auto Glance = 100ms;
    using Result = call::CallInbox::Result;
    call::CallInbox::Arrival arrival;
    Result result = Result::NothingYet;
    while (result == Result::NothingYet && !request.isClosed()) result = inbox->Take(Glance, &arrival);
    if (result != Result::Taken) return false;
    if (arrival.sessions != latest) Update(*(latest = arrival.sessions));
    const call::MediaPacket& taken = arrival.packet;
    packet.SetData(taken.data);
    packet.libav->stream_index = StreamOf(taken.session, taken.isVideo);
    packet.libav->pts = packet.libav->dts = taken.time;
    packet.libav->flags = taken.isKeyFrame || !taken.isVideo ? AV_PKT_FLAG_KEY : 0;
    packet.hasDts = false; // RTP has none, and some peers send B-frames
    return true;
  }

  // Peers negotiate tracks on which they never send, and a call should start soon. But a camera takes a moment to send
  // its first frame.
  Ticks ProbeTime(Ticks forFormats) const override {
    return std::min<Ticks>(forFormats, request.call->HasVideoBegun() ? 2s : 1s);
  }

 private:
  // A track that has gone keeps its stream, which just falls silent. One that is as it was is not disturbed.
  void Update(const std::vector<call::SessionFormat>& sessions) {
    known.resize(std::max(known.size(), sessions.size()));
    streams.resize(2 * known.size());
    for (size_t session = 0; session < sessions.size(); ++session) {
      const auto& [video, audio] = sessions[session];
      if (video && video != known[session].video) {
        known[session].video = video;
        Set(session, DescribeVideoStream(video->fourCc, video->frameRate));
      }
      if (audio && audio != known[session].audio) {
        known[session].audio = audio;
        Set(session, DescribeAudioStream(audio->code, audio->pcm));
      }
    }
  }

  void Set(size_t session, StreamInfo stream) {
    stream.id = StreamOf(session, stream.kind == StreamKind::Video);
    stream.program = int(session);
    streams[size_t(stream.id)] = stream;
  }

  const InputRequest request;
  std::unique_ptr<call::CallInbox> inbox;
  std::shared_ptr<const std::vector<call::SessionFormat>> latest;
  std::vector<call::SessionFormat> known;
  std::vector<StreamInfo> streams; // of kind Other where there is no track
};

} // namespace

std::unique_ptr<NetworkInput> MakeCallInput(const InputRequest& request) {
  return std::make_unique<CallInput>(request);
}

} // namespace orva::source
