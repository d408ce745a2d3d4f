/*
 * Plays a list of timed calls into a simulated recording chain and tells, as text, what is wrong
 * with the sound and pictures that come out. `Runner` builds the chain, sets the media clock to
 * the due time of a call before making it, and marks frames and sound blocks with numbers. When a
 * recording ends, the numbers found in the output lead back to capture times, so a `Trial` knows
 * both when something was captured and where it lies. `Judge` first works out its tolerance and
 * the spans it must excuse, then holds the recordings against the calls. An empty result means
 * that it found nothing.
 */
#include "tests/core/sync/host.h"
#include "tests/core/sync/simulation.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace orva::test {
namespace {

// ---- What becomes of it

using Spans = std::vector<std::pair<double, double>>;

struct Recording { // or stream
  struct Picture {
    double at, place; // when it was captured, and where it lies
  };
  struct Sound {
    // `at` and `end` are on the clock of the calls, `place` is on that of the recording. Only
    // their differences can be compared between sound and picture.
    double at, end, place;
    int64_t first, last; // samples, by their count in all that was fed
    // As written to the output. If sound was stretched, this differs from the span between `first`
    // and `last`.
    int64_t samples;
  };
  std::vector<Picture> pictures;
  std::vector<Sound> sounds;
  std::vector<double> files; // when each begins
  double silence = 0;        // before the first sound
};

struct Trial {
  std::vector<Recording> recordings;
  Spans breaks; // from a pause or a stop until it went on
};

// A block that is faded in or out has the numbers of others there. So they begin higher, where no two samples of a fade
// have the same.
constexpr int FirstBlock = 1000, Blocks = LastNumber - FirstBlock;

class Runner {
 public:
  Runner(const Host& host, const std::vector<Call>& calls) : host(host), calls(calls) {}

  // Good for one run only, since the trial is moved out at the end. The clock is set before
  // `Begin`, which hands it to the source.
  Trial Run() {
    mediaClock = Start;
    Begin();
    for (const Call& call : calls) {
      mediaClock = Start + SecondsToTicks(call.due);
      if (fed) fed->PassUntil(mediaClock);
      Do(call);
    }
    End();
    return std::move(trial);
  }

 private:
  // Builds from the far end back, since each part takes a reference to the one behind it: `end`,
  // then `sink`, then `source`. It runs again after a restart, when `End` has already dropped the
  // old source and sink.
  void Begin() {
    const uint32_t rate = uint32_t(host.rate);
    if (host.IsLive())
      end = std::make_unique<Served>(rate);
    else
      end = std::make_unique<Recorded>(Recorded::Options{.segment = SecondsToTicks(host.segsec),
                                                         .form = host.packets        ? Recorded::Form::Packets
                                                                 : host.ext == "avi" ? Recorded::Form::Avi
                                                                                     : Recorded::Form::Pcm,
                                                         .sampleRate = rate,
                                                         .hasVideo = host.video > 0,
                                                         .framePeriod = int64_t(Second / host.fps)});
    if (host.relay)
      sink = std::make_unique<Relayed>(*end, rate);
    else
      sink = std::make_unique<Encoded>(*end);
    if (host.device) return void(source = std::make_unique<Captured>(*sink, rate));
    auto recorder = std::make_unique<Fed>(*sink,
                                          Fed::Way{.isLive = host.IsLive(),
                                                   .countsFrames = host.ext == "avi",
                                                   .hasPackets = host.packets > 0,
                                                   .hasVideo = host.video > 0,
                                                   .hasVideoTimer = host.vtimer > 0,
                                                   .hasAudioTimer = host.atimer > 0,
                                                   .isShown = host.shown > 0,
                                                   .framesPerSecond = host.fps,
                                                   .sampleRate = rate},
                                          mediaClock);
    fed = recorder.get();
    source = std::move(recorder);
  }
  // Closes one recording and translates its output. `frames`, `blocks` and `starts` are kept,
  // because numbers go on counting over a restart.
  void End() {
    source->End();
    const Output output = sink->Finish();
    Recording its = {.pictures = {}, .sounds = {}, .files = {}};
    for (const Output::Shown& one : output.shown)
      its.pictures.push_back({frames[size_t(one.number)], TicksToSeconds(one.time)});
    for (const int64_t file : output.files) its.files.push_back(TicksToSeconds(file));
    int latest = 0;
    for (const Output::Heard& one : output.heard) {
      // Picks the round that brings the block closest to the latest one. If there were 100
      // numbers, with `latest` 198 and `number` 3, then 195 / 100 rounds to 2 and the block is
      // 203.
      const int number = one.number - FirstBlock, rounds = int(std::lround(double(latest - number) / Blocks));
      const int block = number + rounds * Blocks; // the numbers start over
      // A lone sample can carry a number by chance, so it counts only if it continues the latest
      // block or begins the next.
      const bool isFaded = one.number < FirstBlock || (one.samples < 2 && block != latest && block != latest + 1);
      // A negative block turns into a huge `size_t` here, so this one comparison drops it too.
      if (isFaded || size_t(block) >= blocks.size()) continue;
      latest = block;
      // A piece may start in the middle of its block, so its distance from the block's start is
      // added to the capture time.
      const double at = blocks[size_t(latest)] + TicksToSeconds(one.time - one.blockTime);
      its.sounds.push_back({at, at + double(one.samples) / host.rate, TicksToSeconds(one.time),
                            starts[size_t(block)] + one.first, starts[size_t(block)] + one.last, int64_t(one.samples)});
    }
    if (!its.sounds.empty()) its.silence = its.sounds[0].place - TicksToSeconds(output.audioBegin);
    trial.recordings.push_back(std::move(its));
    source.reset(); // before the sinks that it uses
    sink.reset();
  }

  // `Add`, `Mix` and packets go through `fed`, which is null for a device, so such a host must not
  // be given these calls.
  void Do(const Call& call) {
    const size_t samples = size_t(std::llround(call.length * host.rate));
    switch (call.kind) {
      case Call::Kind::Show:
        frames.push_back(call.at);
        // The frame was just added, so its number is its index in `frames`, which `End` looks up.
        return source->Show(FrameOf(int(frames.size()) - 1), call.stamp);
      case Call::Kind::Play:
      case Call::Kind::Add: {
        // What isn't sound is fed as zeros and gets no number, so `blocks` and `starts` know
        // nothing of it.
        if (!call.IsSound()) return fed->Add(call.input, std::vector<uint8_t>(4 * samples));
        // The number must be taken before `blocks` grows, so that it matches the index of the new
        // entry.
        const std::vector<uint8_t> content = SoundOf(FirstBlock + int(blocks.size() % Blocks), samples);
        blocks.push_back(call.at);
        starts.push_back(fedSamples);
        fedSamples += int64_t(samples);
        if (call.kind == Call::Kind::Add) return fed->Add(call.input, content);
        return host.packets ? fed->PlayPacket(content, call.stamp) : source->Play(content, call.stamp);
      }
      case Call::Kind::Mix:
        return fed->Mix(call.stamp, host.insync > 0);
      case Call::Kind::Pause:
        // A second pause keeps the time of the first. A pause at 3 s and a restart at 5 s thus
        // give one break from 3 to 5, while a restart alone at 5 s gives an empty one from 5 to 5.
        pausedAt = pausedAt.value_or(call.due);
        return source->Pause();
      case Call::Kind::Resume:
        source->Resume();
        return GoOn(call.due);
      case Call::Kind::Cut:
        return sink->Cut();
      case Call::Kind::Restart:
        pausedAt = pausedAt.value_or(call.due);
        End();
        Begin();
        return GoOn(call.due);
    }
  }
  // Does nothing unless a break is open, so resuming without a pause leaves no trace.
  void GoOn(double now) {
    if (pausedAt) trial.breaks.emplace_back(*std::exchange(pausedAt, std::nullopt), now);
  }

  const Host& host;
  const std::vector<Call>& calls;
  // Order matters: members are destroyed from last to first, so the source goes before `sink`, and
  // `sink` before `end`.
  std::unique_ptr<SimulatedSink> end, sink;
  std::unique_ptr<Source> source;
  Fed* fed = nullptr;                 // the same, unless it is a device
  std::vector<double> frames, blocks; // when each number was captured
  std::vector<int64_t> starts;        // of the blocks, in samples
  int64_t fedSamples = 0;
  std::optional<double> pausedAt;
  Trial trial;
};

// ---- Judging

// Only what the public headers rule out is wrong.
class Judge {
 public:
  Judge(const Host& host, const std::vector<Call>& calls, const Trial& trial) : host(host), calls(calls), trial(trial) {
    // Without times of its own, sound comes late by as much as comes at once.
    const bool comesLate = !host.HasStamps() || host.beside > 0 || host.vtimer > 0;
    const bool hasEvenFrames = host.vtimer || host.ext == "avi";
    // In seconds, while `block` is in milliseconds. Late sound in blocks of 20 ms with a video
    // timer at 30 frames per second allows 0.1 + 0.02 + 0.033 = 0.153 s, without an audio timer.
    // It must be set before `NoteEvent`, which adds to it.
    allowed = 0.1 + (comesLate ? host.block / 1000 : 0) + hasEvenFrames / host.fps + host.atimer * 1024 / host.rate;
    FindFreeTimes();
    for (const Event& event : host.events) NoteEvent(event, comesLate);
  }

  std::string Say() {
    for (const Recording& recording : trial.recordings) Compare(recording), CheckFiles(recording);
    FindMissing();
    return wrong;
  }

 private:
  static constexpr double Long = 600;

  // The values go through C varargs, so strings must be passed as `const char*`. Text beyond 199
  // characters is cut off.
  template <class... Values>
  void Complain(const char* format, Values... values) {
    char text[200];
    std::snprintf(text, sizeof text, format, values...);
    wrong += "\n    " + std::string(text);
  }
  static bool IsIn(const Spans& spans, double time) {
    return std::ranges::any_of(spans, [&](auto& span) { return time >= span.first && time <= span.second; });
  }

  // Nothing is promised of the times around a break, since a file begins and goes on with a picture.
  void FindFreeTimes() {
    // The beginning counts as a break of no length at 0.
    Spans all = {{0, 0}};
    all.insert(all.end(), trial.breaks.begin(), trial.breaks.end());
    const bool hasStamps = host.HasStamps() && !host.vtimer && !host.IsLive();
    // A stream begins when its first picture is encoded. Behind a timer, two more are held.
    const double ticks = host.IsLive() && host.vtimer ? (Encoded::MostFrames + 2) / host.fps : 0;
    const auto leader = host.video ? Call::Kind::Show : host.mix ? Call::Kind::Add : Call::Kind::Play;
    for (const auto& [began, ended] : all) {
      // If nothing that leads comes after the break, `goesOn` stays at the end of the run and the
      // whole rest is free.
      double first = began, goesOn = host.secs;
      size_t held = host.IsLive() && !host.vtimer ? Encoded::MostFrames : 0;
      for (const Call& call : calls) {
        if (call.kind != Call::Kind::Show && !call.IsSound()) continue;
        // What is fed after the break began may have been captured before it. With a break from 3
        // to 5, a call due at 3.01 but captured at 2.95 makes the free span begin at 2.85.
        if (call.due >= began) first = std::min(first, call.at);
        if (call.due < ended || call.kind != leader) continue;
        if (held)
          --held;
        else
          goesOn = std::min(goesOn, hasStamps ? call.at : call.due);
      }
      free.emplace_back(first - 0.1, std::max(ended, goesOn) + 0.1 + ticks);
    }
  }

  void NoteEvent(const Event& event, bool comesLate) {
    // Sound and pictures captured before an event may arrive during it, so the spans below begin
    // earlier by the greatest lateness there is.
    double late = std::max(host.vlate, host.alate);
    for (const Event& other : host.events)
      if (other.kind == "vlate" || other.kind == "alate") late = std::max(late, other.value);
    if (event.kind == "jump") { // the file goes on after the time that has passed, which only the calls tell
      free.emplace_back(event.at - late - 0.3, event.at + late + 0.5);
      allowed += host.block / 1000 + 1 / host.fps;
    }
    // A stall is caught up with gradually: a backlog of 2 s that shrinks by `every` - 1 = 4 s each
    // second is gone after 0.5 s. The test for more than 1 also keeps the divisor above zero.
    const double settling = event.kind == "burst"                      ? event.every
                            : event.kind == "stall" && event.every > 1 ? event.value / (event.every - 1)
                                                                       : 0;
    if (event.kind == "burst" && !event.at)
      allowed += comesLate ? event.every : 0; // a habit, which costs nothing else
    else if (event.kind == "stall" || event.kind == "skip" || event.kind == "burst")
      unsteady.emplace_back(event.at - late - 0.2, event.End() + settling + (host.vtimer ? 1 : 0.2));
  }

  // By how much the sound is later than the picture of its time.
  struct Lateness {
    double at, late;
  };
  // Matches pictures with the sound captured at the same moment. With time stamps, an unsteady
  // host is no excuse, as the stamps still tell the right times.
  void Compare(const Recording& recording) {
    std::vector<Recording::Sound> sounds = recording.sounds;
    std::ranges::stable_sort(sounds, {}, &Recording::Sound::at);
    const bool hasStamps = host.HasStamps() && !host.vtimer;
    std::vector<Lateness> all;
    for (const Recording::Picture& picture : recording.pictures) {
      if (IsIn(free, picture.at) || (!hasStamps && IsIn(unsteady, picture.at))) continue;
      const auto next = std::ranges::upper_bound(sounds, picture.at, {}, &Recording::Sound::at);
      // `next` is the first sound that starts after the picture, so the one before it is the only
      // candidate. If that has ended already, there is nothing to compare.
      if (next == sounds.begin() || std::prev(next)->end < picture.at) continue;
      // Subtracting both shifts cancels whatever moved sound and picture alike, such as a pause
      // left out. Sound from 2.00 at 2.15 and a picture from 2.01 at 2.05 give 0.15 - 0.04 = 0.11
      // s late.
      all.push_back({picture.at, std::prev(next)->place - std::prev(next)->at - (picture.place - picture.at)});
    }
    FindApart(all);
    if (host.secs >= Long) FindDrift(all);
    if (host.events.empty() || host.secs >= Long) FindHoles(recording);
  }

  // Splits the pictures into runs that are all within the tolerance or all outside it, and reports
  // a run outside only if it lasts. A single picture has no length and is never reported.
  void FindApart(const std::vector<Lateness>& all) {
    constexpr double Lasting = 0.5;
    for (auto begin = all.begin(); begin != all.end();) {
      const auto isApart = [&](const Lateness& one) { return std::abs(one.late) > allowed; };
      // The first element always agrees with itself, so `end` lies beyond `begin` and the loop
      // moves on.
      const auto end = std::find_if(begin, all.end(), [&](auto& one) { return isApart(one) != isApart(*begin); });
      if (isApart(*begin) && std::prev(end)->at - begin->at > Lasting) {
        const double worst =
            std::ranges::max_element(begin, end, {}, [](auto& one) { return std::abs(one.late); })->late;
        Complain("sound is %.3f s %s from %.1f to %.1f s", std::abs(worst), worst > 0 ? "late" : "early", begin->at,
                 std::prev(end)->at);
      }
      begin = end;
    }
  }

  // Each minute is compared with the first one. Behind an interruption, sound may find its place slowly.
  void FindDrift(const std::vector<Lateness>& all) {
    constexpr double MostDrift = 0.03, Settling = 120;
    std::map<int, std::pair<double, int>> minutes;
    for (const Lateness& one : all) {
      const auto isBefore = [&](const Event& event) { return one.at > event.at && one.at < event.End() + Settling; };
      if (std::ranges::any_of(host.events, isBefore)) continue;
      auto& [sum, count] = minutes[int(one.at / 60)];
      sum += one.late, ++count;
    }
    const auto meanOf = [](const auto& minute) { return minute.second.first / minute.second.second; };
    // The map is sorted, so its first entry is the earliest minute that has pictures left, not
    // necessarily minute 0. Without any, the loop doesn't run and `begin` isn't dereferenced.
    for (const auto& minute : minutes)
      if (const double drift = meanOf(minute) - meanOf(*minutes.begin()); std::abs(drift) > MostDrift)
        return Complain("sound drifts by %.3f s until minute %d", drift, minute.first);
  }

  // A steady tone has none, and all of its samples.
  void FindHoles(const Recording& recording) {
    constexpr double Settling = 3, Unheard = 0.005, MostStretched = 0.005;
    const auto isSteady = [&](double at) {
      return at > host.astart + Settling && at < host.secs - Settling && !IsIn(free, at) && !IsIn(unsteady, at);
    };
    const auto isNearSeam = [&](double place) { // of two files
      return std::ranges::any_of(recording.files, [&](double begin) { return std::abs(place - begin) < 1; });
    };
    double longest = 0, firstAt = 0;
    const int mostRounded = host.drift != 0; // where stretched sound is divided
    int holes = 0, clicks = 0;
    int64_t stretched = 0;
    const Recording::Sound* before = nullptr;
    for (const Recording::Sound& sound : recording.sounds) {
      const Recording::Sound* const last = std::exchange(before, &sound);
      // Sound that was captured with a pause of more than one block in between may rightly have a
      // hole.
      if (!last || !isSteady(last->at) || !isSteady(sound.at) || sound.at - last->end > host.block / 1000) continue;
      // Where this sound lies, less where the one before it stops. One of 0.02 s at 4.00 followed
      // by one at 4.03 leaves a hole of 0.01 s.
      const double hole = sound.place - (last->place + last->end - last->at);
      if (hole > Unheard && !isNearSeam(sound.place)) {
        if (!holes++) firstAt = sound.at;
        longest = std::max(longest, hole);
      }
      // Neighbours should continue the count: after a piece that ends with sample 959, 960 gives 0
      // and 962 gives 2, a click.
      clicks += std::abs(sound.first - last->last - 1) > mostRounded;
      // Samples fed from one piece to the next, less those written for it. Lost ones add and
      // repeated ones subtract, so small shifts both ways cancel out.
      stretched += sound.first - last->first - last->samples;
    }
    if (holes) return Complain("the sound has %d holes of up to %.3f s from %.1f s on", holes, longest, firstAt);
    if (host.drift == 0 && std::abs(stretched) > MostStretched * host.rate)
      Complain("%lld samples are lost, though no clock drifts", (long long)stretched);
    if (clicks) Complain("samples are lost or repeated in %d places", clicks);
  }

  void CheckFiles(const Recording& recording) {
    constexpr double MostSilence = 0.1;
    if (!host.video && recording.silence > MostSilence) Complain("it begins with %.3f s of silence", recording.silence);
    if (!host.segsec || host.Does({"pause", "skip", "vstop", "jump"})) return;
    // A file is measured by the start of the next one, so the last has no length here and isn't
    // checked.
    for (size_t file = 1; file < recording.files.size(); ++file)
      if (const double lasts = recording.files[file] - recording.files[file - 1]; lasts > 2 * host.segsec)
        return Complain("a file of %.0f s lasts %.1f s", host.segsec, lasts);
  }

  // Of frames that come at once, all but the last may be left out. So may sound that comes too late for a mix.
  void FindMissing() {
    constexpr double Unheard = 0.1, Unseen = 0.3, Step = 0.02, MostChopped = 0.1;
    // Gathered over all recordings, so that what lies on either side of a restart counts as found.
    Spans seen, heard;
    for (const Recording& recording : trial.recordings) {
      for (const Recording::Picture& one : recording.pictures) seen.emplace_back(one.at, one.at);
      for (const Recording::Sound& one : recording.sounds) heard.emplace_back(one.at, one.end);
    }
    std::vector<double> pictures, sounds;
    const auto isFree = [&](double at, bool isSteady) { return IsIn(free, at) || (!isSteady && IsIn(unsteady, at)); };
    for (const Call& call : calls) {
      if (call.kind == Call::Kind::Show && !isFree(call.at, false)) pictures.push_back(call.at);
      if (!call.IsSound()) continue;
      // Sound is checked at points 0.02 s apart. Unsteady spans excuse it only if the host mixes
      // in sync, whereas they always excuse pictures.
      for (double at = call.at; at < call.at + call.length; at += Step)
        if (!isFree(at, !host.insync)) sounds.push_back(at);
    }
    FindGaps("picture", pictures, seen, Unseen);
    if (host.atimer) return; // which may leave some sound out
    // Gaps too short to be reported one by one still count towards this share, which catches sound
    // that is chopped throughout.
    const double chopped = FindGaps("sound", sounds, heard, Unheard);
    if (chopped > MostChopped) Complain("%.0f %% of the sound is missing", 100 * chopped);
  }
  // Returns the share of the times that are not among the found ones.
  double FindGaps(const char* what, std::vector<double>& times, Spans& found, double reach) {
    std::ranges::sort(times);
    std::ranges::sort(found);
    size_t next = 0, missed = 0;
    double since = 0, latest = 0, end = -1e9; // of what was found before `next`
    bool isLost = false;
    const auto close = [&] {
      if (isLost && latest - since > reach) Complain("no %s from %.1f to %.1f s", what, since, latest);
    };
    for (const double at : times) {
      for (; next < found.size() && found[next].first <= at; ++next) end = std::max(end, found[next].second);
      const double distance = std::min(std::max(at - end, 0.), next < found.size() ? found[next].first - at : 1e9);
      missed += distance > 0.02;
      // `close` must run before `isLost`, `since` and `latest` change, since it reports the
      // stretch that they still describe.
      if ((distance > reach) != isLost) close(), isLost = !isLost, since = at;
      latest = at;
    }
    close();
    return times.empty() ? 0 : double(missed) / double(times.size());
  }

  const Host& host;
  const std::vector<Call>& calls;
  const Trial& trial;
  double allowed;       // between sound and picture
  Spans free, unsteady; // nothing is promised, or the host doesn't feed steadily
  std::string wrong;
};

} // namespace

std::string Try(const Host& host, const std::vector<Call>& calls) {
  // `Judge` keeps only a reference to the trial, a temporary that lives until the end of this
  // expression. A judge stored in a variable would need a stored trial as well.
  return Judge(host, calls, Runner(host, calls).Run()).Say();
}

} // namespace orva::test
