/*
 * Connects to a sender that the scan finds by its full name and turns its messages into libav
 * packets. Open subscribes to one address after another until a sender answers with its format,
 * from which SetFormat derives the streams, the size of a raw frame and the pool of buffers. Read
 * then takes one header at a time, checks it against that format and lets ReadPacket receive the
 * payload. NdiProperties gets the sender's address and session once the subscription stands.
 */
#include "engine/network/source/ndi_input.h"

#include "companions/log.h"
#include "engine/libav_frame.h"
#include "engine/network/ndi/discovery.h"
#include "engine/network/source/ndi_properties.h"

#include <algorithm>
#include <set>
#include <utility>

namespace orva::source {
namespace {

using ndi::Type;

constexpr std::chrono::seconds SilenceLimit{5}; // a sender that lives says so every second
constexpr size_t MostCandidates = 4;            // addresses that one attempt tries
// The streams of every connection begin with these two. The audio tracks follow.
constexpr int VideoStream = 0, MetadataStream = 1, FirstAudioStream = 2;

StreamInfo DescribeVideo(const ndi::Format& format) {
  StreamInfo stream = DescribeVideoStream(format.videoCode, 0);
  // A width of 0 stands for no video. The stream stays in the list, since the indexes of the
  // others are fixed.
  if (!format.width) return stream.kind = StreamKind::Other, stream;
  stream.width = format.width;
  stream.height = format.height;
  stream.frameRate = {int(format.rateNumerator), int(format.rateDenominator)};
  if (!FindColorSpace(format.videoCode)) return stream;
  // A code with a color space is described as raw video. The parameters are copied first, so those
  // from DescribeVideoStream stay as they were.
  const std::shared_ptr<AVCodecParameters> parameters = CopyParameters(*stream.parameters);
  parameters->codec_id = AV_CODEC_ID_RAWVIDEO;
  parameters->format = PixelFormatOf(format.videoCode);
  stream.parameters = parameters;
  stream.isExact = true;
  return stream;
}

std::vector<StreamInfo> DescribeStreams(const ndi::Format& format) {
  std::vector<StreamInfo> streams = {DescribeVideo(format), DescribeVideoStream(0, 0)};
  streams[MetadataStream].kind = StreamKind::Data;
  for (int track = 0; track < int(format.audioTracks); ++track) {
    StreamInfo& stream = streams.emplace_back(DescribeAudioStream(audio::Pcm, format.pcm));
    // The first audio track has the id 1 but the stream index 2, behind video and metadata.
    stream.id = track + 1;
    stream.isExact = true;
  }
  return streams;
}

std::string FullNameIn(std::string_view url) {
  const size_t scheme = url.find("://");
  return std::string(scheme == url.npos ? url : url.substr(scheme + 3));
}

class NdiInput : public NetworkInput {
 public:
  explicit NdiInput(const InputRequest& request)
      : request(request),
        fullName(FullNameIn(request.url)),
        form(request.kind == NetworkKind::Ndi ? ndi::Form::Raw : ndi::Form::Compressed),
        socket(SilenceLimit, request.isClosed),
        properties(std::make_shared<NdiProperties>(request.isClosed)) {}
  ~NdiInput() override {
    // The properties are shared and can outlive this input, so they must forget the sender. libav
    // frees the pool itself when the last buffer comes back, so packets that are still out remain
    // valid.
    properties->SetSender(std::nullopt);
    av_buffer_pool_uninit(&frames);
  }

  ConnectResult Open() override {
    std::set<std::string> tried;
    bool hasOtherForm = false;
    ndi::Scan scan([&] { return request.isClosed() || tried.size() == MostCandidates; });
    while (const std::optional<ndi::Source> source = scan.Next()) {
      if (source->offer.FullName() != fullName) continue;
      hasOtherForm |= source->offer.form != form;
      // The form is compared before the insertion, so offers of the other form don't count toward
      // the four addresses. An address that the scan finds again isn't tried twice.
      if (source->offer.form == form && tried.insert(source->endpoint.Text()).second && Subscribe(source->endpoint))
        return {.isConnected = true};
    }
    // If an address was tried, Subscribe has already logged the reason.
    if (tried.empty()) Fail(hasOtherForm ? "THE SENDER IS OF THE OTHER KIND, RAW OR HX" : "NO SUCH SENDER ANSWERED");
    return {};
  }

  const std::vector<StreamInfo>& Streams() const override { return streams; }
  std::shared_ptr<SenderProperties> Properties() const override { return properties; }

  bool Read(InputPacket& packet) override {
    // For the messages metadata, video, the first call stores the metadata and goes on to return
    // the video; the second returns the metadata without touching the socket. Audio between the
    // two is returned at once and leaves the metadata waiting.
    if (metadata && isMetadataDue) {
      packet = *std::exchange(metadata, std::nullopt);
      return true;
    }
    for (ndi::Header header; !request.isClosed() && ReadHeader(header);) {
      if (header.type == Type::Alive) continue;
      if (!IsExpected(header)) return Fail("A MESSAGE DOES NOT FIT THE FORMAT");
      // A frame's metadata is sent before it, and delivered after it.
      isMetadataDue = header.type == Type::Video;
      if (header.type != Type::Metadata) return ReadPacket(header, packet);
      if (!ReadPacket(header, metadata.emplace())) break;
    }
    return false;
  }

 private:
  bool Fail(const std::string& reason) const {
    if (!request.isClosed()) CompanionLog("NetworkSource( %s ) FAIL!! %s", request.url.c_str(), reason.c_str());
    return false;
  }

  bool Receive(void* bytes, size_t size) { return socket.ReceiveAll(bytes, size) || Fail(socket.ErrorText()); }

  bool ReadHeader(ndi::Header& header) {
    char bytes[ndi::HeaderBytes];
    if (!Receive(bytes, sizeof bytes)) return false;
    const std::optional<ndi::Header> parsed = ndi::ParseHeader({bytes, sizeof bytes});
    if (parsed) header = *parsed;
    return parsed || Fail("A HEADER IS MALFORMED");
  }

  // The sender answers a subscription with a Format message. Its header also carries the session,
  // which NdiProperties sends along with its own requests.
  bool Subscribe(const net::Endpoint& sender) {
    if (!socket.Connect(sender.address, sender.port, "") ||
        !socket.Send(ndi::MakeMessage({Type::Subscribe, request.takesSecondSession})))
      return Fail(socket.ErrorText());
    ndi::Header header;
    if (!ReadHeader(header)) return false;
    if (header.type != Type::Format) return Fail("THE SENDER REFUSED");
    std::string payload(header.size, '\0');
    if (!Receive(payload.data(), payload.size())) return false;
    const std::optional<ndi::Format> announced = ndi::ParseFormat(payload, form);
    if (!announced) return Fail("THE FORMAT IS INVALID");
    SetFormat(*announced);
    properties->SetSender({{sender, header.session}});
    return true;
  }

  void SetFormat(const ndi::Format& announced) {
    format = announced;
    streams = DescribeStreams(format);
    frameBytes = FrameBytes(format.videoCode, format.width, format.height);
    // A pooled buffer has room for one raw frame and libav's padding. Other messages get a buffer
    // of their own size in ReadPacket.
    if (frameBytes && !(frames = av_buffer_pool_init(frameBytes + AV_INPUT_BUFFER_PADDING_SIZE, nullptr)))
      throw std::bad_alloc();
  }

  // ReadPacket relies on this check: a raw frame must have exactly the size of the pooled buffers,
  // as a larger one would run past the end. There is room for one waiting metadata message, so a
  // second one before the next video frame makes Read fail, as does metadata without raw video.
  // Audio must hold whole frames of an announced track.
  bool IsExpected(const ndi::Header& header) const {
    if (header.type == Type::Audio)
      return header.track < format.audioTracks && header.size % format.pcm.FrameBytes() == 0;
    if (header.type == Type::Metadata) return frameBytes && !metadata;
    if (header.type != Type::Video || !format.width) return false;
    return frameBytes ? header.size == frameBytes : header.size <= ndi::MaxPacketBytes;
  }

  // The data goes straight from the socket into the buffer that the host gets.
  bool ReadPacket(const ndi::Header& header, SourcePacket& packet) {
    const bool isVideo = header.type == Type::Video, isRawFrame = isVideo && frameBytes;
    AVPacket& libav = *packet.libav;
    av_packet_unref(&libav);
    libav.buf =
        Own(isRawFrame ? av_buffer_pool_get(frames) : av_buffer_alloc(header.size + AV_INPUT_BUFFER_PADDING_SIZE))
            .release();
    libav.data = libav.buf->data;
    libav.size = int(header.size);
    // libav wants zeros behind the data, since its bitstream readers may look past the end.
    std::fill_n(libav.data + libav.size, AV_INPUT_BUFFER_PADDING_SIZE, 0);
    libav.stream_index = isVideo                      ? VideoStream
                         : header.type == Type::Audio ? FirstAudioStream + header.track
                                                      : MetadataStream;
    // Raw frames, audio and metadata don't depend on earlier packets, so they count as key frames.
    // For compressed video, the sender's flag decides.
    libav.flags = !isVideo || isRawFrame || header.flags & ndi::KeyFrameFlag ? AV_PKT_FLAG_KEY : 0;
    libav.pts = header.pts;
    libav.dts = header.dts;
    return Receive(libav.data, header.size);
  }

  const InputRequest request;
  const std::string fullName;
  const ndi::Form form;
  net::BlockingTcp socket;
  const std::shared_ptr<NdiProperties> properties;
  ndi::Format format;
  std::vector<StreamInfo> streams;
  size_t frameBytes = 0; // 0 without raw video
  AVBufferPool* frames = nullptr;
  std::optional<InputPacket> metadata;
  bool isMetadataDue = false;
};

} // namespace

std::unique_ptr<NetworkInput> MakeNdiInput(const InputRequest& request) { return std::make_unique<NdiInput>(request); }

} // namespace orva::source
