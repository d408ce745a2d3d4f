// GlobalPlayback is the one clock that all players of numbered recordings follow. Its times are ticks of UTC, like
// those of the recording database. A player runs while the clock is within its part of the time line, and waits
// otherwise. All functions are safe from any thread, also inside a player's callback.
#pragma once

#include "engine/api/file_source.h"

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace orva {

class GlobalPlayback {
 public:
  struct Follower {
    EngineHandle source = NoComponent; // A follower is forgotten once its source is destroyed.
    void* growingFile = nullptr;
    int64_t fileStart = 0;
    PlayRange part = {}; // which may reach beyond the end of the file

    int64_t End() const; // of what there is now: the file may be growing
  };

  static GlobalPlayback& Instance();

  void Add(const Follower& follower);
  bool Play(); // false: there is neither a position nor a player to take it from
  void Pause();
  void Stop(); // This also forgets the position.
  bool SetRate(double newRate);
  void SetPosition(int64_t position);
  int64_t Position(); // 0: no position

 private:
  using Clock = std::chrono::steady_clock;
  struct Member : Follower {
    bool isInPlace = false; // true: its position is the clock's
    bool isRunning = false;
  };

  std::optional<int64_t> Now() const;
  void Anchor(std::optional<int64_t> position);
  void StartThread(); // before a change that needs it, since there may be none to be had
  void UpdatePlayers();
  void UpdatePlayer(Member& member, int64_t now) const;
  Clock::duration TimeToNextCheck() const;
  void RunThread();

  // It guards all members. The engine is called while it is held, since none of these calls waits for a callback.
  std::mutex lock;
  std::condition_variable changed;
  std::vector<Member> members;
  std::optional<int64_t> anchorTime; // The clock showed this time at the moment `anchor`.
  Clock::time_point anchor;
  double rate = 1;
  bool isRunning = false, hasThread = false;
};

} // namespace orva
