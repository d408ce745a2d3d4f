/*
 * Checks at creation that the source can be decoded, keeps the settings of the output, and
 * transcodes within the call to Start. Start moves `state` from Idle to Running and hands over to
 * Run, which encodes frame by frame until the source is done, a step fails or Stop has changed
 * `state`. Run works on a copy of the settings taken under the lock, so a change made meanwhile
 * counts for the next run.
 */
#include "files/transcoder/file_transcoder.h"

#include "core/api/export.h"
#include "core/frame_checks.h"
#include "core/video_format.h"
#include "files/editing/operation.h"
#include "files/player/file_reader.h"

namespace orva {
namespace {

Status FailToDecode(const char* medium, const std::string& path) {
  WriteLog("CAVFileTranscoder::Create( %s: %08X ) FAIL!!", medium, NoComponent);
  return Fail(status::End,
              "%s: it needs video in H.264, H.265 or AV1, audio in AAC, MP2, MP3 or AC-3, and a machine with the "
              "decoder that was asked for",
              path);
}

} // namespace

Status CAVFileTranscoder::Create(const std::string& fileName, uint32_t wantedDecoderType) {
  source = editing::OpenSource(fileName);
  if (!source) return status::InvalidArgument;
  decoderType = wantedDecoderType;
  const FileDescription& formats = source->Description();
  if (!formats.isVideoCopyable || !formats.isAudioCopyable)
    return Fail(status::NotSupported, "%s: its codec can be played, but not transcoded", fileName);
  if (!source->HasVideo()) return Fail(status::InvalidArgument, "%s: it has no video", fileName);
  if (const Status failure = CheckDecoders()) return failure;

  // The output starts out like the source: 1920x1080 at 25 frames per second stays that. It goes
  // through the setter, so a source with a size or rate that the setter refuses makes Create fail.
  TranscoderVideo same = {KeepAllSettings(), formats.video.width, formats.video.height, formats.video.frameRate};
  same.encoder.format = VideoFormatOf(formats.video.colorSpace);
  if (const Status failure = SetVideoPropertyEx(same)) return failure;
  return Logged(status::Success, "CAVFileTranscoder::Create() SUCCESS!!");
}

Status CAVFileTranscoder::CheckDecoders() const {
  constexpr uint32_t audioFormats[] = {audio::Aac, audio::AacAdts, audio::Mp2, audio::Mp3, audio::Ac3};
  const FileDescription& formats = source->Description();
  // The decoder is dropped at once, since this only tests that one can be had; a run opens its
  // own.
  if (formats.video.colorSpace == color::Mpg2 || !source->DecodeVideo(decoderType))
    return FailToDecode("Video", source->Path());
  if (!std::ranges::count(audioFormats, formats.audioFormat) || !source->DecodeAudio())
    return FailToDecode("Audio", source->Path());
  return status::Success;
}

// A run that is in progress holds a reference to the transcoder, and ends by itself.
void CAVFileTranscoder::Destroy() {
  Stop();
  // The lambda owns a reference, so the transcoder lives at least until `callbacks` lets go of it.
  callbacks.Destroy([self = shared_from_this()] {});
}

TranscoderVideo CAVFileTranscoder::GetVideoPropertyEx() const {
  const std::lock_guard guard(lock);
  return video;
}

Status CAVFileTranscoder::SetVideoPropertyEx(const TranscoderVideo& wanted) {
  const std::lock_guard guard(lock);
  if (!CheckFrameFormat(color::Yv12, wanted.width, wanted.height)) return status::InvalidArgument;
  constexpr double Slowest = 0.01, Fastest = 1000;
  // The test is negated so that NaN, for which both comparisons are false, is refused too.
  if (!(wanted.frameRate >= Slowest && wanted.frameRate <= Fastest))
    return Fail(status::InvalidArgument, "the frame rate is %.3f, not 0.01..1000", wanted.frameRate);
  // Size and rate are checked before this, so a bad one leaves the encoder settings untouched.
  if (const Status failure = settings.SetVideoProperty(wanted.encoder)) return failure;
  video = wanted;
  // `wanted` may ask to keep some settings, so what `settings` now holds is stored in its place.
  video.encoder = settings.GetVideoSettings();
  return status::Success;
}

Status CAVFileTranscoder::Start(const std::string& outputName) {
  State idle = State::Idle;
  // This also refuses a start while an earlier run is still Stopping.
  if (!state.compare_exchange_strong(idle, State::Running))
    return Fail(status::WrongState, "%s: it is being transcoded already", source->Path());
  const Status result = Export([&] { return Run(editing::OutputName(outputName)); });
  state = State::Idle;
  return result;
}

void CAVFileTranscoder::Stop() {
  // Only a run in progress can be stopped. A stop while Idle changes nothing, so it can't end the
  // next run.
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
    // A stop is noticed between frames, so the frame in progress is still finished.
    if (state == State::Stopping) return Fail(status::Failed, "%s: the transcoder was stopped", outputName);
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
