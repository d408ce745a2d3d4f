// A Host feeds a recorder or a session as a line of text says: "stamps=now block=40 ev=pause@2:1.5". All times are
// seconds, and 1 switches something on.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>
#include <vector>

namespace orva::test {

// pause@T:D  nothing is recorded for D     cut@T        a new file
// stall@T:D  feeds nothing for D, and      restart@T    a new recording
//            then all at once              burst@T:D:E  feeds the sound every E only
// stall@T:D:N  or N times as fast as it    ahead@T:D    feeds the sound of D at once, at T
//            plays                         slip@T:S     one stamp of the sound is S late
// skip@T:D   feeds nothing, nor later      jump@T:S     the clock of the stamps is set
// astop@T:D  there is no sound             alate@T:S    from then on, sound is fed S late
// vstop@T:D  there is no picture           vlate@T:S    pictures are
// fps@T:N    another frame rate
struct Event {
  std::string kind;
  double at = 0, value = 0, every = 0;
  double End() const { return at + value; }
  bool Has(double time) const { return time >= at && time < End(); }
};

struct Host {
  Host() = default;
  explicit Host(const std::string& line); // fails the test for unknown words

  std::string ext = "mp4"; // avi: frames are counted; stream: it feeds a session
  // now: 0.0; film: of its first picture; zero, up, day: of a clock that has just begun, runs for an hour, is on a wall
  std::string stamps = "day";
  double secs = 8, speed = 1;     // how long it feeds, and how many times as fast as it plays
  double fps = 25, feedfps = 0;   // as it says, and the real frame rate if that differs
  double rate = 4000, block = 20; // of the sound; milliseconds
  double drift = 0;               // of the sound card's clock, in millionths
  double video = 1, vstart = 0, astart = 0, vlate = 0, alate = 0; // when picture and sound begin, and how late they are
  double packets = 0;                                             // the sound is encoded already
  double mix = 0, insync = 0;                                     // it goes through a mixing input; keepInSync
  double beside = 0;             // a second input is silent, in blocks of so many ms; the host mixes after each
  double vtimer = 0, atimer = 0; // the timers set the pace
  double shown = 0;              // there is a preview
  double device = 0;             // it is no host, but a device that is recorded
  double relay = 0;              // the packets are fed to another recorder
  double segsec = 0;             // the length of each file
  std::vector<Event> events;     // by their time

  bool HasStamps() const { return stamps != "now"; }
  bool IsLive() const { return ext == "stream"; }
  bool Does(std::initializer_list<std::string_view> kinds) const;
};

// A call of the host. All times are seconds from the start.
struct Call {
  enum class Kind { Show, Play, Add, Mix, Pause, Resume, Cut, Restart } kind;
  double due;
  double at = 0;      // when its content was captured
  double length = 0;  // of sound
  double stamp = 0;   // for the library
  uint32_t input = 0; // of the mix; only the first one is heard

  bool IsSound() const { return kind == Kind::Play || (kind == Kind::Add && !input); }
};

std::vector<Call> CallsOf(const Host& host);
std::string RandomHost(uint32_t seed);

// What a real host has fed, by a log with ORVA_LOG=times. Of several, it is the first.
struct Logged {
  explicit Logged(std::istream& log);
  Host host;
  std::vector<Call> calls;
};

// Feeds all this, and returns what the public headers rule out in what becomes of it, a line each.
std::string Try(const Host& host, const std::vector<Call>& calls);

} // namespace orva::test
