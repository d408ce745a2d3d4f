/*
 * Keeps two numberings of the reference frames: that of the source, and that of an output without
 * the frames left out. For each frame, Begin sets `current` and `released`, ListChanges and
 * Markings translate the source's commands into output numbers, and End updates `held`. End has to
 * come last, because the other methods need the frames as they were before this one.
 */
#include "engine/syntax/h264_references.h"

#include <algorithm>

namespace orva::h264 {

namespace {

// This also maps negative values into the cycle: -1 with 4 bits gives 15.
int64_t Wrapped(int64_t value, uint32_t bits) { return value & ((int64_t(1) << bits) - 1); }

// The result is the step from one frame's order to another's, the shorter way round. A frame is as early as its earlier
// field.
int64_t OrderStep(const SliceHeader& from, const SliceHeader& to) {
  const uint32_t bits = to.sequence.orderBits;
  // Without order counts in the slices, each frame counts as shown after the previous one.
  if (!bits) return 1;
  // With 4 bits, from 14 to 2 is a step of 4, and from 2 to 14 is 12, which becomes -4.
  const int64_t step = Wrapped(int64_t(to.orderCount) - from.orderCount, bits), half = int64_t(1) << (bits - 1);
  return (step > half ? step - 2 * half : step) + std::min(to.bottomOrderDelta, 0) - std::min(from.bottomOrderDelta, 0);
}

} // namespace

const References::Frame* References::Find(int64_t number) const {
  const auto found = std::ranges::find(held, number, &Frame::number);
  return found == held.end() ? nullptr : &*found;
}

bool References::Begin(const SliceHeader& slice) {
  if (slice.isField) return false;
  header = slice;
  current = {};
  if (lastReference) {
    const int64_t step = int64_t(slice.frameNumber) - lastReference->frameNumber;
    // Frames that aren't references don't move lastReference, so the next frame also has to be one
    // step from it. Any other step means a missing frame.
    if (Wrapped(step, slice.sequence.frameNumberBits) != 1) return false;
    current.number = lastReferenceFrame.number + 1;
    current.order = lastReferenceFrame.order + OrderStep(*lastReference, slice);
    current.outputNumber = current.number - leftOutCount;
  }
  return ChooseReleased(slice);
}

bool References::ChooseReleased(const SliceHeader& slice) {
  released.clear();
  for (const auto& [code, value] : slice.markings) {
    if (code == ReleaseShortTerm) released.push_back(current.number - value - 1);
    if (code != ReleaseShortTerm && (code != LimitLongTerm || value)) return false;
  }
  // `held` is in decode order, so its front is the oldest. The check for empty protects front()
  // when referenceFrames is 0.
  if (slice.isReference && !slice.isMarkingAdaptive && !held.empty() && held.size() >= slice.sequence.referenceFrames)
    released.push_back(held.front().number); // The decoder's sliding window releases the oldest frame.
  return true;
}

std::vector<Operation> References::Markings() const {
  std::vector<int64_t> numbers = overdue;
  for (const int64_t number : released)
    if (const Frame* frame = Find(number); frame && !frame->isLeftOut) numbers.push_back(frame->outputNumber);
  std::vector<Operation> markings;
  // If frames 2 and 3 of the source are left out, its frame 7 has output number 5. To release
  // frame 1 the source says 5, and the output has to say 5 - 1 - 1 = 3.
  for (const int64_t number : numbers)
    markings.push_back({ReleaseShortTerm, uint32_t(current.outputNumber - number - 1)});
  return markings;
}

void References::End(bool isLeftOut) {
  if (!header.isReference) return;
  if (!isLeftOut) overdue.clear();
  // A frame left out can't carry its markings, so they wait in `overdue` for the next reference
  // frame that is kept. This has to happen before the erasure below, as Find searches `held`.
  for (const int64_t number : released)
    if (const Frame* frame = Find(number); frame && isLeftOut && !frame->isLeftOut)
      overdue.push_back(frame->outputNumber);
  std::erase_if(held, [&](const Frame& frame) { return std::ranges::count(released, frame.number) > 0; });
  current.isLeftOut = isLeftOut;
  held.push_back(current);
  lastReference = header;
  lastReferenceFrame = current;
  leftOutCount += isLeftOut;
}

// The DPB has no frames from before the key frame any more once it is full of others. Encoders don't keep them for long
// either.
bool References::AreSettled() const {
  constexpr int64_t LongestLife = 64;
  // This fails for each frame from before the latest one left out, and for that one itself,
  // because leftOutCount grew after their output numbers were set.
  const auto keepsItsDistance = [&](const Frame& frame) { return frame.number - frame.outputNumber == leftOutCount; };
  return current.order > 0 && overdue.empty() && std::ranges::all_of(held, keepsItsDistance) &&
         (held.size() >= header.sequence.referenceFrames || current.number >= LongestLife);
}

References::List References::InitialList(uint32_t lists, uint32_t list) const {
  List frames;
  for (const Frame& frame : held) frames.push_back(&frame);
  std::ranges::sort(frames, {}, [&](const Frame* frame) {
    if (lists == 1) return std::pair(false, -frame->number);
    const int64_t distance = frame->order - current.order;
    // For list 0, earlier frames come first, and for list 1 later ones, the nearest first in each
    // group. With the current order 8 and 2, 6, 10 and 12 held, list 0 is 6, 2, 10, 12 and list 1
    // is 10, 12, 6, 2.
    return std::pair((distance > 0) == (list == 0), std::abs(distance));
  });
  if (list == 1 && frames.size() > 1 && frames == InitialList(lists, 0)) std::swap(frames[0], frames[1]);
  return frames;
}

std::optional<References::List> References::SourceList(const SliceHeader& slice, uint32_t list) const {
  List frames = InitialList(slice.lists, list);
  frames.resize(slice.listSizes[list]);
  // More changes than entries would move `index` past the end of the list.
  if (slice.listChanges[list].size() > frames.size()) return std::nullopt;
  int64_t age = 0, index = 0;
  for (const auto& [code, value] : slice.listChanges[list]) {
    if (code != StepBack && code != StepForward) return std::nullopt;
    age = Wrapped(age + (code == StepBack ? 1 : -1) * (int64_t(value) + 1), slice.sequence.frameNumberBits);
    const Frame* const frame = Find(current.number - age);
    frames.insert(frames.begin() + index++, frame);
    // The frame moves to the front part, so its old entry behind goes away.
    if (frame) frames.erase(std::remove(frames.begin() + index, frames.end(), frame), frames.end());
    frames.resize(slice.listSizes[list]);
  }
  return frames;
}

// Frames that are shown after a key frame refer to none that is shown before it, so any frame can stand in for those.
std::optional<std::vector<Operation>> References::ListChanges(const SliceHeader& slice, uint32_t list) const {
  const std::optional<List> frames = SourceList(slice, list);
  const auto standIn = std::ranges::find(held, false, &Frame::isLeftOut);
  if (!frames || standIn == held.end()) return std::nullopt;
  std::vector<Operation> changes;
  int64_t previous = current.outputNumber;
  for (const Frame* frame : *frames) {
    // `standIn` is the oldest held frame that the output has.
    const int64_t number = (frame && !frame->isLeftOut ? *frame : *standIn).outputNumber;
    if (number > previous)
      changes.push_back({StepForward, uint32_t(number - previous - 1)});
    else // naming the same frame again takes a difference of a full cycle
      changes.push_back({StepBack, uint32_t(Wrapped(previous - number - 1, slice.sequence.frameNumberBits))});
    previous = number;
  }
  return changes;
}

} // namespace orva::h264
