// The end of a tile shows whether its data is intact, but only a decoder gets there. After a damaged frame it refuses
// all others up to the next key frame. So a frame that refers to nothing damaged is tried by a new decoder, which first
// reads the frames before it.
#include "engine/repair/frame_judge.h"
#include "engine/source/decoders.h"
#include "engine/syntax/av1_references.h"

#include <algorithm>

namespace orva::repair {
namespace {

class Av1FrameCheck final : public FrameCheck {
 public:
  Result Look(Bytes packet) override {
    const bool areThere = references.AreThere(packet);
    if (references.BeginsAnew()) BeginGroup();
    const bool isWhole = areThere && CanDecode() && IsWhole(packet);
    references.Keep(isWhole);
    if (!areThere || !decoder.IsOpen()) return Result::Unknown;
    if (isWhole) {
      groupBytes += packet.size();
      if (groupBytes <= MostBytes) group.emplace_back(packet.begin(), packet.end());
    } else {
      decoder.Close();
    }
    return isWhole ? Result::Whole : Result::Damaged;
  }

 private:
  static constexpr size_t MostBytes = 64 << 20;
  static constexpr int MostStarts = 16; // in a group, which may be long

  void BeginGroup() {
    group.clear();
    groupBytes = 0;
    starts = 0;
  }
  bool CanDecode() {
    if (decoder.IsOpen()) return true;
    if (starts == MostStarts || groupBytes > MostBytes) return false;
    ++starts;
    const source::StreamInfo stream = source::DescribeVideoStream(color::Av01, /*frameRate=*/25);
    if (!decoder.OpenStrictly(stream, source::VideoDecoder::Threads::One)) return false;
    if (!std::ranges::all_of(group, [this](const auto& earlier) { return IsWhole(earlier); })) decoder.Close();
    return decoder.IsOpen();
  }
  bool IsWhole(Bytes packet) {
    const uint64_t refused = decoder.RefusedPackets();
    source::SourcePacket sent;
    sent.SetData(packet);
    decoder.Send(sent);
    while (decoder.Receive()) continue;
    return decoder.RefusedPackets() == refused;
  }

  av1::References references;
  source::VideoDecoder decoder;
  std::vector<std::vector<uint8_t>> group; // what is whole since the last key frame
  size_t groupBytes = 0;
  int starts = 0;
};

} // namespace

std::unique_ptr<FrameCheck> CheckAv1Frames() { return std::make_unique<Av1FrameCheck>(); }

} // namespace orva::repair
