#include "engine/network/call/video_frames.h"

#include <algorithm>
#include <utility>

namespace orva::call {

using namespace std::chrono_literals;

void VideoFrames::Add(Bytes unit) {
  // Some peers repeat their parameter sets before every slice.
  if (!FindParameterSets(codec, unit, scratch) || std::ranges::search(units, unit).empty()) Append(units, unit);
}

void VideoFrames::OnLoss() {
  (units.empty() ? isAfterLoss : lacksPiece) = true;
  brokenSince = Clock::now();
  isRequestDue = true;
}

void VideoFrames::DropFrame() {
  units = {};
  OnLoss();
}

std::optional<VideoFrames::Frame> VideoFrames::EndFrame(bool isLossNext) {
  // The peer may never send another key frame, but refresh its picture bit by bit.
  constexpr auto LongestFreeze = 10s;
  isRequestDue = true;
  ended.swap(units);
  units.clear();
  const bool mayLackBeginning = std::exchange(isAfterLoss, false);
  FindParameterSets(codec, ended, ownSets);
  const bool hasSets = AreComplete(codec, ownSets), isKeyFrame = IsKeyFrame(codec, ended);
  const bool isDamaged = std::exchange(lacksPiece, false) || isLossNext;
  // The first ones may never be repeated. Those of a later frame that is damaged may lack one.
  if (hasSets && (!isDamaged || parameterSets.empty())) parameterSets = ownSets;
  if (isDamaged || ended.empty()) return std::nullopt;

  // The parameter sets before the first slice may be lost, although that is there.
  const bool lacksSets = isKeyFrame && !hasSets && areSetsRepeated;
  if (mayLackBeginning && (lacksSets || !HasFirstSlice(codec, ended))) return std::nullopt;
  if (isKeyFrame && !parameterSets.empty()) {
    hasBegun = true;
    brokenSince.reset();
    areSetsRepeated = hasSets;
    if (!hasSets) ended.insert(ended.begin(), parameterSets.begin(), parameterSets.end());
    return Frame{ended, isKeyFrame};
  }
  if (!hasBegun || (brokenSince && Clock::now() - *brokenSince < LongestFreeze)) return std::nullopt;
  return Frame{ended, /*isKeyFrame=*/false};
}

bool VideoFrames::TakeRequest() {
  constexpr auto AskAgainAfter = 300ms;
  if (!std::exchange(isRequestDue, false) || (hasBegun && !brokenSince) || Clock::now() < nextRequest) return false;
  nextRequest = Clock::now() + AskAgainAfter;
  return true;
}

} // namespace orva::call
