/*
 * Stamps audio blocks and encoder packets with media time and passes them to attachments, host and
 * records, audio also to clones. Each Process takes its path's lock, drops the partial data of an
 * earlier run, stamps the sample, regroups bytes where needed and ends in Distribute, where the
 * host's answer decides who else gets the sample.
 */
#include "device/pipeline/sample_paths.h"

#include "core/audio/pcm.h"
#include "core/runtime/clock.h"
#include "core/runtime/configuration.h"
#include "device/hardware/properties.h"
#include "device/pipeline/attachments.h"
#include "device/pipeline/clone_view.h"
#include "device/record/record_channels.h"

#include <algorithm>
#include <utility>

namespace orva::device {

// The base is the system time minus the first sample's time: if that sample says 2.0 s when the
// clock reads 100.0 s, the base is 98.0 and a sample of 2.5 s becomes 100.5. Threads may race for
// the first sample, so call_once makes the others wait for its base.
double TimeBase::Stamp(double time) {
  std::call_once(taken, [&] { base = double(ORVA_QUERY_SYSTEM_TIME()) / TicksPerSecond - time; });
  return configuration.usesWallClock ? time + base : time;
}

// ---- Audio

bool AudioPath::Process(const PathSetup& setup, EngineSample block, bool isFromSoundCard) {
  if (isFromSoundCard != input::IsSoundCard(setup.settings.audioInput) || !setup.format.audio.IsSet()) return false;
  const std::lock_guard guard(passLock);
  if (std::exchange(run, setup.run) != setup.run) {
    noiseRemover.Reset();
    filling.clear();
  }
  block.time = setup.timeBase->Stamp(block.time);
  return setup.audioBlockBytes && !isFromSoundCard ? CutIntoBlocks(setup, block) : Distribute(setup, block);
}

bool AudioPath::CutIntoBlocks(const PathSetup& setup, const EngineSample& input) {
  constexpr uint32_t NoisyBlocksAtStart = 10;
  if (setup.parts.model.Is(UsbBridges) && newest.Count() < NoisyBlocksAtStart) std::fill_n(input.data, input.length, 0);
  bool isPlayed = true;
  for (size_t used = 0; used < input.length;) {
    // A block is as old as its first byte. At 192000 bytes per second, one that begins 1920 bytes
    // into an input of time 5.00 gets 5.01.
    if (filling.empty()) fillingTime = input.time + double(used) / BytesPerSecond(setup.format.audio);
    // With blocks of 4096 bytes and 1000 already held, an input of 10000 is cut into 3096, 4096
    // and 2808; the last piece waits for the next input.
    const size_t piece = std::min<size_t>(input.length - used, setup.audioBlockBytes - filling.size());
    filling.insert(filling.end(), input.data + used, input.data + used + piece);
    used += piece;
    if (filling.size() < setup.audioBlockBytes) break;
    isPlayed = Distribute(setup, {fillingTime, filling.data(), setup.audioBlockBytes});
    // Swapping moves no bytes, so the address that Distribute has published stays valid, and
    // clear() empties the older buffer instead.
    std::swap(filling, full);
    filling.clear();
  }
  return isPlayed && !setup.settings.volume.IsMuted();
}

bool AudioPath::Distribute(const PathSetup& setup, EngineSample block) {
  const PcmFormat& format = setup.format.audio;
  const auto clean = [&] { return noiseRemover.Clean(block.data, block.length, format); };
  // The cleaned audio lags behind its input, so its time moves back by the same delay, but only if
  // cleaning succeeded.
  if (setup.settings.noiseRemovalLevel && Quietly(clean) == status::Success)
    block.time -= TicksToSeconds(NoiseRemover::Delay);
  newest.Publish(setup.run, {.data = block.data, .length = block.length, .time = block.time});
  consumers.attachments.FeedAudio(block, format);
  const Steering steering = {consumers.host.Call(consumers.host.audioPreview, block.time, block.data, block.length)};
  if (steering.Ends()) return false;
  consumers.records.RecordAudioBlock(setup.run, block, format, steering);
  if (!steering.SkipsClones()) consumers.clones.FeedClonesAudio(block);
  return !steering.Hides() && !setup.settings.volume.IsMuted();
}

// ---- Streams of the card's encoder

bool StreamPath::Process(const PathSetup& setup, EngineSample sample) {
  const std::lock_guard guard(passLock);
  if (std::exchange(run, setup.run) != setup.run) unit.clear();
  sample.time = setup.timeBase->Stamp(sample.time);
  if (!setup.parts.model.Is(OneComponent)) return Distribute(setup, sample);
  Assemble(setup, sample);
  return true;
}

// An access unit comes in pieces, and the first of them begins with a delimiter. So a unit is known to be whole only
// when the next one begins.
void StreamPath::Assemble(const PathSetup& setup, const EngineSample& piece) {
  constexpr uint8_t Delimiter[] = {0, 0, 0, 1, 9}, IntraOnly = 0x10;
  const auto isLed = [&](const uint8_t* data, size_t length) {
    // The length must exceed the delimiter's, because the byte after it is read below to tell a
    // key frame.
    return length > sizeof Delimiter && std::equal(std::begin(Delimiter), std::end(Delimiter), data);
  };
  if (isLed(piece.data, piece.length)) {
    if (isLed(unit.data(), unit.size()) && !isUnitTooLong)
      Distribute(setup, {unitTime, unit.data(), uint32_t(unit.size()), unit[sizeof Delimiter] == IntraOnly});
    unit.clear();
    unitTime = piece.time;
    isUnitTooLong = false;
  }
  const Size size = setup.format.video.size;
  // A unit may grow no larger than an uncompressed frame, 3110400 bytes at 1920 x 1080. Beyond
  // that, its remaining pieces are ignored until the next delimiter.
  if (unit.size() + piece.length > FrameBytes(color::Yv12, size.width, size.height)) isUnitTooLong = true;
  if (!isUnitTooLong) unit.insert(unit.end(), piece.data, piece.data + piece.length);
}

bool StreamPath::Distribute(const PathSetup& setup, const EngineSample& sample) {
  HostCallbacks& host = consumers.host;
  if (stream == 0) consumers.attachments.FeedCompressed(sample);
  if (host.Call(host.hardwareEncoder[stream], stream, sample.time, sample.data, sample.length, sample.keyFrame))
    return false;
  const bool wantsKeyFrame = consumers.records.TakeOnBoardVideo(stream, setup.run, sample);
  if (wantsKeyFrame) LUMSDK_SET_VIDEOCOMPRESSION_PROPERTY(setup.parts.encoders[stream], compression::KeyFrameNow, 1);
  return true;
}

} // namespace orva::device
