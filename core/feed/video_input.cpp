/*
 * Takes raw frames, stereo pairs and compressed packets from the host's threads, stamps them and
 * sends them to the track and the preview. Raw input goes through FeedRaw or CommitPair into a
 * queue slot, and HandOn either delivers it at once or queues it for the worker or the timer.
 * Compressed packets skip the queue and reach the track within the feeding call. The feeding calls
 * do their work inside the gate, which guards the state they share. Queued frames move on only
 * after Start, and Stop empties the path in a fixed order.
 */
#include "core/feed/video_input.h"

#include "core/runtime/log.h"
#include "core/video_format.h"
#include "engine/bitstream.h"

#include <cmath>
#include <utility>

namespace orva {
namespace {

constexpr size_t TimerHistory = 4;
constexpr uint32_t RateUnit = 1'001'000; // 30000 / 1001 is whole in it
constexpr int SkippedTicks = 2;          // by which the timer stays behind the frames

uint32_t ChooseWorkColorSpace(const FeedSettings& settings) {
  const uint32_t colorSpace = settings.video.format.colorSpace;
  // The encoder wants 4:2:0, and a frame that waits for it must be copied anyway: one pass does both.
  const bool compresses = RawColorSpace(settings.video.encoder.format, colorSpace) == NoColorSpace;
  // 4:2:0 keeps one row of color for two rows of the picture. The last row of an odd height would
  // have no partner, so such a feed stays in YUY2.
  if (colorSpace == color::Yuy2 && compresses && !settings.flags.Previews() && settings.video.format.height % 2 == 0)
    return color::Yv12;
  return WorkColorSpace(colorSpace);
}

} // namespace

// The order of the members in the class counts here: codec and pace read flags and format, and the
// queue reads pace for its length. The timer gets the rate as a whole number of parts: 30000 /
// 1001 frames a second become 30,000,000.
VideoInput::VideoInput(const FeedSettings& settings, const FeedParts& parts, VideoTrack& track, VideoPreview& preview)
    : flags(settings.flags),
      format(settings.video.format),
      codec(StreamFourCc(settings.video.encoder.format, format.colorSpace)),
      pace(flags.HasVideoTimer()     ? Pace::Timer
           : flags.OnFeedingThread() ? Pace::Feeder
                                     : Pace::Worker),
      isStereo(settings.IsStereo()),
      workColorSpace(ChooseWorkColorSpace(settings)),
      parts(parts),
      track(track),
      preview(preview),
      frameQueue(pace == Pace::Timer ? TimerHistory : 1),
      timer(parts.stamper, RateUnit, uint32_t(std::llround(format.frameRate * RateUnit)), settings.HasOneTimer()) {
  if (pace != Pace::Feeder && settings.HasVideo() && IsPackedFormat(workColorSpace, format.width, format.height))
    frameQueue.Reserve(workColorSpace, format.width, format.height, isStereo ? 2 : 1);
  if (!settings.isLive) decodeTimes.emplace();
}

bool VideoInput::Start() {
  if (pace == Pace::Feeder) return true;
  if (pace == Pace::Timer)
    return timer.Start([this](double time, double arrivalTime) { VideoMediaTimerCallback(time, arrivalTime); });
  worker.Start("orva-feed-video", [this] { VideoWorkerThread(); });
  return true;
}

// Where a slow encoder has held up the timer, the queue no longer has the frames of older ticks.
void VideoInput::Stop() {
  // The order counts. Once the timer has stopped, the ticks by which it is behind can be delivered
  // from this thread. The gate closes before the worker stops, so that no feeding call queues a
  // frame behind the worker's last run. The counters are read last, when they have their final
  // values.
  timer.Stop();
  while (const std::optional<Stamp> stamp = timer.StampRest(SkippedTicks + 1))
    if (!skipsTicks) DeliverNearest(*stamp);
  gate.Close();
  worker.Stop();
  LogDroppedInput();
}

// Every call returned success, so only the log tells the host.
void VideoInput::LogDroppedInput() const {
  // Packets in front of the first key frame are normal, so they are worth a line only if nothing
  // got under way after them.
  if (packetsBeforeKeyFrame && !track.IsUnderWay())
    WriteLog("CH%02d: all %lld video packets were left out, because none was marked as a key frame", parts.logNumber,
             packetsBeforeKeyFrame);
  if (replacedFrames)
    WriteLog(
        "CH%02d: %lld of %lld frames were left out, because the encoder was busy when the next one came. The flag "
        "ORVA_RECORD_ON_FEEDING_THREAD (of a session: ORVA_BROADCAST_FLAG_ON_FEEDING_THREAD) makes the feeder "
        "wait for it",
        parts.logNumber, replacedFrames, queuedFrames);
}

// ---- On the feeding thread

Status VideoInput::Accepted() const {
  parts.stamper.NoteReturn();
  return parts.sink.LastStatus(Medium::Video);
}

Status VideoInput::FeedRaw(Eye eye, const CheckedFrame& source, const FrameOptions& options) {
  if (!IsPackedFormat(workColorSpace, format.width, format.height))
    return Fail(status::NoFormat, "the video property (color space %08X, %u x %u) takes no raw frames",
                format.colorSpace, format.width, format.height);
  return gate.Pass([&] {
    // An eye gets no stamp of its own: it waits in `eyes` until CommitPair draws one for the pair.
    if (isStereo) return KeepEye(eye, source, options.time);
    // In a feed with one picture, the right eye draws no stamp and is left out with success.
    const std::optional<Stamp> stamp = eye == Eye::Left ? parts.stamper.StampVideo(options.time, true) : std::nullopt;
    if (!stamp) return status::Success;
    if (pace == Pace::Feeder && NeedsNoWork(source)) {
      DeliverInPlace(source.planes, *stamp, options);
      return Accepted();
    }
    FrameQueue::Slot& slot = frameQueue.FreeSlot();
    // The frame holds only a view of its side data. It must point into the slot, because the
    // feeding call may be over when the worker or the timer reads it.
    slot.sideData.assign(options.sideData.begin(), options.sideData.end());
    slot.frame = {
        .left = {}, .right = {}, .stamp = *stamp, .makeKeyFrame = options.makeKeyFrame, .sideData = slot.sideData};
    if (!Prepare(source, stamp->hostTime, slot.buffers[0], &slot.frame.left))
      return Fail(status::Failed, "a frame of color space %08X could not be converted", source.planes.colorSpace);
    // Prepare has set this for RGB sources. The option adds YCbCr frames whose RGB origin their
    // layout no longer shows.
    slot.frame.left.isFromRgb |= options.isFromRgb;
    HandOn(slot);
    return Accepted();
  });
}

bool VideoInput::OnlyEncoderLooks() const { return !flags.Previews() && !HasOutputOverlays(parts.overlay); }

// The encoder takes every order of channels and planes, so for it alone a frame keeps the one that it came in.
uint32_t VideoInput::ColorSpaceFor(const CheckedFrame& source) const {
  // RGB24 works as BGR24, but stays RGB24 if only the encoder looks. YUY2 whose work color space
  // is YV12 is converted in any case, since WorkColorSpace(YUY2) is YUY2 and so differs.
  const uint32_t fed = source.planes.colorSpace;
  return WorkColorSpace(fed) == workColorSpace && OnlyEncoderLooks() ? fed : workColorSpace;
}

bool VideoInput::NeedsNoWork(const CheckedFrame& source) const {
  const FrameView& planes = source.planes;
  if (!source.IsPlain() || planes.width != format.width || planes.height != format.height) return false;
  if (planes.colorSpace != ColorSpaceFor(source) || HasOutputOverlays(parts.overlay)) return false;
  // The preview gets a PackedFrame, which has one pointer and no strides, so rows with padding
  // must be copied for it. The encoder gets the strides along with the planes and can do without
  // the copy.
  const bool isPacked = planes.strides[0] == PlaneOf(planes, 0).rowBytes && !IsPackedRgb(planes.colorSpace);
  return isPacked || !flags.Previews();
}

// Nothing is copied: the encoder and the preview read the host's buffer.
void VideoInput::DeliverInPlace(FrameView planes, const Stamp& stamp, const FrameOptions& options) {
  planes.isFromRgb = options.isFromRgb;
  const PackedFrame frame = {planes.colorSpace, planes.width, planes.height, planes.planes[0]};
  if (flags.HasOutput() && stamp.IsForOutput())
    track.EncodeVideo(planes, stamp, options.makeKeyFrame, options.sideData);
  if (flags.Previews()) preview.ShowRaw({.left = frame, .right = {}, .stamp = stamp});
}

bool VideoInput::Prepare(const CheckedFrame& source, double time, FrameBuffer& buffer, PackedFrame* frame) {
  PackedFrame prepared = buffer.Hold(ColorSpaceFor(source), format.width, format.height);
  // This comes from the source, because the prepared frame may have another color space.
  prepared.isFromRgb = IsPackedRgb(source.planes.colorSpace);
  if (!fitter.Fit(source, prepared.Planes())) return false;
  // A frame in any other color space is for the encoder alone, and ColorSpaceFor chose that only
  // because there were no output overlays.
  if (prepared.colorSpace == workColorSpace) BlendOutputOverlays(parts.overlay, prepared, time);
  *frame = prepared;
  return true;
}

Status VideoInput::KeepEye(Eye eye, const CheckedFrame& source, double time) {
  // The overlays are blended with the time of this eye, not with that of the later commit. Without
  // a time the eye is left out, and the one before it stays.
  const std::optional<double> hostTime = parts.stamper.ReportedTime(time);
  const size_t index = size_t(eye);
  return !hostTime || Prepare(source, *hostTime, eyeBuffers[index], &eyes[index])
             ? status::Success
             : Fail(status::Failed, "a frame of color space %08X could not be converted", source.planes.colorSpace);
}

Status VideoInput::CommitPair(const StereoCommit& commit) {
  return gate.Pass([&] {
    // Until both eyes have come once, a commit sends nothing. Later, an eye that was not fed again
    // goes out with its earlier picture.
    const bool hasPair = eyes[0].data && eyes[1].data;
    const std::optional<Stamp> stamp = hasPair ? parts.stamper.StampVideo(commit.time, true) : std::nullopt;
    if (!stamp) return Accepted();
    FrameQueue::Slot& slot = frameQueue.FreeSlot();
    // The eyes stay for the next commit, and their buffers take new frames while the worker encodes these.
    const auto detach = [&](size_t eye) {
      // On the feeding thread, HandOn has delivered the pair before the gate lets the next eye in,
      // so the kept pictures can be used without a copy.
      if (pace == Pace::Feeder) return eyes[eye];
      PackedFrame copy = eyes[eye];
      copy.data = slot.buffers[eye].Hold(copy.colorSpace, copy.width, copy.height).data;
      CopyPlanes(eyes[eye].Planes(), copy.Planes());
      return copy;
    };
    slot.frame = {detach(0), detach(1), *stamp, commit.makeKeyFrame, commit.displayLayout, commit.swapsEyes};
    HandOn(slot);
    return Accepted();
  });
}

void VideoInput::HandOn(FrameQueue::Slot& slot) {
  if (pace == Pace::Feeder) return Deliver(slot.frame);
  const Stamp stamp = slot.frame.stamp;
  // The timer has no use for such frames, but the worker gets them, since the preview shows them
  // too.
  if (pace == Pace::Timer && !stamp.IsForOutput()) return;
  // The worker's queue has one place, so a frame that is still waiting there gives way to the
  // newer one and counts as replaced.
  const bool hasReplaced = frameQueue.Put(slot);
  if (pace == Pace::Timer) return timer.NoteInput(stamp, timer.MostLateness()); // which chooses among the frames
  ++queuedFrames;
  replacedFrames += hasReplaced;
  worker.Wake();
}

// Many encoders give their parameter sets in a packet of its own. That is no frame, and players need it with the next.
bool VideoInput::KeepForNextFrame(Bytes packet) {
  constexpr size_t MostBytes = 4096; // Packets of another codec may look so, too.
  if (codec != color::H264 && codec != color::H265) return false;
  std::vector<uint8_t> found;
  if (!FindParameterSets(codec, packet, found) || HasFirstSlice(codec, packet)) return false;
  // The limit is for the sum: with 3000 bytes kept, a packet with 1200 bytes of sets would make
  // 4200, so it goes on as a frame of its own.
  if (parameterSets.size() + found.size() > MostBytes) return false;
  Append(parameterSets, found);
  return true;
}

// Packets of another codec, or in the form that MP4 files have inside, give a file or a stream that nothing can play.
void VideoInput::CheckFirstKeyFrame(Bytes packet) {
  // Raw layouts have no parameter sets to look for. For the others this only reports:
  // FeedCompressed passes the packet on all the same.
  if (FindColorSpace(codec) || HasParameterSets(codec, packet)) return;
  const std::string name(reinterpret_cast<const char*>(&codec), sizeof codec);
  WriteLog(
      "CH%02d: the video can't be played, because its first key frame is not a whole one of %s: that has its "
      "parameter sets in front and, in H.264 and H.265, start codes",
      parts.logNumber, name);
  parts.sink.OnEncoderFailure(Medium::Video);
}

Status VideoInput::FeedCompressed(Bytes packet, bool isKeyFrame, PacketInfo info) {
  return gate.Pass([&] {
    if (!isKeyFrame && KeepForNextFrame(packet)) return Accepted();
    // `packet` becomes a view of this memory, so it is declared outside the block that fills it.
    std::vector<uint8_t> whole;
    if (!parameterSets.empty()) {
      whole.resize(parameterSets.size() + packet.size());
      std::ranges::copy(packet, std::ranges::copy(parameterSets, whole.begin()).out);
      parameterSets.clear();
      packet = whole;
    }
    // Those that came only once may have been in front of a frame that is left out.
    Packet frame = PacketOf(packet, isKeyFrame, 0);
    latestSets.Complete(codec, isKeyFrame, &frame);
    // Complete may have given the frame other bytes, with sets in front, so the view is taken
    // anew. The PTS of 0 was only for that call; the real one follows with the stamp.
    packet = {frame.data, frame.length};
    const std::optional<Stamp> stamp = parts.stamper.StampVideo(info.hostTime, isKeyFrame);
    if (!stamp) return status::Success;
    info.hostTime = stamp->hostTime;
    // The flag changes only at a key frame, so the check runs once. It comes after Complete, so
    // sets that were added there count.
    if (isKeyFrame && !std::exchange(hasKeyFrame, true)) CheckFirstKeyFrame(packet);
    if (!stamp->IsForOutput()) {
      ++packetsBeforeKeyFrame;
    } else if (flags.HasOutput()) {
      frame = PacketOf(packet, isKeyFrame, stamp->time);
      if (decodeTimes)
        frame.dts = uint64_t(decodeTimes->Next(codec, packet, isKeyFrame, int64_t(frame.pts), format.frameRate));
      track.Offer(frame, info, *stamp);
    }
    // Packets that were left out above come here too, as the preview waits for a key frame by
    // itself.
    if (flags.Previews()) preview.ShowCompressed(packet, isKeyFrame, stamp->hostTime);
    return Accepted();
  });
}

// ---- On the thread that sets the pace

void VideoInput::Deliver(const StampedFrame& frame) {
  if (flags.HasOutput() && frame.stamp.IsForOutput()) {
    if (frame.right.data)
      track.EncodePair(frame.left.Planes(), frame.right.Planes(), frame.stamp, frame.makeKeyFrame);
    else
      track.EncodeVideo(frame.left.Planes(), frame.stamp, frame.makeKeyFrame, frame.sideData);
  }
  if (flags.Previews()) preview.ShowRaw(frame);
}

// One wake-up may stand for several frames, so each run goes on until the queue is empty.
void VideoInput::VideoWorkerThread() {
  while (const std::optional<StampedFrame> frame = frameQueue.Take()) Deliver(*frame);
}

void VideoInput::VideoMediaTimerCallback(double tickTime, double arrivalTime) {
  constexpr double Epsilon = 1e-10;
  // At 25 frames a second this is 0.08 s back: the tick at 0.12 s is for the time 0.04 s, and
  // ticks up to 0.08 s end at the next line.
  const double time = tickTime - SkippedTicks / format.frameRate;
  if (time <= Epsilon) return;
  const uint64_t oldest = frameQueue.OldestTime(); // at the arrival
  // The answer is kept in a member, because Stop treats the remaining ticks like the latest one.
  skipsTicks = parts.observer.OnTick(Medium::Video, time, arrivalTime);
  // One call may owe several stamps. They are drawn even when the host skips the tick, so that the
  // timer's count goes on.
  while (const std::optional<Stamp> stamp = timer.StampTick(time, arrivalTime - tickTime, oldest))
    if (!skipsTicks) DeliverNearest(*stamp);
}

void VideoInput::DeliverNearest(const Stamp& tick) {
  std::optional<StampedFrame> frame = frameQueue.Look(tick.time + uint64_t(timer.MostLateness()));
  // The frame takes the tick's stamp in place of its own, so a frame that is chosen for two ticks
  // goes out with two times.
  frame->stamp = tick;
  Deliver(*frame);
}

} // namespace orva
