// PlayClock is the one clock of all tracks of a file source, with its range and its loops. Any thread may use it.
//
// Each track has a thread that decodes an item, a frame or a block of audio, and waits here until it is due. No item is
// dropped: the clock stands still while a track is clearly behind, and after a seek until all tracks are ready. Every
// seek, stop and loop begins a new pass; the tracks notice it, and begin again at its start. A seek waits until the one
// before it has shown its frame, so that a slider shows something while it is dragged.
#pragma once

#include "engine/api/file_source.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>

namespace orva::source {

class PlayClock {
 public:
  static constexpr int64_t NoStop = INT64_MAX;
  static constexpr double FastestHeard = 2; // at higher rates there is no sound to wait for

  // Call this before all others. It returns the number of the track. `showsStart`: the track has an item at the start
  // of each pass.
  size_t AddTrack(bool showsStart);

  // ---- Controls. Only one waits for a track.

  void Run(const std::optional<PlayRange>& newRange);
  void Pause();
  void Stop();
  void Seek(int64_t target);
  void SetRate(double newRate);
  void SetLoops(int32_t count);
  void Close();

  bool IsRunning();
  double Rate();
  bool IsStillSeeking(std::chrono::milliseconds patience); // see LUMSDK_FILE_IS_STILL_SEEKING
  int64_t Position(int64_t duration); // at the end it is `duration`, wherever the tracks really end

  // ---- For the tracks

  struct Pass {
    uint64_t number = 0;
    int64_t start = 0;
  };
  std::optional<Pass> WaitForPassAfter(uint64_t number); // none: closed
  bool IsOver(uint64_t number) const { return number != passNumber; }

  bool WaitUntilRunning(uint64_t pass); // false: the pass is over

  struct Item {
    int64_t time = 0;
    int64_t lead = 0;       // it is due so much earlier, in real time
    int64_t soundDelay = 0; // and so much, too: the clock waits at the start until the audio is heard
    int64_t rounding = 0;   // an item so close to the stop of the range counts as beyond it
    bool isAtStart = false; // the frame that is visible at the start of the pass: due at once, also when paused
    bool isFirst = false;   // the track's first frame, behind that start: due at once only when paused
  };
  // Returns the stop of the range, or NoStop. It is empty when the pass is over.
  std::optional<int64_t> WaitUntilDue(size_t track, uint64_t pass, const Item& item);
  // Call this when the track has read all that a growing file holds, so that the others don't wait for it. Returns
  // false when the pass is over.
  bool WaitAtLiveEdge(size_t track, uint64_t pass);
  void WaitAtEnd(size_t track, uint64_t pass, int64_t end); // until the pass is over

 private:
  using Clock = std::chrono::steady_clock;
  enum class State { Stopped, Paused, Running };
  enum class Phase { Preparing, Playing, AtLiveEdge, Finished };
  struct Track {
    Phase phase = Phase::Preparing;
    int64_t time = 0;         // of its current item; when finished, of its end
    int64_t rounding = 0;     // of its current item
    bool isDelivered = false; // the current item
    bool showsStart = false;
    bool hasShownStart = false; // or has nothing to show
    bool isShowingStart = false;
    int64_t soundDelay = 0; // of its last item
  };

  int64_t InFile(int64_t soundDelay) const;
  int64_t SoundDelay() const;
  void NoteSoundDelay(size_t track, int64_t delay);
  void BeginPass(int64_t start);
  void BeginSeek(int64_t target);
  bool IsSeeking() const;
  bool IsDueAtOnce(const Item& item) const;
  void NoteStartOf(size_t track);
  void NoteReturnOf(size_t track, uint64_t pass, bool isBehindStart);
  void Report(size_t track, Phase phase, int64_t itemTime);
  void Advance();
  int64_t Limit(int64_t lag) const;
  int64_t Delivered() const;
  int64_t Shown();
  int64_t RangeStop() const { return range ? range->stop : NoStop; }
  bool IsAtEnd() const;
  bool HasEnded();
  void WaitForEnd(std::unique_lock<std::mutex>& guard);
  void WaitFor(std::unique_lock<std::mutex>& guard, int64_t dueTime);

  std::mutex lock; // guards all members
  std::condition_variable changed;
  std::atomic<uint64_t> passNumber = 1; // may be read without the lock
  std::vector<Track> tracks;
  State state = State::Stopped;
  bool isClosed = false;
  int64_t passStart = 0;
  bool isPassOfSeek = false;
  std::optional<int64_t> nextSeek; // where the next pass begins, as soon as this one has shown its start
  bool hasPlayed = false;          // in this pass; one without any item must not loop

  int64_t time = 0, shown = 0; // the clock, and the position that was last reported
  int64_t anchorTime = 0;      // the clock has run freely since it showed this time ...
  Clock::time_point anchor;    // ... at this moment
  double rate = 1;
  bool isHeld = false; // a track waits for another one to move on

  std::optional<PlayRange> range;
  int32_t loops = 0;
  uint32_t loopsLeft = 0;
};

} // namespace orva::source
