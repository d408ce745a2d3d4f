/*
 * Brings the host's pictures to the record's size and colour space, blends the recorded overlays
 * in, and sends them to the encoder and the preview. A raw feed passes the gate, gets its stamp
 * from the time line and is fitted into a place of the shelf. HandOn then delivers it at once or
 * leaves it for the worker or the next tick, which call Deliver on their own threads. Stereo feeds
 * only fill the eyes, and CommitPair stamps both and hands them on. Compressed samples skip the
 * shelf and go on from the feeding thread at every pace.
 */
#include "recording/video_input.h"

namespace orva {
namespace {

constexpr size_t TimerHistory = 4;

uint32_t ChooseWorkColourSpace(const RecordSettings& settings) {
  const uint32_t colourSpace = settings.video.format.colourSpace;
  // The encoder wants 4:2:0, and a picture that waits for it must be copied anyway: one pass does both.
  const bool compresses = RawColourSpace(settings.video.encoder.format, colourSpace) == NoColourSpace;
  // The height must be even because 4:2:0 shares one row of chroma between two rows of the
  // picture: Yuy2 with 1080 rows becomes Yv12, with 1081 it stays Yuy2.
  if (colourSpace == colour::Yuy2 && compresses && !settings.flags.Previews() && settings.video.format.height % 2 == 0)
    return colour::Yv12;
  return WorkColourSpace(colourSpace);
}

RawFrame AsRawFrame(const PackedPicture& picture) {
  return {.data = picture.data,
          .colourSpace = picture.colourSpace,
          .width = picture.width,
          .height = picture.height,
          .isFromRgb = picture.isFromRgb};
}

} // namespace

// The feeding-thread flag wins if the timer flag is set too. The initialisers of isStereo and
// shelf read pace, which reads flags, so the header must go on declaring them in this order. At
// the timer pace a stereo format counts as mono, and only left eyes are taken.
VideoInput::VideoInput(const RecordSettings& settings, const RecorderParts& parts, TimeLine& timeLine,
                       VideoTrack& track, VideoPreview& preview)
    : flags(settings.flags),
      format(settings.video.format),
      pace(flags.HasAny(ORVA_RECORD_ON_FEEDING_THREAD) ? Pace::Feeder
           : flags.HasAny(ORVA_RECORD_VIDEO_TIMER)     ? Pace::Timer
                                                       : Pace::Worker),
      isStereo(settings.video.encoder.format == video::H264Stereo && pace != Pace::Timer),
      workColourSpace(ChooseWorkColourSpace(settings)),
      parts(parts),
      timeLine(timeLine),
      track(track),
      preview(preview),
      shelf(pace == Pace::Timer ? TimerHistory : 1),
      timer(timeLine) {
  if (pace != Pace::Feeder && settings.HasVideo() && IsPictureFormat(workColourSpace, format.width, format.height))
    shelf.Reserve(workColourSpace, format.width, format.height, isStereo ? 2 : 1);
}

bool VideoInput::Start() {
  constexpr uint32_t RateUnit = 1000;
  if (pace == Pace::Feeder) return true;
  // The rate goes over as two whole numbers: 12.5 pictures a second become 1000 and 12500, and
  // anything finer than a thousandth is cut off.
  if (pace == Pace::Timer)
    return timer.Start(RateUnit, uint32_t(format.frameRate * RateUnit),
                       [this](double time, double arrivalTime) { VideoMediaTimerCallback(time, arrivalTime); });
  worker.Start("orva-rec-video", [this] { VideoWorkerThread(); });
  return true;
}

// The gate closes before the worker stops, since a feed that still got through would leave a
// picture on the shelf that nobody takes.
void VideoInput::Stop() {
  timer.Stop();
  gate.Close();
  worker.Stop();
}

// ---- On the feeding thread

uint32_t VideoInput::FeedRaw(Eye eye, const SourcePicture& source, bool makeKeyFrame, double time) {
  if (!IsPictureFormat(workColourSpace, format.width, format.height)) return status::NoFormat;
  return gate.Pass([&] {
    if (isStereo) return KeepEye(eye, source, time);
    // A right eye fed to a mono record, or a picture that gets no stamp, is dropped with Success,
    // so the host sees no error.
    const std::optional<Stamp> stamp = eye == Eye::Left ? timeLine.StampPicture(time, true) : std::nullopt;
    if (!stamp) return status::Success;
    // Only the feeder pace may use the host's memory directly, because the other paces read the
    // picture after this call has returned.
    if (pace == Pace::Feeder && NeedsNoWork(source)) {
      DeliverInPlace(source.planes, *stamp, makeKeyFrame);
      return status::Success;
    }
    PictureShelf::Place& place = shelf.FreePlace();
    place.picture = {.left = {}, .right = {}, .stamp = *stamp, .makeKeyFrame = makeKeyFrame};
    if (!Prepare(source, stamp->hostTime, place.buffers[0], &place.picture.left)) return status::Failed;
    HandOn(place);
    return status::Success;
  });
}

bool VideoInput::OnlyEncoderLooks() const { return !flags.Previews() && !HasRecordedOverlays(parts.overlay); }

// The encoder takes every order of channels and planes, so for it alone a picture keeps the one that it came in.
uint32_t VideoInput::ColourSpaceFor(const SourcePicture& source) const {
  const uint32_t fed = source.planes.colourSpace;
  // With Yv12 as the work colour space, a fed I420 picture stays I420 for the encoder alone, but
  // becomes Yv12 as soon as there is a preview or a recorded overlay.
  return WorkColourSpace(fed) == workColourSpace && OnlyEncoderLooks() ? fed : workColourSpace;
}

bool VideoInput::NeedsNoWork(const SourcePicture& source) const {
  const PicturePlanes& planes = source.planes;
  if (!source.IsPlain() || planes.width != format.width || planes.height != format.height) return false;
  if (planes.colourSpace != ColourSpaceFor(source) || HasRecordedOverlays(parts.overlay)) return false;
  // A PackedPicture has no row step, so the preview can take only rows without gaps, and no RGB,
  // whose rows come in the other order. The encoder gets the step in its RawFrame and can do with
  // either.
  const bool isPacked = planes.steps[0] == PlaneOf(planes, 0).rowBytes && !IsPackedRgb(planes.colourSpace);
  return isPacked || !flags.Previews();
}

// Straight from the host's buffer.
void VideoInput::DeliverInPlace(const PicturePlanes& planes, const Stamp& stamp, bool makeKeyFrame) {
  const PackedPicture picture = {planes.colourSpace, planes.width, planes.height, planes.planes[0]};
  RawFrame frame = AsRawFrame(picture);
  frame.rowStep = IsPackedRgb(planes.colourSpace) ? -planes.steps[0] : planes.steps[0]; // RGB with its top row first
  if (flags.Records() && stamp.IsForOutput()) track.EncodeVideo(frame, stamp, makeKeyFrame);
  if (flags.Previews()) preview.ShowRaw({.left = picture, .right = {}, .stamp = stamp});
}

bool VideoInput::Prepare(const SourcePicture& source, double time, PictureBuffer& buffer, PackedPicture* picture) {
  PackedPicture prepared = buffer.Hold(ColourSpaceFor(source), format.width, format.height);
  // This tells of the source, not of the result: a Bgra32 picture that was fitted into Yv12 is
  // still marked as coming from RGB.
  prepared.isFromRgb = IsPackedRgb(source.planes.colourSpace);
  if (!fitter.Fit(source, prepared.Planes())) return false;
  // A picture in another order was kept so because no recorded overlay was active; one that
  // appeared since then starts with the next picture.
  if (prepared.colourSpace == workColourSpace) BlendRecordedOverlays(parts.overlay, prepared, time);
  *picture = prepared;
  return true;
}

// Takes no stamp, as the pair gets a single one in CommitPair; the time serves only the overlays.
// When the time line gives no time, the eye keeps its earlier picture and the call succeeds.
uint32_t VideoInput::KeepEye(Eye eye, const SourcePicture& source, double time) {
  const std::optional<double> hostTime = timeLine.WithoutPauses(time);
  const size_t index = size_t(eye);
  return !hostTime || Prepare(source, *hostTime, eyeBuffers[index], &eyes[index]) ? status::Success : status::Failed;
}

uint32_t VideoInput::CommitPair(const StereoCommit& commit) {
  return gate.Pass([&] {
    // Until both eyes have been fed, a commit succeeds without using up a stamp. In a mono record
    // the eyes stay empty, so a commit does nothing.
    const bool hasPair = eyes[0].data && eyes[1].data;
    const std::optional<Stamp> stamp = hasPair ? timeLine.StampPicture(commit.time, true) : std::nullopt;
    if (!stamp) return status::Success;
    PictureShelf::Place& place = shelf.FreePlace();
    // The eyes stay for the next commit, and their buffers take new pictures while the worker encodes these.
    const auto detach = [&](size_t eye) {
      // At this pace Deliver ends before the gate lets the next feed in, so the eyes need no copy.
      if (pace == Pace::Feeder) return eyes[eye];
      PackedPicture copy = eyes[eye];
      copy.data = place.buffers[eye].Hold(copy.colourSpace, copy.width, copy.height).data;
      CopyPlanes(eyes[eye].Planes(), copy.Planes());
      return copy;
    };
    place.picture = {detach(0), detach(1), *stamp, commit.makeKeyFrame, commit.displayLayout, commit.swapsEyes};
    HandOn(place);
    return status::Success;
  });
}

void VideoInput::HandOn(PictureShelf::Place& place) {
  if (pace == Pace::Feeder) return Deliver(place.picture);
  // Copied out first, because after Put another thread may already be at work on the place. Put
  // comes before the signal, so that whoever is woken finds the picture.
  const Stamp stamp = place.picture.stamp;
  if (pace == Pace::Timer && !stamp.IsForOutput()) return;
  shelf.Put(place);
  if (pace == Pace::Timer)
    timer.NoteInput(stamp);
  else
    worker.Wake();
}

uint32_t VideoInput::FeedCompressed(std::span<const uint8_t> sample, bool isKeyFrame, double time) {
  return gate.Pass([&] {
    const std::optional<Stamp> stamp = timeLine.StampPicture(time, isKeyFrame);
    if (stamp && flags.Records() && stamp->IsForOutput()) track.WriteCompressedVideo(sample, isKeyFrame, *stamp);
    if (stamp && flags.Previews()) preview.ShowCompressed(sample, isKeyFrame, stamp->hostTime);
    return status::Success;
  });
}

// ---- On the thread that sets the pace

void VideoInput::Deliver(const StampedPicture& picture) {
  if (flags.Records() && picture.stamp.IsForOutput()) {
    track.EncodeVideo(AsRawFrame(picture.left), picture.stamp, picture.makeKeyFrame);
    // The right eye follows the left with the same stamp and asks for no key frame of its own.
    if (picture.right.data) track.EncodeVideo(AsRawFrame(picture.right), picture.stamp, false);
  }
  if (flags.Previews()) preview.ShowRaw(picture);
}

void VideoInput::VideoWorkerThread() {
  while (const std::optional<StampedPicture> picture = shelf.Take()) Deliver(*picture);
}

void VideoInput::VideoMediaTimerCallback(double tickTime, double arrivalTime) {
  constexpr double SkippedTicks = 2, Epsilon = 1e-10;
  constexpr int64_t ShareOfJitter = 5; // a picture that is late by a fifth of a period still belongs to the tick
  // At 25 pictures a second this is 0.08 s behind the tick: a tick at 0.08 gives 0 and is ignored,
  // one at 0.12 gives 0.04. Epsilon catches a zero that rounding left slightly above it.
  const double time = tickTime - SkippedTicks / format.frameRate;
  if (time <= Epsilon) return;
  const bool isSkipped = parts.callbacks.Call(parts.callbacks.videoTimer, time, arrivalTime);
  // Stamped even if the host's callback skips the tick, so the return has to come after this call.
  const std::optional<Stamp> stamp = timer.StampTick();
  if (!stamp || isSkipped) return;
  // With a period of 400000 the limit lies 80000 past the tick. The chosen picture then takes the
  // tick's stamp, so the output follows the timer and not the moments of feeding.
  std::optional<StampedPicture> picture = shelf.Look(stamp->time + uint64_t(timer.Period() / ShareOfJitter));
  picture->stamp = *stamp;
  Deliver(*picture);
}

} // namespace orva
