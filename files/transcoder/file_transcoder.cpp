#include "files/transcoder/file_transcoder.h"

#include "core/api/export.h"
#include "files/player/file_reader.h"
#include "files/editing/operation.h"

namespace orva {
namespace {

using editing::Refuse;

bool IsFrameRate(double rate) {
  constexpr double Slowest = 0.01, Fastest = 1000;
  return rate >= Slowest && rate <= Fastest;
}

} // namespace

Status CAVFileTranscoder::Create(const std::string& fileName, uint32_t wantedDecoderType) {
  source = editing::OpenSource(fileName);
  if (!source) return status::InvalidArgument;
  decoderType = wantedDecoderType;
  const FileDescription& formats = source->Description();
  if (!formats.isVideoCopyable || !formats.isAudioCopyable)
    return Refuse(status::NotSupported, fileName, "its codec can be played, but not transcoded");
  if (!IsFrameRate(formats.video.frameRate))
    return Refuse(status::InvalidArgument, fileName, "it has no video with a frame rate");
  if (const Status failure = CheckDecoders()) return failure;

  TranscoderVideo same = {KeepAllSettings(), formats.video.width, formats.video.height, formats.video.frameRate};
  same.encoder.format = VideoFormatOfCodec(formats.video.colorSpace);
  if (const Status failure = SetVideoPropertyEx(same)) return failure;
  return Logged(status::Success, "CAVFileTranscoder::Create() SUCCESS!!");
}

Status CAVFileTranscoder::CheckDecoders() const {
  constexpr uint32_t audioFormats[] = {audio::Aac, audio::AacAdts, audio::Mp2, audio::Mp3, audio::Ac3};
  const FileDescription& formats = source->Description();
  if (formats.video.colorSpace == color::Mpg2 || !source->DecodeVideo(decoderType))
    return Logged(status::End, "CAVFileTranscoder::Create( Video: %08X ) FAIL!!", NoComponent);
  if (!std::ranges::count(audioFormats, formats.audioFormat) || !source->DecodeAudio())
    return Logged(status::End, "CAVFileTranscoder::Create( Audio: %08X ) FAIL!!", NoComponent);
  return status::Success;
}

// A run that is in progress holds a reference, and ends by itself.
void CAVFileTranscoder::Destroy() {
  Stop();
  callbacks.Destroy([self = shared_from_this()] {});
}

TranscoderVideo CAVFileTranscoder::GetVideoPropertyEx() const {
  const std::lock_guard guard(lock);
  return video;
}

Status CAVFileTranscoder::SetVideoPropertyEx(const TranscoderVideo& wanted) {
  const std::lock_guard guard(lock);
  if (!IsPackedFormat(color::Yv12, wanted.width, wanted.height) || !IsFrameRate(wanted.frameRate) ||
      settings.SetVideoProperty(wanted.encoder) != status::Success)
    return Logged(status::InvalidArgument,
                  "CAVFileTranscoder::SetVideoPropertyEx( T:%d, F:%d, W:%d, H:%d, F:%2.3f ) FAIL!!",
                  wanted.encoder.type, wanted.encoder.format, wanted.width, wanted.height, wanted.frameRate);
  video = wanted;
  video.encoder = settings.GetVideoSettings();
  return status::Success;
}

Status CAVFileTranscoder::Start(const std::string& outputName) {
  State idle = State::Idle;
  if (!state.compare_exchange_strong(idle, State::Running))
    return Refuse(status::WrongState, source->Path(), "it is being transcoded already");
  const Status result = Export([&] { return Run(editing::OutputName(outputName)); });
  state = State::Idle;
  return result;
}

void CAVFileTranscoder::Stop() {
  State running = State::Running;
  state.compare_exchange_strong(running, State::Stopping);
}

Status CAVFileTranscoder::Run(const std::string& outputName) {
  if (const Status failure = editing::CheckIsOtherFile(outputName, source->Path())) return failure;
  const auto report = [&](double percent) { callbacks.Call(progressCallback, percent); };
  report(0);
  TranscoderRun run(*source, GetVideoPropertyEx());
  if (const Status failure = run.Open(outputName, decoderType)) return failure;
  for (;;) {
    if (state == State::Stopping) return Refuse(status::Failed, outputName, "the transcoder was stopped");
    if (const Status failure = run.EncodeFrame()) return failure;
    if (run.IsComplete()) break;
    report(run.Percent());
  }
  report(100);
  if (const Status failure = run.Finish()) return failure;
  report(100);
  return status::Success;
}

} // namespace orva
