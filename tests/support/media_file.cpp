/*
 * Reads a media file through libavformat and gathers what came out of it, errors included, in one
 * MediaFile. ReadMediaFile opens the input, and ReadTracks hands each packet to the TrackReader of
 * its stream, which adds pictures, samples or raw bytes to its own track. When the input ends, the
 * readers must still be finished, since decoders hold frames back and the last picture is
 * converted only then. Failures to open, read or decode become texts in the result, not
 * exceptions. Two further functions patch the bytes of finished files so that players turn the
 * picture.
 */
#include "tests/support/media_file.h"

#include "engine/libav_versions.h"
#include "tests/support/temporary_directory.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/display.h>
#include <libavutil/intreadwrite.h>
#include <libavutil/pixdesc.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}

#include <memory>
#include <numeric>
#include <utility>

namespace orva::test {
namespace {

// The release functions of libav take the address of a pointer, to set it to null. Here they get
// the lambda's own copy, which is enough because unique_ptr forgets its pointer itself.
template <class Object, void (*release)(Object**)>
using Owned = std::unique_ptr<Object, decltype([](Object* object) { release(&object); })>;

std::string ErrorText(const char* step, int code) {
  char text[AV_ERROR_MAX_STRING_SIZE] = {};
  av_strerror(code, text, sizeof text);
  return std::string(step) + ": " + text;
}

// The scaler is kept from call to call and is made anew only when a size or the pixel format
// differs. So one object should serve one target size.
class RgbConverter {
 public:
  RgbConverter() = default;
  RgbConverter(const RgbConverter&) = delete;
  ~RgbConverter() { sws_freeContext(context); }

  RgbFrame Convert(const AVFrame& frame, int width, int height) {
    constexpr size_t Overshoot = 64; // the scaler writes whole vectors
    context = sws_getCachedContext(context, frame.width, frame.height, AVPixelFormat(frame.format), width, height,
                                   AV_PIX_FMT_RGB24, SWS_POINT | SWS_FULL_CHR_H_INT, nullptr, nullptr, nullptr);
    const bool isHd = frame.width >= 1280 || frame.height >= 720; // which players go by
    const bool isNamed = frame.colorspace != AVCOL_SPC_UNSPECIFIED;
    // A matrix that the stream names wins. Otherwise the size decides, with the same limits as
    // LayoutOf in patterns.cpp: 1280x720 gets BT.709, 640x480 gets BT.601.
    const int* matrix = sws_getCoefficients(isNamed ? int(frame.colorspace) : isHd ? SWS_CS_ITU709 : SWS_CS_ITU601);
    // The output always has the full range 0 to 255, whichever range the frame has. 1 << 16 is 1.0
    // in fixed point, so contrast and saturation stay as they are.
    sws_setColorspaceDetails(context, matrix, frame.color_range == AVCOL_RANGE_JPEG, matrix, 1, 0, 1 << 16, 1 << 16);
    const size_t bytes = size_t(width) * height * 3;
    RgbFrame decoded{width, height, std::vector<uint8_t>(bytes + Overshoot)};
    uint8_t* planes[4] = {decoded.pixels.data()};
    const int steps[4] = {width * 3};
    sws_scale(context, frame.data, frame.linesize, 0, frame.height, planes, steps);
    // Cuts off the room for the overshoot, so that the pixels are exactly width * height * 3
    // bytes.
    decoded.pixels.resize(bytes);
    return decoded;
  }

 private:
  SwsContext* context = nullptr;
};

// Decodes one stream into its track of the file.
class TrackReader {
 public:
  TrackReader(MediaFile& file, const AVStream& stream, const FrameVisitor& onFrame)
      : file(file), stream(stream), onFrame(onFrame) {
    const AVCodecParameters& codec = *stream.codecpar;
    if (codec.codec_type == AVMEDIA_TYPE_VIDEO) {
      // The reader remembers an index, not a reference: a stream found later adds to the same
      // vector, which may then move its elements.
      index = file.video.size();
      file.video.push_back(
          {avcodec_get_name(codec.codec_id), "", codec.width, codec.height, av_q2d(stream.avg_frame_rate), {}, {}, {}});
    } else if (codec.codec_type == AVMEDIA_TYPE_AUDIO) {
      index = file.audio.size();
      file.audio.push_back(
          {avcodec_get_name(codec.codec_id), codec.ch_layout.nb_channels, codec.sample_rate, 0, 0, {}});
    } else {
      // Streams of other kinds get no decoder, and Take stores their packets as they are.
      return;
    }
    OpenDecoder();
  }

  void Take(const AVPacket& packet) {
    if (packet.flags & AV_PKT_FLAG_CORRUPT) file.errors.push_back("a damaged packet");
    if (decoder)
      Decode(&packet);
    else
      file.data.push_back({Seconds(packet.pts), std::string(packet.data, packet.data + packet.size)});
  }

  // Call this once, after the last packet. A null packet makes the decoder give out the frames it
  // still holds. Only AddFrame ever fills lastFrame, so its width is 0 for audio, for data and for
  // video without a single frame.
  void Finish() {
    if (decoder) Decode(nullptr);
    if (lastFrame->width) file.video[index].last = full.Convert(*lastFrame, lastFrame->width, lastFrame->height);
  }

 private:
  double Seconds(int64_t stamp) const { return double(stamp) * av_q2d(stream.time_base); }

  void OpenDecoder() {
    const AVCodec* codec = avcodec_find_decoder(stream.codecpar->codec_id);
    decoder.reset(avcodec_alloc_context3(codec));
    avcodec_parameters_to_context(decoder.get(), stream.codecpar);
    decoder->pkt_timebase = stream.time_base;
    // Makes the decoder report damage that it detects as an error, which Decode then records.
    decoder->err_recognition = AV_EF_EXPLODE;
    decoder->thread_count = 1;
    if (const int code = avcodec_open2(decoder.get(), codec, nullptr); code < 0) {
      file.errors.push_back(ErrorText("opening a decoder", code));
      decoder.reset();
    }
  }

  // One packet may give no frame or several, so all that are ready are fetched before the next
  // packet is sent. The decoder thus never refuses a packet because its output is full.
  void Decode(const AVPacket* packet) {
    int code = avcodec_send_packet(decoder.get(), packet);
    while (code >= 0 && (code = avcodec_receive_frame(decoder.get(), frame.get())) >= 0) {
      if (frame->decode_error_flags || frame->flags & AV_FRAME_FLAG_CORRUPT) file.errors.push_back("a damaged frame");
      if (decoder->codec_type == AVMEDIA_TYPE_VIDEO)
        AddFrame();
      else
        AddAudio();
    }
    // EAGAIN means that the decoder wants another packet, and EOF that it is drained; both end the
    // loop normally. After any other code the text is kept and reading goes on with the next
    // packet.
    if (code != AVERROR(EAGAIN) && code != AVERROR_EOF) file.errors.push_back(ErrorText("decoding", code));
  }

  // AVI has only DTS. Where frames are reordered, a decoder may give one to two frames, and none to the last.
  double TimeOfFrame(const VideoTrack& track) const {
    const double time = Seconds(frame->best_effort_timestamp);
    if (track.frames.empty() || frame->pts != AV_NOPTS_VALUE) return time;
    const double last = track.frames.back().time;
    // A guessed time counts only if it is later than the last one. At 25 frames/s, a second frame
    // at 0.40 s becomes 0.40 + 1/25 = 0.44 s, so these times keep rising.
    const bool isKnown = frame->best_effort_timestamp != AV_NOPTS_VALUE && time > last;
    return isKnown ? time : last + 1 / track.frameRate;
  }

  void AddFrame() {
    VideoTrack& track = file.video[index];
    // A small picture is enough for the number: of its 20 rows the top 5 hold the blocks, and at a
    // width of 128 each of the 16 blocks is 8 pixels wide.
    const DecodedFrame decoded{TimeOfFrame(track), libav::IsKeyFrame(*frame),
                               ReadNumber(small.Convert(*frame, std::min(frame->width, 128), 20))};
    if (track.frames.empty()) {
      track.pixelFormat = av_get_pix_fmt_name(AVPixelFormat(frame->format));
      track.first = full.Convert(*frame, frame->width, frame->height);
    }
    // Converting at full size is costly, so it is done for each frame only if there is a visitor.
    if (onFrame) onFrame(index, decoded, full.Convert(*frame, frame->width, frame->height));
    track.frames.push_back(decoded);
    // Swapping keeps the newest picture for Finish without a copy, and the older frame is reused
    // for decoding. It has to come last, since `frame` is then no longer the current one.
    std::swap(frame, lastFrame);
  }

  void AddAudio() {
    AudioTrack& track = file.audio[index];
    if (track.samples.empty()) {
      // The first frame fixes the number of channels for the whole track. Later frames with
      // another number are mixed to it.
      track.samples.resize(frame->ch_layout.nb_channels);
      track.sampleRate = frame->sample_rate; // a track that begins late has told no rate before
      track.startTime = Seconds(frame->best_effort_timestamp);
    }
    // The count starts at 0, so the first frame makes a resampler, and each change of the count
    // makes a new one. A track that starts in mono and turns to stereo is mixed down to mono.
    if (std::exchange(channels, frame->ch_layout.nb_channels) != frame->ch_layout.nb_channels) {
      AVChannelLayout first;
      av_channel_layout_default(&first, int(track.samples.size()));
      SwrContext* made = nullptr;
      swr_alloc_set_opts2(&made, &first, AV_SAMPLE_FMT_S16P, frame->sample_rate, &frame->ch_layout,
                          AVSampleFormat(frame->format), frame->sample_rate, 0, nullptr);
      resampler.reset(made);
      swr_init(made);
    }
    std::vector<uint8_t*> ends;
    for (std::vector<int16_t>& channel : track.samples) {
      channel.resize(channel.size() + frame->nb_samples);
      // The pointer to the new room is taken after the resize, which may move the samples.
      ends.push_back(reinterpret_cast<uint8_t*>(channel.data() + channel.size() - frame->nb_samples));
    }
    swr_convert(resampler.get(), ends.data(), frame->nb_samples, const_cast<const uint8_t**>(frame->extended_data),
                frame->nb_samples);
    // This follows the file's stamps, while AudioTrack::Seconds counts samples. A gap in the
    // stamps therefore makes endTime - startTime longer than Seconds().
    track.endTime = Seconds(frame->best_effort_timestamp) + double(frame->nb_samples) / frame->sample_rate;
  }

  // The reader owns none of these three, so they must outlive it.
  MediaFile& file;
  const AVStream& stream;
  const FrameVisitor& onFrame;
  size_t index = 0; // its place among the tracks of its kind
  Owned<AVCodecContext, avcodec_free_context> decoder;
  Owned<AVFrame, av_frame_free> frame{av_frame_alloc()}, lastFrame{av_frame_alloc()};
  int channels = 0; // as the resampler takes them
  Owned<SwrContext, swr_free> resampler;
  RgbConverter small, full;
};

void ReadTracks(AVFormatContext& input, MediaFile& file, const FrameVisitor& onFrame) {
  std::vector<std::unique_ptr<TrackReader>> readers;
  // Some containers reveal a stream only when its first packet comes. Readers are added in the
  // order of the streams, so a packet's stream_index finds its reader.
  const auto addNewStreams = [&] {
    while (readers.size() < input.nb_streams)
      readers.push_back(std::make_unique<TrackReader>(file, *input.streams[readers.size()], onFrame));
  };
  addNewStreams();
  const Owned<AVPacket, av_packet_free> packet(av_packet_alloc());
  int code;
  while ((code = av_read_frame(&input, packet.get())) >= 0) {
    addNewStreams();
    readers[packet->stream_index]->Take(*packet);
    // Each packet that was read holds a reference to its data, which would leak without this.
    av_packet_unref(packet.get());
  }
  // After a read error the readers are still finished, so everything decoded up to there is in the
  // result.
  if (code != AVERROR_EOF) file.errors.push_back(ErrorText("reading", code));
  for (const auto& reader : readers) reader->Finish();
}

} // namespace

MediaFile ReadMediaFile(const std::string& path, const FrameVisitor& onFrame) {
  av_log_set_level(AV_LOG_QUIET); // tests read broken files on purpose; what is wrong goes into the result
  MediaFile file;
  AVFormatContext* opened = nullptr;
  // The prefix keeps libav from taking a path with a colon for a protocol: "a:b.mp4" would
  // otherwise ask for one named "a".
  int code = avformat_open_input(&opened, ("file:" + path).c_str(), nullptr, nullptr);
  // If opening failed, libav has set the pointer to null and nothing is closed. If only the stream
  // info fails, this closes the input on return.
  const Owned<AVFormatContext, avformat_close_input> input(opened);
  if (code >= 0) code = avformat_find_stream_info(opened, nullptr);
  if (code < 0) {
    file.errors.push_back(ErrorText("opening", code));
    return file;
  }
  file.isOpen = true;
  file.format = input->iformat->name;
  if (input->duration != AV_NOPTS_VALUE) file.seconds = double(input->duration) / AV_TIME_BASE;
  for (const AVDictionaryEntry* tag = nullptr; (tag = av_dict_get(input->metadata, "", tag, AV_DICT_IGNORE_SUFFIX));)
    file.tags[tag->key] = tag->value;
  ReadTracks(*input, file, onFrame);
  return file;
}

void SetRotation(const std::string& path, int degrees) {
  constexpr std::string_view TrackHeader = "tkhd";
  constexpr size_t MatrixOffset = 44; // from this name
  std::vector<uint8_t> bytes = ReadFile(path);
  const auto header = std::ranges::search(bytes, TrackHeader).begin();
  int32_t matrix[9];
  // Without a track header the search gives the end, so 0 bytes remain where 44 + 36 = 80 are
  // needed. It throws before anything is written, and the file stays as it was.
  if (size_t(bytes.end() - header) < MatrixOffset + sizeof matrix) throw std::runtime_error("no track in " + path);
  av_display_rotation_set(matrix, degrees);
  // MP4 stores numbers with the high byte first. The matrix is overwritten in place, so the file
  // keeps its length and the offsets in it stay right.
  for (size_t i = 0; i < std::size(matrix); ++i) AV_WB32(&header[MatrixOffset + 4 * i], matrix[i]);
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
}

void SetQuarterTurn(const std::string& path) {
  constexpr char Exif[] =
      "\xFF\xE1\0\x22"
      "Exif\0\0II*\0\x08\0\0\0\x01\0\x12\x01\x03\0\x01\0\0\0\x06\0\0\0\0\0\0";
  constexpr ptrdiff_t StartBytes = 2;
  std::vector<uint8_t> bytes = ReadFile(path);
  // The segment goes right behind the two bytes of the JPEG start marker. std::end of the array
  // lies after the zero that ends the literal, so this zero is written too, as the last byte of
  // the segment.
  bytes.insert(bytes.begin() + StartBytes, std::begin(Exif), std::end(Exif));
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
}

std::vector<int> VideoTrack::Numbers() const {
  std::vector<int> numbers;
  // An unreadable frame stays in the list as -1, so positions match those in `frames`.
  for (const DecodedFrame& decoded : frames) numbers.push_back(decoded.number);
  return numbers;
}

// Counting(5, 3) gives 5, 6, 7; a count of 0 gives an empty list.
std::vector<int> Counting(int first, int count) {
  std::vector<int> numbers(count);
  std::iota(numbers.begin(), numbers.end(), first);
  return numbers;
}

} // namespace orva::test
