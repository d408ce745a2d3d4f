#include "engine/file/edited_pieces.h"

#include "engine/api/file_tracks.h"
#include "engine/syntax/h265_link.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>

namespace orva::source {

// Finds the first packet of each later piece. libavformat returns the frames behind a piece up to its next key frame or
// a little further, and before a piece those from the key frame on, all at one time; both are marked as hidden. With
// B-frames, hidden and visible ones also take turns at the ends of a piece.
class EditedPieces::SeamFinder {
 public:
  // Takes the packets of a track in their order, each with the DTS of the next one. Returns whether a piece begins
  // there.
  bool Take(const Step& step, int64_t nextTime) {
    hasHidden |= step.isHidden; // as nearly every cut has; other files may store their packets in any order
    const bool goesBack = hasHidden && step.position <= last.position, isBehindEnd = last.isHidden && last.isKeyFrame,
               isBeforeStart = step.isHidden && step.dts == nextTime;
    const bool isAtSeam =
        hasVisible && (step.dts < last.dts || (step.isKeyFrame && (goesBack || isBehindEnd || isBeforeStart)));
    hasVisible = !step.isHidden || (hasVisible && !isAtSeam);
    last = step;
    return isAtSeam;
  }

 private:
  bool hasHidden = false, hasVisible = false; // the latter since the last seam
  Step last;
};

bool EditedPieces::IsIn(const Demuxer& demuxer) {
  if (demuxer.HasFragments()) return false; // where their times go back, files were joined
  for (AVStream* stream : std::span(demuxer.Context().streams, demuxer.Context().nb_streams)) {
    SeamFinder finder;
    bool hasSeam = false;
    const AVIndexEntry* entry = avformat_index_get_entry(stream, 0);
    for (int next = 1; entry; ++next) {
      const bool isHidden = demuxer.IsHidden(*entry), isKeyFrame = entry->flags & AVINDEX_KEYFRAME;
      const Step step = {entry->timestamp, entry->pos, isHidden, isKeyFrame};
      entry = avformat_index_get_entry(stream, next);
      hasSeam |= finder.Take(step, entry ? entry->timestamp : NoTime);
      if (hasSeam && !isHidden) return true;
    }
  }
  return false;
}

EditedPieces::EditedPieces(const std::shared_ptr<FileBytes>& bytes, const std::string& format, int64_t origin) {
  FileInput input(bytes);
  if (input.Open({.format = format, .skipsMedia = true})) return;
  const std::vector<StreamInfo>& streams = input.demuxer.Streams();
  std::vector<std::vector<Entry>> read(streams.size());
  for (SourcePacket packet; ReadPastErrors(input.demuxer, packet);) {
    if (size_t(packet.Stream()) >= read.size()) continue;
    packet.Shift(-origin);
    const int flags = packet.libav->flags;
    read[size_t(packet.Stream())].push_back(
        {{packet.Dts(), packet.libav->pos, bool(flags & AV_PKT_FLAG_DISCARD), packet.IsKeyFrame()},
         packet.Pts(),
         packet.Duration(),
         packet.libav->size});
  }
  for (std::vector<Entry>& track : read) FindPieces(track);
  for (size_t index = 0; index < read.size(); ++index) {
    if (streams[index].kind != StreamKind::Video) continue;
    CorrectTimes(read[index]);
    std::vector<Seam> own = PlaceVideo(read[index]);
    CheckRestarts(read[index], *bytes, *input.demuxer.Context().streams[index]->codecpar);
    if (!frameTimes.empty()) continue;
    seams = std::move(own);
    for (const Entry& entry : read[index]) {
      if (entry.isHidden) continue;
      frameTimes.push_back(entry.pts);
      end = std::max(end, entry.pts + entry.duration);
    }
    std::ranges::sort(frameTimes);
  }
  for (size_t index = 0; index < read.size(); ++index) {
    if (streams[index].kind != StreamKind::Video) PlaceOther(read[index]);
    Track& track = tracks.emplace_back(Track{streams[index].parameters->codec_id});
    for (const Entry& entry : read[index]) track.entries.emplace(Key(entry.position, entry.isHidden, entry.dts), entry);
  }
}

void EditedPieces::FindPieces(std::span<Entry> track) {
  SeamFinder finder;
  for (size_t i = 0; i < track.size(); ++i)
    track[i].beginsPiece = finder.Take(track[i], i + 1 < track.size() ? track[i + 1].dts : NoTime);
}

size_t EditedPieces::PieceEnd(std::span<const Entry> track, size_t start) {
  return size_t(std::ranges::find(track.subspan(start + 1), true, &Entry::beginsPiece) - track.begin());
}

// libavformat places a later piece by the DTS of its first packet. But the frame that is shown first may be another
// one, with another delay.
void EditedPieces::CorrectTimes(std::span<Entry> track) {
  constexpr int64_t FarthestOff = TicksPerSecond / 4;
  std::optional<int64_t> lead; // from that packet's DTS to the begin of its piece
  int64_t end = NoTime;
  for (size_t start = 0, next; start < track.size(); start = next) {
    next = PieceEnd(track, start);
    const std::span<Entry> piece = track.subspan(start, next - start);
    const auto first = std::ranges::find(piece, false, &Entry::isHidden);
    if (first == piece.end()) continue;
    int64_t pts = INT64_MAX, last = INT64_MIN;
    for (const Entry& entry : piece) {
      if (entry.isHidden) continue;
      pts = std::min(pts, entry.pts);
      last = std::max(last, entry.pts + entry.duration);
    }
    int64_t delay = 0;
    if (end != NoTime && !lead) lead = (std::abs(pts - end) < FarthestOff ? end : pts) - first->dts;
    if (lead) delay = pts - first->dts - *lead;
    for (Entry& entry : piece) entry.pts -= delay;
    end = last - delay;
  }
}

// Returns them in the order of presentation.
std::vector<EditedPieces::Entry*> EditedPieces::FindNeeded(std::span<Entry> piece) {
  int64_t firstVisible = INT64_MAX;
  size_t start = 0, end = 0;
  for (size_t i = 0; i < piece.size(); ++i) {
    if (piece[i].isHidden) continue;
    firstVisible = std::min(firstVisible, piece[i].pts);
    end = i + 1;
  }
  for (size_t i = 0; i < end; ++i)
    if (piece[i].isKeyFrame && piece[i].pts <= firstVisible) start = i;
  std::vector<Entry*> needed;
  for (Entry& entry : piece.subspan(start, end - start)) {
    // What is shown before the key frame refers to frames that are not there.
    const bool isLeading = entry.pts < piece[start].pts;
    entry.isNeeded = !entry.isHidden || !isLeading;
    if (entry.isNeeded) needed.push_back(&entry);
  }
  if (end) piece[start].beginsAnew = piece[start].pts <= firstVisible;
  std::ranges::stable_sort(needed, {}, &Entry::pts);
  return needed;
}

std::vector<EditedPieces::Seam> EditedPieces::PlaceVideo(std::span<Entry> track) {
  std::vector<Seam> seams;
  std::vector<Entry*> behind; // the hidden frames behind the visible ones of the last piece
  int64_t shift = 0, end = NoTime, last = NoTime;
  for (size_t start = 0, next; start < track.size(); start = next) {
    next = PieceEnd(track, start);
    const bool isFirst = end == NoTime;
    const std::vector<Entry*> needed = FindNeeded(track.subspan(start, next - start));
    if (needed.empty()) continue;
    const auto isVisible = [](const Entry* entry) { return !entry->isHidden; };
    const auto visible = std::ranges::find_if(needed, isVisible);
    const auto hiddenEnd = std::find_if(needed.rbegin(), needed.rend(), isVisible).base();
    const int64_t time = (*visible)->pts;
    if (!isFirst) {
      // A piece may begin between two frames. Until its first frame, the last visible one must stay on the screen, and
      // not a hidden one.
      const int64_t gap = std::max<int64_t>(time - end, 0);
      for (Entry* entry : behind) last = entry->newPts += gap;
      shift += (visible - needed.begin()) * HiddenStep;
      seams.push_back({time, shift, visible - needed.begin()});
    }
    end = hiddenEnd[-1]->pts + hiddenEnd[-1]->duration;
    for (auto entry = needed.begin(); entry != needed.end(); ++entry) {
      int64_t pts = (*entry)->pts;
      if (entry < visible && !isFirst) pts = time - (visible - entry) * HiddenStep;
      if (entry >= hiddenEnd) pts = end + (entry - hiddenEnd) * HiddenStep;
      pts += shift;
      if (last != NoTime) pts = std::max(pts, last + HiddenStep);
      (*entry)->newPts = last = pts;
      if ((*entry)->isHidden) (*entry)->duration = HiddenStep;
    }
    behind.assign(hiddenEnd, needed.end());
    shift += std::ssize(behind) * HiddenStep;
  }
  SetDts(track);
  return seams;
}

// The DTS are the PTS in rising order, moved forward by as much as the order of the frames demands.
void EditedPieces::SetDts(std::span<Entry> track) {
  std::vector<Entry*> needed;
  std::vector<int64_t> times;
  for (Entry& entry : track) {
    if (!entry.isNeeded) continue;
    needed.push_back(&entry);
    times.push_back(entry.newPts);
  }
  std::ranges::sort(times);
  ptrdiff_t ahead = 0;
  for (size_t i = 0; i < needed.size(); ++i)
    ahead = std::max(ahead, ptrdiff_t(i) - (std::ranges::lower_bound(times, needed[i]->newPts) - times.begin()));
  for (size_t i = 0; i < needed.size(); ++i) {
    const ptrdiff_t rank = ptrdiff_t(i) - ahead;
    const int64_t period = std::max(needed[0]->duration, HiddenStep);
    needed[i]->newDts = rank < 0 ? times[0] + rank * period : times[size_t(rank)];
  }
}

// While hidden frames pass, their audio is heard. Many players count the packets of audio, and would not notice a gap.
void EditedPieces::PlaceOther(std::span<Entry> track) const {
  constexpr int64_t Tolerance = TicksPerSecond / 100;
  int64_t end = NoTime;
  for (size_t start = 0, next; start < track.size(); start = next) {
    next = PieceEnd(track, start);
    const std::span<Entry> piece = track.subspan(start, next - start);
    const auto visible = std::ranges::find(piece, false, &Entry::isHidden);
    if (visible == piece.end()) continue;
    const bool isFirst = end == NoTime;
    const auto later = std::ranges::upper_bound(seams, visible->pts + Tolerance, {}, &Seam::time);
    const int64_t shift = later == seams.begin() ? 0 : later[-1].shift;
    for (auto entry = piece.begin(); entry != piece.end(); ++entry) {
      entry->newDts = entry->dts + shift;
      entry->newPts = entry->pts + shift;
      const bool fillsGap = entry < visible && (isFirst || entry->newDts >= end - entry->duration / 2);
      entry->isNeeded = !entry->isHidden || fillsGap;
      if (entry->isNeeded) end = entry->newDts + entry->duration;
    }
  }
}

// An H.264 piece that begins with an open GOP is restarted there, unless its first frames show that this is impossible.
void EditedPieces::CheckRestarts(std::span<Entry> track, const FileBytes& bytes, const AVCodecParameters& codec) {
  constexpr size_t MostFrames = 256;
  if (codec.codec_id != AV_CODEC_ID_H264) return;
  PacketForm form(codec);
  const auto canTake = [&](h264::Restart& trial, const Entry& entry) {
    std::vector<uint8_t> stored(size_t(entry.size));
    if (bytes.Read(uint64_t(entry.position), stored) < stored.size()) return false;
    SourcePacket packet;
    packet.SetData(stored);
    if (entry.isKeyFrame) packet.libav->flags |= AV_PKT_FLAG_KEY;
    form.Convert(packet);
    StoredPacket converted = {.data = packet.Data(), .pts = entry.pts};
    return trial.Rewrite(converted, /*isLeftOut=*/!entry.isNeeded);
  };
  for (size_t start = 0; start < track.size(); ++start) {
    if (!track[start].beginsAnew) continue;
    h264::Restart trial;
    const size_t end = std::min(start + MostFrames, track.size());
    for (size_t next = start; next < end && !trial.IsSettled() && track[start].beginsAnew; ++next)
      track[start].beginsAnew = canTake(trial, track[next]);
  }
}

// The key frame of an open GOP continues the frame numbers of frames that have been left out.
void EditedPieces::JoinToPieceBefore(const Track& track, const Entry& entry, SourcePacket& packet, Joint& joint) {
  if (track.codec == AV_CODEC_ID_HEVC && entry.beginsAnew) {
    std::vector<uint8_t> bytes(packet.Data().begin(), packet.Data().end());
    h265::MarkBrokenLink(bytes);
    packet.SetData(bytes);
  }
  if (track.codec != AV_CODEC_ID_H264) return;
  if (entry.beginsAnew) joint.emplace();
  StoredPacket rewritten = {.data = packet.Data(), .pts = entry.pts};
  if (joint && joint->Rewrite(rewritten, /*isLeftOut=*/!entry.isNeeded) && rewritten.owner)
    packet.SetData(rewritten.data);
}

int64_t EditedPieces::PlacedTime(int64_t time) const {
  constexpr int64_t Rounding = TicksPerSecond / 1000;
  const auto later = std::ranges::upper_bound(seams, time + Rounding, {}, &Seam::time);
  if (later == seams.begin()) return time;
  const Seam& seam = later[-1];
  return time <= seam.time + Rounding ? seam.PlacedStart() : time + seam.shift;
}

int64_t EditedPieces::StoredTime(int64_t placed) const {
  const auto later = std::ranges::upper_bound(seams, placed, {}, &Seam::PlacedStart);
  return later == seams.begin() ? placed : std::max(later[-1].time, placed - later[-1].shift);
}

bool EditedPieces::CorrectTime(SourcePacket& packet) const {
  const Entry* const found = tracks[size_t(packet.Stream())].Find(packet);
  if (found) packet.libav->pts = found->pts;
  return found && found->beginsPiece;
}

const EditedPieces::Entry* EditedPieces::Track::Find(const SourcePacket& packet) const {
  const int64_t position = packet.libav->pos, time = packet.Dts();
  const bool isHidden = packet.libav->flags & AV_PKT_FLAG_DISCARD;
  const auto later = entries.lower_bound({position, isHidden, time});
  const Entry* found = nullptr;
  const auto consider = [&](const Entry& entry) {
    if (entry.position != position || entry.isHidden != isHidden) return;
    if (!found || std::abs(entry.dts - time) < std::abs(found->dts - time)) found = &entry;
  };
  if (later != entries.end()) consider(later->second);
  if (later != entries.begin()) consider(std::prev(later)->second);
  return found;
}

bool EditedPieces::Place(SourcePacket& packet, Joint& joint) const {
  if (size_t(packet.Stream()) >= tracks.size()) return true;
  const Track& track = tracks[size_t(packet.Stream())];
  const Entry* const found = track.Find(packet);
  if (!found) return true;
  packet.libav->dts = found->newDts;
  packet.libav->pts = found->newPts;
  packet.libav->duration = found->duration;
  JoinToPieceBefore(track, *found, packet, joint);
  return found->isNeeded;
}

} // namespace orva::source
