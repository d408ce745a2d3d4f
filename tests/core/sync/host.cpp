/*
 * Turns text into the timed calls of a host. Host parses a line of words, and Plan lays out the
 * calls that such a host makes; Logged rebuilds both from a log instead, and Writer makes up lines
 * from a seed. Calls end up sorted by `due`, with a stable sort, so that those due at once keep
 * the order in which they were made. All random numbers have fixed seeds, so a line or a seed
 * gives the same calls each time.
 */
#include "tests/core/sync/host.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <optional>
#include <random>
#include <ranges>
#include <sstream>

#include <gtest/gtest.h>

namespace orva::test {
namespace {

// The words whose value is a number. The constructor of Host handles ext, stamps and ev itself,
// and fails the test for a word that is neither there nor here.
const std::map<std::string, double Host::*> numbers = {
    {"secs", &Host::secs},       {"speed", &Host::speed},   {"fps", &Host::fps},       {"feedfps", &Host::feedfps},
    {"rate", &Host::rate},       {"block", &Host::block},   {"drift", &Host::drift},   {"video", &Host::video},
    {"vstart", &Host::vstart},   {"astart", &Host::astart}, {"vlate", &Host::vlate},   {"alate", &Host::alate},
    {"packets", &Host::packets}, {"mix", &Host::mix},       {"insync", &Host::insync}, {"beside", &Host::beside},
    {"vtimer", &Host::vtimer},   {"atimer", &Host::atimer}, {"shown", &Host::shown},   {"relay", &Host::relay},
    {"segsec", &Host::segsec},   {"device", &Host::device},
};

// Reads "pause@2:1.5" as kind pause, at 2, value 1.5. The scan ends at the first number that is
// missing, and the fields behind it stay 0.
Event ReadEvent(const std::string& text) {
  Event event = {.kind = text.substr(0, text.find('@'))};
  std::sscanf(text.c_str() + event.kind.size(), "@%lf:%lf:%lf", &event.at, &event.value, &event.every);
  return event;
}

// ---- What is fed when

enum class Source { Camera, Microphone, Silence };

// Lays out pictures, sound, the silent input and the control calls one after another, and merges
// them by sorting at the end. It keeps a reference to the host, which has to outlive it.
class Plan {
 public:
  explicit Plan(const Host& host) : host(host) {
    double period = 1 / (host.feedfps ? host.feedfps : host.fps);
    for (double at = host.vstart; host.video && at < host.secs; at += period) {
      Feed(Source::Camera, at, 0);
      for (const Event& event : host.events)
        if (event.kind == "fps" && at + period >= event.at) period = 1 / event.value;
    }
    FeedSound(Source::Microphone, host.astart, host.block / 1000, host.drift);
    if (host.beside) FeedSound(Source::Silence, 0, host.beside / 1000, 0);
    for (const Event& event : host.events) Control(event);
    // Add and Mix of one block have the same due time, so the sort must be stable to keep Add in
    // front.
    std::ranges::stable_sort(calls, {}, &Call::due);
  }
  std::vector<Call> calls;

 private:
  // A sound card that is fast needs less time for its samples.
  void FeedSound(Source source, double start, double block, double drift) {
    // Rounds the ends of blocks, not their lengths, to whole samples, so that no error adds up. At
    // a rate of 4000, blocks of 16.66667 ms end at samples 67, 133 and 200.
    const auto endOf = [&](int number) { return std::round(number * block * host.rate) / host.rate; };
    // With drift=100, the samples of an hour arrive within 3599.64 s. The length of a block stays
    // that of its samples.
    const double speed = 1 - drift / 1e6;
    for (int number = 0; start + endOf(number + 1) * speed < host.secs; ++number)
      Feed(source, start + endOf(number) * speed, endOf(number + 1) - endOf(number));
  }

  // Adds the calls for one picture or block captured at `at`, or none if an event drops it.
  // Content can't be fed before its end has been captured, hence at + length.
  void Feed(Source source, double at, double length) {
    constexpr double MostLate = 0.01; // on a busy machine
    const std::optional<double> ready = ReadyAt(source, at, at + length);
    if (!ready) return;
    double& due = fedUntil[size_t(source)];
    // Never earlier than the previous call of this source, since the random lateness could swap
    // two that are close. Only the due time is divided by the speed: at speed=20, what was
    // captured at 10 s is fed at about 0.5 s, with its stamp unchanged.
    due = std::max(due, (*ready + MostLate * double(random()) / double(random.max())) / host.speed);
    const double stamp = StampOf(source, at, length);
    if (source == Source::Camera) return calls.push_back({Call::Kind::Show, due, at, 0, stamp});
    const bool isMixed = host.mix || source == Source::Silence;
    calls.push_back({isMixed ? Call::Kind::Add : Call::Kind::Play, due, at, length, stamp, source == Source::Silence});
    // With a silent input, the host mixes after each silent block only; otherwise after each block
    // of sound.
    if (isMixed && (source == Source::Silence || !host.beside)) calls.push_back({Call::Kind::Mix, due, at, 0, stamp});
  }

  // Returns when the host feeds what is complete at `ready`, if it ever does.
  std::optional<double> ReadyAt(Source source, double at, double ready) const {
    const bool isSound = source == Source::Microphone;
    // The silent input has an empty prefix, so alate, astop and their like leave it alone.
    const std::string medium = isSound ? "a" : source == Source::Camera ? "v" : "";
    double late = isSound ? host.alate : source == Source::Camera ? host.vlate : 0;
    // These events go by the time of capture, those of the second loop by the time of feeding.
    // What is fed ahead returns at once, so neither lateness nor a stall applies to it.
    for (const Event& event : host.events) {
      if (event.kind == medium + "late" && at >= event.at) late = event.value;
      if (event.kind == medium + "stop" && event.Has(at)) return std::nullopt;
      if (event.kind == "ahead" && isSound && event.Has(at)) return event.at;
    }
    ready += late;
    for (const Event& event : host.events) {
      // Catches up at N times the pace. With stall@3:1:4, what was ready at 3.5 comes at 4.125 and
      // what was ready at 4 at 4.25; from about 4.33 on nothing is late.
      if (event.kind == "stall" && event.every && ready >= event.at)
        ready = std::max(ready, event.End() + (ready - event.at) / event.every);
      // An earlier event may have moved `ready` into this one, so the events have to be in order
      // of time.
      if (!event.Has(ready)) continue;
      if (event.kind == "skip") return std::nullopt;
      if (event.kind == "stall") ready = event.End();
      // Moves to the end of the current interval: with burst@1:5:0.5, what is ready at 1.2 comes
      // at 1.5.
      if (event.kind == "burst" && isSound) ready += event.every - std::fmod(ready - event.at, event.every);
    }
    return ready;
  }

  // The time of capture on the host's clock, or 0 without stamps. A slip hits just the block of
  // sound in which it falls, while a jump moves every stamp from then on, of pictures too, and
  // several add up.
  double StampOf(Source source, double at, double length) const {
    if (!host.HasStamps()) return 0;
    static const std::map<std::string, double> clocks = {
        {"film", 0}, {"zero", 0.04}, {"up", 3540.123}, {"day", 1735550000.5}};
    double stamp = at + clocks.at(host.stamps);
    for (const Event& event : host.events) {
      const bool isSlip =
          event.kind == "slip" && source == Source::Microphone && event.at >= at && event.at < at + length;
      if (isSlip || (event.kind == "jump" && at >= event.at)) stamp += event.value;
    }
    return stamp;
  }

  // Only events that are calls themselves add something here; pause@2:1.5 becomes Pause at 2 and
  // Resume at 3.5. The others act through the times and stamps of what is fed.
  void Control(const Event& event) {
    if (event.kind == "cut") calls.push_back({Call::Kind::Cut, event.at});
    if (event.kind == "restart") calls.push_back({Call::Kind::Restart, event.at});
    if (event.kind != "pause") return;
    calls.push_back({Call::Kind::Pause, event.at});
    calls.push_back({Call::Kind::Resume, event.End()});
  }

  const Host& host;
  std::minstd_rand random; // the same each time
  // By Source: when each was last fed.
  double fedUntil[3] = {};
};

// ---- What was fed

// By its stamps or else by the arrivals: each block was captured before it came, and before all that came behind it.
void FindCaptured(std::vector<Call>& calls) {
  // If no call has a stamp this is the end, but then the loop below never uses it.
  const auto first = std::ranges::find_if(calls, [](const Call& call) { return call.stamp != 0; });
  double next = calls.empty() ? 0 : calls.back().due;
  for (Call& call : calls | std::views::reverse) {
    // Going backwards, a block ends no later than it came and no later than the next one began.
    // Two blocks of 0.5 s that both come at 3 thus begin at 2 and 2.5.
    if (call.IsSound()) next = std::min(next, call.due) - call.length;
    // Stamps count from the first stamped call: if that has 1000 and came at 0, a stamp of 1002
    // means 2.
    call.at = call.stamp ? first->due + call.stamp - first->stamp : call.IsSound() ? next : call.due;
  }
}

// ---- At random

class Writer {
 public:
  // The order of the draws decides what a seed means, so one more or less changes the lines of all
  // seeds.
  explicit Writer(uint32_t seed) : random(seed) {}

  std::string Write() {
    // Values that are listed more than once are more likely: mp4 comes three times in five.
    const std::string ext = OneOf({"mp4", "mp4", "mp4", "avi", "stream"}),
                      stamps = OneOf({"now", "now", "film", "zero", "up", "day"}),
                      way = OneOf({"", "", "", "vtimer", "packets"});
    const bool isStamped = stamps != "now", isMixed = way != "packets" && Is(0.4), isInSync = isMixed && Is(0.6),
               isBeside = isInSync && Is(0.5);
    line << "ext=" << ext << " stamps=" << stamps << " secs=" << secs << " fps=" << OneOf({10, 15, 25, 25, 30, 50})
         << " rate=" << OneOf({4000, 32000, 44100});
    if (isBeside) line << " beside=" << OneOf({10, 20, 40}) << " block=" << OneOf({10, 20, 64, 128, 200, 500});
    if (!isBeside) line << " block=" << OneOf({10, 20, 20, 40, 100});
    if (!way.empty()) line << ' ' << way << "=1";
    if (way == "vtimer" && Is(0.5)) line << " atimer=1";
    if (way == "vtimer" && Is(0.5)) line << " feedfps=" << OneOf({10, 25, 30, 50, 60});
    if (isMixed) line << " mix=1 insync=" << isInSync;
    if (Is(0.2)) line << " shown=1";
    if (ext != "stream" && Is(0.25)) line << " segsec=" << OneOf({2, 3});
    if (Is(0.2)) line << OneOf({" vstart=", " astart="}) << Between(0.1, 1.5);
    if (isStamped && Is(0.6)) line << OneOf({" drift=30", " drift=-30"});

    // Each entry is used once at most, so a line can have two stalls but only one burst. At least
    // eight entries are there for the two to five events.
    std::vector<std::string> kinds = {"stall", "stall", "skip", "skip", "astop", "vstop", "fps", "burst"};
    if (ext != "stream") kinds.insert(kinds.end(), {"pause", "pause", "cut", "restart"});
    if (stamps == "day") kinds.push_back("jump");
    if (isStamped) kinds.push_back("slip");
    if (isStamped && way != "vtimer") {
      if (Is(0.2)) line << (isBeside || Is(0.5) ? " vlate=" : " alate=") << Between(0.1, 1);
      kinds.push_back("vlate");
      if (!isBeside) kinds.push_back("alate"); // inputs have no times of their own, so one that is late can't be known
    }
    for (uint32_t count = 2 + Below(4); count; --count) {
      const auto kind = kinds.begin() + Below(uint32_t(kinds.size()));
      // Written before the erase, as the event's name is passed by reference.
      WriteEvent(*kind);
      kinds.erase(kind);
    }
    return line.str();
  }

 private:
  void WriteEvent(const std::string& kind) {
    // What happens right at the start, or within or right behind another event, is the hardest to tell.
    const double chance = Between(0, 1), near = std::max(latest + Between(-0.3, 0.3), 0.02);
    // One in ten falls into the first 0.3 s, and three in ten within 0.3 s of the event written
    // before, if there is one. The rest keep 1.5 s away from the end.
    latest = chance < 0.1 ? Between(0, 0.3) : chance < 0.4 && latest ? near : Between(0.7, secs - 1.5);
    line << " ev=" << kind << '@' << latest;
    if (kind == "cut" || kind == "restart") return;
    const double length = Is(0.5) ? Between(0.1, 0.6) : Between(0.5, 2.5);
    line << ':';
    if (kind == "vlate" || kind == "alate")
      line << Between(0, 1);
    else if (kind == "fps")
      line << OneOf({5, 10, 15, 25, 30, 50});
    else if (kind == "slip")
      line << OneOf({-0.5, -0.12, 0.07, 0.12, 0.3, 1.0});
    else if (kind == "jump")
      line << OneOf({0.3, 1.0, 4.0, 30.0, 7200.0, 1e6, -0.3, -1.0, -4.0, -30.0, -3600.0, -1e6});
    else if (kind == "burst")
      line << 2 * length << ':' << OneOf({0.1, 0.2, 0.5, 1.0});
    else
      line << length;
  }

  // The standard fixes the numbers of mt19937 but not those of its distributions, so a plain
  // remainder gives the same lines with every library. `count` must not be 0.
  uint32_t Below(uint32_t count) { return uint32_t(random() % count); }
  bool Is(double chance) { return Below(1000) < 1000 * chance; }
  double Between(double least, double most) {
    // In hundredths, without the upper bound: Between(0, 1) gives 0.00 to 0.99. The bounds must be
    // at least 0.01 apart.
    return std::round(100 * least + Below(uint32_t(100 * (most - least)))) / 100;
  }
  template <class T>
  T OneOf(std::initializer_list<T> values) {
    return values.begin()[Below(uint32_t(values.size()))];
  }

  // Has to be declared before `secs`, whose initializer draws from it.
  std::mt19937 random;
  const uint32_t secs = 6 + Below(6);
  double latest = 0; // event
  std::ostringstream line;
};

} // namespace

// A word that comes twice keeps its last value, except for ev, which adds an event each time.
// Logged relies on this to override words.
Host::Host(const std::string& line) {
  std::istringstream words(line);
  for (std::string word; words >> word;) {
    const std::string name = word.substr(0, word.find('=')), value = word.substr(word.find('=') + 1);
    if (name == "ext")
      ext = value;
    else if (name == "stamps")
      stamps = value;
    else if (name == "ev")
      events.push_back(ReadEvent(value));
    else if (const auto number = numbers.find(name); number != numbers.end())
      this->*number->second = std::atof(value.c_str());
    else
      ADD_FAILURE() << "no host has \"" << name << '"';
  }
  // Plan goes through the events in this order, and lets an earlier one move content into a later
  // one.
  std::ranges::stable_sort(events, {}, &Event::at);
}

bool Host::Does(std::initializer_list<std::string_view> kinds) const {
  return std::ranges::any_of(events, [&](const Event& event) { return std::ranges::count(kinds, event.kind) > 0; });
}

std::vector<Call> CallsOf(const Host& host) { return Plan(host).calls; }

// The lines are written by HostTimeline and AudioInput, and may have something in front.
Logged::Logged(std::istream& log) {
  std::string channel;
  bool isMix = false;
  for (std::string line; std::getline(log, line);) {
    // Skips whatever stands before "CH". A line without it leaves no words, and is passed over
    // below.
    std::istringstream words(line.substr(std::min(line.find("CH"), line.size())));
    std::string its, kind;
    words >> its >> kind;
    // The first host line picks the channel to follow, and a later one picks anew as long as there
    // are no calls.
    if (kind == "host" && calls.empty()) {
      channel = its;
      std::getline(words, line);
      // The appended words win over those of the line; stamps, length and block size are then
      // found from the calls.
      host = Host(line + " stamps=now secs=0 block=0");
      continue;
    }
    if (its != channel || channel.empty()) continue;
    Call call = {};
    words >> call.due >> call.length;
    if (kind == "host") {
      // A host line behind the first calls is a new recording. It is given the time of the call
      // before it.
      call = {Call::Kind::Restart, calls.empty() ? 0 : calls.back().due};
    } else if (kind == "picture" || kind == "sound") {
      words >> call.stamp;
      // In a mix, the blocks come from the input lines, so a sound line only tells when the host
      // mixed.
      call.kind = kind == "picture" ? Call::Kind::Show : isMix ? Call::Kind::Mix : Call::Kind::Play;
      if (call.stamp) host.stamps = "day";
    } else if (kind == "input") {
      call.kind = Call::Kind::Add;
      words >> call.input;
      if (call.input) host.beside = 1;
    } else if (kind == "mix") {
      isMix = true;
      host.insync = line.find("insync=1") != line.npos;
      continue;
    } else if (kind == "pause" || kind == "resume") {
      call.kind = kind == "pause" ? Call::Kind::Pause : Call::Kind::Resume;
    } else {
      continue;
    }
    calls.push_back(call);
  }
  std::ranges::stable_sort(calls, {}, &Call::due);
  // Moves all times so that the first call is at 0. The last one leaves its time as the length of
  // the host, and the longest block becomes its block size.
  for (const double start = calls.empty() ? 0 : calls[0].due; Call & call : calls) {
    call.due -= start;
    host.secs = call.due;
    if (call.IsSound()) host.block = std::max(host.block, 1000 * call.length);
  }
  // Needs the calls sorted and moved, as it walks them backwards by their due times.
  FindCaptured(calls);
}
std::string RandomHost(uint32_t seed) { return Writer(seed).Write(); }

} // namespace orva::test
