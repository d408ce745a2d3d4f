#include "engine/network/source/hls/segment_feed.h"

#include "companions/log.h"
#include "companions/redact.h"
#include "engine/network/source/web_bytes.h"

#include <algorithm>
#include <utility>

namespace orva::source::hls {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr size_t MostHeaderBytes = 16 << 20;
// A server that has had nothing new for this time is gone. Most need less for a restart.
constexpr auto ServerPatience = 60s;
constexpr auto SegmentPatience = 10s; // then the playlist tells whether the segment is still there
constexpr auto RetryPause = 500ms;
constexpr auto IdleLimit = 5s;
constexpr int MostRefusals = 3, MostFailures = 15;
constexpr int64_t SegmentsFromEnd = 3;                   // where the viewers of a live stream begin
constexpr int64_t SegmentsAfterRestart = 6;              // at most so many old ones of a restarted server are new to us
constexpr int64_t MostSegmentsBehind = 2;                // a cache may show a playlist that is as old
constexpr int64_t MostLoss = 24 * 3600 * TicksPerSecond; // what a hostile server may claim
constexpr size_t MostKeys = 8;

std::chrono::nanoseconds ToClock(int64_t ticks) { return Ticks(ticks); }

// Many servers don't state how many discontinuities have left their playlist. A segment that is in both playlists
// tells; after an outage that is the last one.
void CountEarlierBreaks(const MediaPlaylist& before, MediaPlaylist& fresh) {
  if (before.segments.empty() || fresh.segments.empty() || fresh.first < before.first) return;
  const Segment& known = before.At(std::min(fresh.first, before.End() - 1));
  const int64_t earlier = known.discontinuity - fresh.segments[0].discontinuity;
  for (Segment& segment : fresh.segments) segment.discontinuity += std::max<int64_t>(earlier, 0);
}

} // namespace

SegmentFeed::SegmentFeed(Context made, std::string from)
    : context(std::move(made)),
      url(std::move(from)),
      isLocal(url.starts_with("file:")),
      download(context.session, context.isCanceled),
      seenBefore(context.memory->newestSegment) {}

void SegmentFeed::UsePlaylist(std::string text, std::string loadedFrom) {
  given.emplace(std::move(text), std::move(loadedFrom));
}

void SegmentFeed::Begin(const Place& wanted) {
  start = wanted;
  playlist.reset();
  lastProgress = Clock::now();
  idleSince.reset();
  loadedAt = {};
  lostBefore = 0;
  hasEnded = true;
  mustReload = false;
  refusals = status = 0;
  received = 0;
}

bool SegmentFeed::IsGivenUp() const {
  const auto patience =
      std::max<std::chrono::nanoseconds>(ServerPatience, ToClock(playlist ? 3 * playlist->targetDuration : 0));
  return Clock::now() - lastProgress > patience;
}

http_client::DownloadRequest SegmentFeed::RequestFor(const Resource& resource) const {
  return {.url = resource.url,
          .start = resource.start,
          .length = resource.length,
          .mayBeLocal = isLocal,
          .isPersistent = playlist.has_value(),
          .patience = SegmentPatience};
}

// ---- The playlist

bool SegmentFeed::Next() {
  const Segment before = segment;
  const int64_t clockBefore = ClockId();
  const bool wasWhole = hasEnded && !isBroken && received;
  if (!std::exchange(isBroken, false)) lostBefore = 0;
  if (wasWhole && !place.isInComplete) context.memory->newestSegment = place.number;
  idleSince.reset();
  if (received) lastProgress = Clock::now(); // the caller may have taken its time
  while (!context.isCanceled() && !status) {
    if (mustReload || !playlist || next >= playlist->End()) {
      if (!mustReload && playlist && playlist->isComplete) return false;
      if (!Reload()) return false;
      continue;
    }
    if (playlist->segments.empty()) return false; // its server has ended it, and deleted what was left
    if (next < playlist->first) {
      // A server that begins again may number on from anywhere, but no more is lost than time has passed.
      const int64_t stated = std::max(playlist->targetDuration, playlist->At(playlist->first).duration);
      const int64_t each = std::max<int64_t>(stated, 1);
      lostBefore += std::min(playlist->first - next, unseen / each + 1) * each;
      next = playlist->first;
    }
    if (const Segment& gap = playlist->At(next); gap.isMissing) {
      lostBefore += gap.duration;
      ++next;
      continue;
    }
    Enter(next++);
    const bool hasSameHeader =
        segment.header && before.header ? segment.header->IsSameAs(*before.header) : segment.header == before.header;
    lostBefore = std::min(lostBefore, MostLoss);
    isContinued = wasWhole && !lostBefore && hasSameHeader && ClockId() == clockBefore;
    if (!isContinued) keys.clear(); // a server that begins again may have a new one at the same address
    return true;
  }
  return false;
}

void SegmentFeed::Enter(int64_t number) {
  segment = playlist->WithWholeUrls(number);
  place = {.number = number, .time = segment.start, .isInComplete = playlist->isComplete};
  isOpen = hasEnded = false;
  refusals = 0;
  received = 0;
  decipher.reset();
  ready.clear();
  readyRead = 0;
}

// Returns false when there is no more to be had. A load that has failed may succeed the next time.
bool SegmentFeed::Reload() {
  if (IsGivenUp()) {
    CompanionLog("NetworkSource( %s ) FAIL!! THE SERVER HAS NOTHING NEW", RedactUrls(url).c_str());
    return false;
  }
  if (!std::exchange(mustReload, false) && loadedAt != Time()) {
    const int64_t target = playlist ? playlist->targetDuration : TicksPerSecond;
    const int64_t latest = playlist && !playlist->segments.empty() ? playlist->segments.back().duration : target;
    context.sleepUntil(loadedAt + std::max<std::chrono::nanoseconds>(ToClock(hasChanged ? latest : latest / 2), 200ms));
  }
  loadedAt = Clock::now();
  std::optional<std::string> text;
  std::string from = url;
  if (given) {
    std::tie(text, from) = *std::exchange(given, std::nullopt);
  } else {
    http_client::DownloadRequest request = RequestFor({.url = url});
    request.isText = true;
    text = download.ReadAll(std::move(request), std::min(MostPlaylistBytes, context.mostPlaylistBytes));
    from = download.Url();
  }
  std::optional<MediaPlaylist> fresh = text ? ReadMedia(*text, from, context.mostPlaylistBytes) : std::nullopt;
  if (fresh) Follow(std::move(*fresh));
  if (fresh || download.Result() == http_client::Download::End::Refused) NoteIdleAnswer();
  if (fresh) return true;
  if (context.isCanceled()) return false;
  const bool isTooLarge = text || download.Result() == http_client::Download::End::TooLarge;
  const bool isBusy = download.Result() == http_client::Download::End::Refused && !StatusOf(download);
  const bool mayComeLater = playlist || (isBusy && ++refusals < MostRefusals);
  if (isTooLarge || !mayComeLater) {
    status = isTooLarge ? network_status::TooMuchData : StatusOf(download);
    CompanionLog("NetworkSource( %s ) FAIL!! %s", RedactUrls(url).c_str(),
                 isTooLarge ? "THE PLAYLIST IS TOO LARGE" : download.Error().c_str());
    return false;
  }
  // Its address may have had a ticket that has expired.
  if (playlist && StatusOf(download))
    if (std::string found = context.findUrl(); !found.empty()) url = std::move(found);
  mustReload = true;
  context.sleepUntil(Clock::now() + RetryPause);
  return true;
}

void SegmentFeed::NoteIdleAnswer() {
  if (!idleSince) idleSince = Clock::now();
  const int64_t target = playlist ? playlist->targetDuration : 0;
  if (Clock::now() - *idleSince > std::max<std::chrono::nanoseconds>(IdleLimit, ToClock(2 * target))) context.onIdle();
}

// A restarted server numbers its segments from the beginning again. A cache in front of a server may look like that for
// a moment.
void SegmentFeed::Follow(MediaPlaylist fresh) {
  hasChanged = !playlist || fresh.End() != playlist->End();
  if (fresh.segments.empty() && !fresh.isComplete) return;
  if (!playlist) {
    next = FirstNewOf(fresh);
  } else if (fresh.End() < newestEnd) {
    if (!behindSince) behindSince = Clock::now();
    const bool isOldCopy = newestEnd - fresh.End() <= MostSegmentsBehind &&
                           Clock::now() - *behindSince < ToClock(3 * playlist->targetDuration);
    if (isOldCopy) return;
    CompanionLog("NetworkSource( %s ) THE SERVER HAS BEGUN AGAIN", RedactUrls(url).c_str());
    next = std::max(fresh.first, fresh.End() - SegmentsAfterRestart);
    ++epoch;
  } else {
    CountEarlierBreaks(*playlist, fresh);
  }
  behindSince.reset();
  const Time now = Clock::now();
  if (hasChanged) unseen = std::chrono::duration_cast<Ticks>(now - std::exchange(changedAt, now)).count();
  newestEnd = fresh.End();
  playlist = std::move(fresh);
}

int64_t SegmentFeed::FirstOf(const MediaPlaylist& list) const {
  if (!list.isComplete) {
    const bool isThere = start.number >= list.first && start.number < list.End();
    return isThere ? start.number : std::max(list.first, list.End() - SegmentsFromEnd);
  }
  const auto next = std::ranges::upper_bound(list.segments, start.time, {}, &Segment::start);
  return list.first + (start.isInComplete ? std::max<int64_t>(next - list.segments.begin() - 1, 0) : 0);
}

// A web server may still have the playlist of an encoder that is gone. A restarted client then waits for the next
// segment, and doesn't show the last ones again.
int64_t SegmentFeed::FirstNewOf(const MediaPlaylist& list) const {
  const int64_t first = FirstOf(list), unseen = seenBefore + 1;
  return start.number < 0 && unseen <= list.End() ? std::max(first, unseen) : first;
}

// ---- The segment

size_t SegmentFeed::Read(std::span<uint8_t> out) {
  while (!out.empty()) {
    if (readyRead < ready.size()) {
      const size_t count = std::min(out.size(), ready.size() - readyRead);
      std::copy_n(ready.data() + readyRead, count, out.data());
      readyRead += count;
      return count;
    }
    ready.clear();
    readyRead = 0;
    if (hasEnded) return 0;
    if (!isOpen && Open() && !ready.empty()) continue; // the header comes first
    if (isOpen) {
      if (const size_t count = download.Read(out)) {
        received += count;
        if (!decipher) return count;
        decipher->Add(out.first(count), ready);
        continue;
      }
      if (download.Result() == http_client::Download::End::Complete) {
        hasEnded = true;
        if (decipher) decipher->Finish(ready);
        continue;
      }
    }
    isOpen = false;
    if (TryAgain()) continue;
    hasEnded = isBroken = true;
    lostBefore = segment.duration;
  }
  return 0;
}

void SegmentFeed::PutBack(Bytes bytes) {
  ready.erase(ready.begin(), ready.begin() + std::ptrdiff_t(readyRead));
  ready.insert(ready.begin(), bytes.begin(), bytes.end());
  readyRead = 0;
}

// Begins to load the segment, or goes on with it.
bool SegmentFeed::Open() {
  const Resource& media = segment.media;
  if (!received && !LoadHeader()) return false;
  if (!received && media.key && !(decipher = MakeDecipher(media))) return false;
  http_client::DownloadRequest request = RequestFor(media);
  request.start += received;
  if (request.length) request.length -= received;
  download.Begin(std::move(request));
  return isOpen = true;
}

bool SegmentFeed::TryAgain() {
  if (context.isCanceled() || status) return false;
  const bool isRefused =
      (download.Status() >= 400 && download.Status() < 500) || download.Result() == http_client::Download::End::Failed;
  const std::string reason = download.Error();
  const int64_t number = place.number, epochBefore = epoch;
  if (refusals++) context.sleepUntil(Clock::now() + RetryPause);
  mustReload = true;
  while (mustReload)
    if (!Reload()) return false;
  const bool isThere = epoch == epochBefore && number >= playlist->first && number < playlist->End();
  if (isThere && refusals < (isRefused ? MostRefusals : MostFailures)) {
    segment.media = playlist->WithWholeUrls(number).media; // its address may have a new ticket
    return true;
  }
  CompanionLog("NetworkSource( %s ) SEGMENT %lld IS LOST: %s", RedactUrls(url).c_str(), (long long)number,
               isThere ? reason.c_str() : "it has expired");
  return false;
}

bool SegmentFeed::LoadHeader() {
  if (!segment.header) return true;
  const bool isKnown = isContinued && loadedHeader && loadedHeader->IsSameAs(*segment.header);
  if (!isKnown) {
    const std::unique_ptr<Decipher> own = segment.header->key ? MakeDecipher(*segment.header) : nullptr;
    if (segment.header->key && !own) return false;
    const std::optional<std::string> bytes = download.ReadAll(RequestFor(*segment.header), MostHeaderBytes);
    if (!bytes) return false;
    const Bytes loaded(reinterpret_cast<const uint8_t*>(bytes->data()), bytes->size());
    header.clear();
    if (own) {
      own->Add(loaded, header);
      own->Finish(header);
    } else {
      Append(header, loaded);
    }
    loadedHeader = segment.header;
  }
  ready = header;
  return true;
}

// One that is missing may have expired with its segment.
void SegmentFeed::NoteRefusedKey() {
  if (const int32_t refusal = StatusOf(download); refusal != network_status::NotFound) status = refusal;
  if (status)
    CompanionLog("NetworkSource( %s ) FAIL!! THE KEY IS REFUSED: %s", RedactUrls(url).c_str(),
                 download.Error().c_str());
}

std::unique_ptr<Decipher> SegmentFeed::MakeDecipher(const Resource& resource) {
  const KeyReference& key = *resource.key;
  if (!key.isSupported) {
    status = network_status::NotSupported;
    CompanionLog("NetworkSource( %s ) FAIL!! THE ENCRYPTION IS NOT SUPPORTED", RedactUrls(url).c_str());
    return nullptr;
  }
  auto known = std::ranges::find(keys, key.url, [](const auto& each) { return each.first; });
  if (known == keys.end()) {
    const std::optional<std::string> bytes = download.ReadAll(RequestFor({.url = key.url}), MostHeaderBytes);
    if (!bytes && !hasHadKey) NoteRefusedKey();
    if (!bytes || bytes->size() != Decipher::BlockBytes) return nullptr;
    hasHadKey = true;
    keys.emplace_front(key.url, Decipher::Block());
    std::copy_n(bytes->data(), Decipher::BlockBytes, keys[0].second.begin());
    if (keys.size() > MostKeys) keys.pop_back();
    known = keys.begin();
  }
  Decipher::Block chain = key.start.value_or(Decipher::Block());
  if (!key.start)
    for (size_t byte = 0; byte < sizeof place.number; ++byte)
      chain[Decipher::BlockBytes - 1 - byte] = uint8_t(place.number >> (8 * byte));
  return std::make_unique<Decipher>(known->second, chain);
}

} // namespace orva::source::hls
