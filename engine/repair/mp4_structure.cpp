#include "companions/bytes.h"
#include "engine/file/file_input.h"
#include "engine/repair/mp4_fragments.h"
#include "engine/repair/mp4_tables.h"
#include "engine/repair/salvage.h"
#include "engine/repair/structure.h"

#include <algorithm>

namespace orva::repair {
namespace {

using namespace source;

// These are the boxes at the top of a file, from which it can go on after damage.
constexpr std::string_view names[] = {"ftyp", "moov", "mdat", "moof", "styp", "sidx", "ssix", "emsg",
                                      "prft", "mfra", "free", "skip", "wide", "uuid", "udta", "meta"};

class BoxReader {
 public:
  explicit BoxReader(const FileBytes& bytes) : fileSize(bytes.Size()), window(bytes) {}

  // A box that isn't known has to end in the file.
  std::optional<mp4::Box> At(uint64_t start) {
    const std::optional<mp4::Box> box = Parse(start);
    const bool isIntact = box && std::ranges::all_of(box->type, isalnum) && box->End() <= fileSize;
    return isIntact || IsNamed(box) ? box : std::nullopt;
  }
  // Returns the first box from here on that others follow.
  std::optional<mp4::Box> FindNext(uint64_t start) {
    constexpr int EnoughToTell = 3;
    for (; start + HeadBytes <= fileSize; ++start) {
      const std::optional<mp4::Box> first = Parse(start);
      std::optional<mp4::Box> last = first;
      for (int count = 1; IsNamed(last) && count < EnoughToTell && last->End() < fileSize; ++count)
        last = Parse(last->End());
      if (IsNamed(last) && last->End() <= fileSize) return first;
    }
    return std::nullopt;
  }

  static bool IsNamed(const std::optional<mp4::Box>& box) { return box && std::ranges::count(names, box->type); }

  const uint64_t fileSize;

 private:
  static constexpr size_t HeadBytes = 16;

  std::optional<mp4::Box> Parse(uint64_t start) {
    const Bytes head = window.From(start, HeadBytes);
    std::optional<mp4::Box> box = mp4::ParseBox(head.first(std::min(head.size(), HeadBytes)), fileSize - start);
    if (box) box->start = start;
    return box;
  }

  FileWindow window;
};

struct Sample {
  uint32_t codec;
  uint64_t position, bytes;
};

// Without some of its bytes, a box of media ends too late, and all that follows them lies too early. A gap of this size
// makes up for both.
struct Gap {
  mp4::Box media;
  uint64_t end, bytes; // where it really ends, and what is missing
};

// With bytes too many, all that follows them lies too late. What is behind the box is covered at first.
struct Surplus {
  mp4::Box media;
  size_t cover; // the patch that does it
};

class Mp4Mender {
 public:
  explicit Mp4Mender(const FileBytes& bytes) : bytes(bytes), boxes(bytes) {}

  std::vector<Patch> Mend() {
    std::optional<mp4::Box> index;
    std::vector<mp4::Box> media;
    bool hasFragments = false;
    for (std::optional<mp4::Box> box; (box = BoxBehind(box));) {
      if (box->type == "moov") index = box;
      if (box->type == "mdat") media.push_back(*box);
      if (box->type == "moof" && index) Examine(*box, *index);
      hasFragments |= box->type == "moof";
    }
    if (index && patches.empty() && gaps.empty() && !hasFragments)
      if (auto tables = MendTables(bytes, *index, media)) patches.push_back(*std::move(tables));
    if (!gaps.empty() || !surpluses.empty()) {
      const std::vector<Sample> samples = ReadSamples();
      for (const Surplus& surplus : surpluses) CutOut(surplus, samples);
      CloseGaps(samples);
    }
    HideDamagedFragments();
    return InOrder(std::move(patches));
  }

 private:
  std::optional<mp4::Box> BoxBehind(const std::optional<mp4::Box>& last);
  void Bridge(const mp4::Box& last, const mp4::Box& next) {
    constexpr uint64_t HeadBytes = 8;
    if (next.start < last.End()) return gaps.push_back({last, next.start, last.End() - next.start});
    const uint64_t size = std::max(next.start - last.End(), HeadBytes);
    const std::string head = BigEndian(size, 4) + "free";
    if (size > UINT32_MAX) return;
    if (last.type == "mdat") surpluses.push_back({last, patches.size()});
    patches.push_back({last.End(), next.start, {head.begin(), head.end()}, size - HeadBytes});
  }

  void Examine(const mp4::Box& fragment, const mp4::Box& index);
  void HideDamagedFragments();
  size_t CountPackets(std::vector<Patch> all) const;
  template <class Take>
  void ReadPackets(std::vector<Patch> all, Take take) const;
  std::vector<uint8_t> ReadContent(const mp4::Box& box) const;
  std::vector<Sample> ReadSamples() const;
  uint64_t GrowthBefore(const mp4::Box& media) const;
  void CutOut(const Surplus& surplus, const std::vector<Sample>& samples);
  void CloseGaps(const std::vector<Sample>& samples);
  bool IsAt(uint64_t position, const Sample& sample) const;

  const FileBytes& bytes;
  BoxReader boxes;
  std::vector<Patch> patches;
  std::vector<Gap> gaps;
  std::vector<Surplus> surpluses;
  std::optional<Mp4Fragments> fragments;
  std::vector<Patch> hidden; // fragments, perhaps
  size_t fragmentCount = 0;
};

std::vector<uint8_t> Mp4Mender::ReadContent(const mp4::Box& box) const {
  constexpr uint64_t MostBytes = 64 << 20;
  std::vector<uint8_t> content(std::min(box.size - box.headerBytes, MostBytes));
  content.resize(bytes.Read(box.Content(), content));
  return content;
}

void Mp4Mender::Examine(const mp4::Box& fragment, const mp4::Box& index) {
  constexpr std::string_view Unused = "free";
  constexpr uint64_t SizeBytes = 4;
  if (!fragments) fragments.emplace(ReadContent(index));
  ++fragmentCount;
  if (fragments->IsIntact(ReadContent(fragment), bytes.Size() - fragment.End())) return;
  const uint64_t name = fragment.start + SizeBytes;
  hidden.push_back({name, name + Unused.size(), {Unused.begin(), Unused.end()}});
}

// libavformat reads past some damaged fragments, and refuses the whole file for others. A fragment that is hidden
// counts as a loss.
void Mp4Mender::HideDamagedFragments() {
  std::vector<Patch> without = patches;
  without.insert(without.end(), hidden.begin(), hidden.end());
  const bool isIndexDamaged = 2 * hidden.size() > fragmentCount; // and not each of them
  if (!hidden.empty() && !isIndexDamaged && CountPackets(without) >= CountPackets(patches))
    patches = std::move(without);
}

// A frame that seems to end behind the file would end the count.
size_t Mp4Mender::CountPackets(std::vector<Patch> all) const {
  size_t count = 0;
  all.push_back({bytes.Size(), bytes.Size(), {}, UINT32_MAX});
  ReadPackets(InOrder(std::move(all)), [&](const StreamInfo&, const SourcePacket&) { ++count; });
  return count;
}

// Calls `take` for each packet of the file with these patches, and reads no media.
template <class Take>
void Mp4Mender::ReadPackets(std::vector<Patch> all, Take take) const {
  const std::shared_ptr<FileBytes> mended = FileBytes::Open(bytes.Location());
  if (!mended) return;
  mended->Mend(std::move(all));
  FileInput input(mended);
  if (input.Open({.format = "mov", .skipsMedia = true})) return;
  for (SourcePacket packet; ReadPastErrors(input.demuxer, packet);)
    take(input.demuxer.Streams()[size_t(packet.Stream())], packet);
}

// Returns nothing at the end, and at once for what is no MP4 file. Where bytes are missing in the media, its end may be
// said to lie behind that of the file, or at a box inside another.
std::optional<mp4::Box> Mp4Mender::BoxBehind(const std::optional<mp4::Box>& last) {
  const uint64_t at = last ? last->End() : 0;
  const std::optional<mp4::Box> box = at < boxes.fileSize ? boxes.At(at) : std::nullopt;
  const bool isNamed = boxes.IsNamed(box), isBehindMedia = last && last->type == "mdat";
  if (!last || isNamed || at == boxes.fileSize || (box && !isBehindMedia)) return isNamed || last ? box : std::nullopt;
  const std::optional<mp4::Box> next = boxes.FindNext(isBehindMedia ? last->Content() : at);
  if (next && (!box || next->start < at)) {
    Bridge(*last, *next);
    return next;
  }
  if (isBehindMedia && at > boxes.fileSize) gaps.push_back({*last, boxes.fileSize, at - boxes.fileSize});
  return box;
}

// With the gaps filled, the samples lie where the tables say. For now, they are filled at the ends of the boxes.
std::vector<Sample> Mp4Mender::ReadSamples() const {
  std::vector<Patch> all = patches;
  for (const Gap& gap : gaps) all.push_back({gap.end, gap.end, {}, gap.bytes});
  std::ranges::stable_sort(all, {}, &Patch::start);
  std::vector<Sample> samples;
  ReadPackets(std::move(all), [&](const StreamInfo& stream, const SourcePacket& packet) {
    if (stream.kind == StreamKind::Video && stream.code && packet.libav->pos >= 0 && packet.libav->size)
      samples.push_back({*stream.code, uint64_t(packet.libav->pos), packet.Data().size()});
  });
  std::ranges::sort(samples, {}, &Sample::position);
  return samples;
}

// The units of H.264 and H.265 fill a sample, each behind its length. MPEG-2 begins with a start code.
bool Mp4Mender::IsAt(uint64_t position, const Sample& sample) const {
  constexpr uint8_t StartCode[] = {0, 0, 1};
  uint8_t head[5] = {};
  if (sample.codec == color::Mpg2)
    return bytes.Read(position, head) == sizeof head && std::equal(std::begin(StartCode), std::end(StartCode), head);
  uint64_t end = 0;
  while (end + sizeof head <= sample.bytes) {
    constexpr uint8_t Forbidden = 0x80;
    if (bytes.Read(position + end, head) < sizeof head || head[4] & Forbidden) return false;
    const uint64_t length = ReadBigEndian(Bytes(head).first(4));
    if (!length) return false;
    end += 4 + length;
  }
  return end == sample.bytes;
}

uint64_t Mp4Mender::GrowthBefore(const mp4::Box& media) const {
  uint64_t growth = 0;
  for (const Patch& patch : patches)
    if (patch.start < media.start) growth += patch.Size() - (patch.end - patch.start);
  return growth;
}

// The first sample that lies too late tells where the surplus is. A tool that was interrupted may have written the same
// bytes twice.
void Mp4Mender::CutOut(const Surplus& surplus, const std::vector<Sample>& samples) {
  const mp4::Box& media = surplus.media;
  const uint64_t growth = GrowthBefore(media);
  Patch& cover = patches[surplus.cover];
  const uint64_t size = cover.end - cover.start;
  uint64_t lastInPlace = media.Content();
  for (const Sample& sample : samples) {
    const uint64_t position = sample.position - growth;
    if (position < media.start || position >= media.End()) continue;
    if (IsAt(position, sample)) {
      lastInPlace = position;
    } else if (IsAt(position + size, sample)) {
      const uint64_t start = lastInPlace - std::min(lastInPlace - media.Content(), size);
      cover = FindRepeat(bytes, start, position, size).value_or(Patch{position, position + size});
      return;
    }
  }
}

// The loss lies behind the last sample in its place, and the next one that is left tells where. Where only the size of
// the box is wrong, there is none. Where the file was cut off, the end is filled up, or libavformat would stop at the
// first track that lacks a sample.
void Mp4Mender::CloseGaps(const std::vector<Sample>& samples) {
  std::vector<Patch> filled;
  uint64_t filledBytes = 0;
  for (const Gap& gap : gaps) {
    const uint64_t shift = filledBytes + GrowthBefore(gap.media);
    filledBytes += gap.bytes;
    uint64_t start = gap.end, lastInPlace = gap.media.Content();
    for (const Sample& sample : samples) {
      const uint64_t position = sample.position - shift;
      if (position < gap.media.start || position >= gap.media.End()) continue;
      if (IsAt(position, sample)) {
        lastInPlace = position;
      } else if (position >= lastInPlace + gap.bytes && IsAt(position - gap.bytes, sample)) {
        start = position - gap.bytes;
        break;
      }
    }
    if (!samples.empty()) filled.push_back({start, start, {}, gap.bytes});
  }
  patches.insert(patches.end(), filled.begin(), filled.end());
}

} // namespace

std::vector<Patch> MendMp4(const FileBytes& bytes) { return Mp4Mender(bytes).Mend(); }

} // namespace orva::repair
