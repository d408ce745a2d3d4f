#include "recording/pool.h"

#include "core/runtime/background.h"
#include "core/runtime/services.h"
#include "include/orva/recording.h"

#include <deque>

namespace orva {
namespace {

std::deque<CAVShareRecorder> MakePool() {
  std::deque<CAVShareRecorder> recorders;
  for (uint32_t number = 0; number < ORVA_SHARE_RECORDERS; ++number) recorders.emplace_back(number);
  return recorders;
}

// The pool is never freed, since other threads of the host may still be feeding while one exits.
std::deque<CAVShareRecorder>& pool = *new auto(MakePool());

// Recordings that the host has left running are finished.
void StopRecordersAtUnload() {
  for (CAVShareRecorder& recorder : pool) recorder.StopAtExit();
}
// The recorders must stop before the groups do.
const LoadStep stopAtUnload(UnloadWaitOrder - 2, nullptr, StopRecordersAtUnload);

} // namespace

CAVShareRecorder* FindRecorder(uint32_t record) { return record < pool.size() ? &pool[record] : nullptr; }

} // namespace orva
