#include "companions/noise/noise.h"

#include <algorithm>
#include <memory>
#include <new>
#include <vector>

#include <speex/speex_preprocess.h>

namespace orva {
namespace {

constexpr uint32_t BlocksPerSecond = 100, ShortestBlock = 80; // samples, as for speech on the phone
constexpr int SuppressionDecibels = -25;

struct DestroyModel {
  void operator()(SpeexPreprocessState* model) const { speex_preprocess_state_destroy(model); }
};

// The model takes whole blocks. Samples pass through one block: each goes in where a cleaned one of 10 ms ago comes
// out.
struct NoiseSession {
  std::unique_ptr<SpeexPreprocessState, DestroyModel> model;
  uint32_t sampleRate = 0;
  std::vector<int16_t> block;
  size_t at = 0;

  void Clean(const PcmRow& row) {
    if (!model || row.sampleRate != sampleRate) MakeModel(row.sampleRate);
    int16_t* samples = row.samples;
    for (size_t count = row.bytes / 2; count;) {
      const size_t part = std::min(count, block.size() - at);
      std::swap_ranges(samples, samples + part, block.data() + at);
      at += part, samples += part, count -= part;
      if (at == block.size()) {
        speex_preprocess_run(model.get(), block.data());
        at = 0;
      }
    }
  }

  void MakeModel(uint32_t rate) {
    sampleRate = rate;
    block.assign(std::max(rate / BlocksPerSecond, ShortestBlock), 0);
    at = 0;
    model.reset(speex_preprocess_state_init(int(block.size()), int(rate)));
    int on = 1, decibels = SuppressionDecibels;
    speex_preprocess_ctl(model.get(), SPEEX_PREPROCESS_SET_DENOISE, &on);
    speex_preprocess_ctl(model.get(), SPEEX_PREPROCESS_SET_NOISE_SUPPRESS, &decibels);
  }
};

} // namespace

void* create_pirv_model_session() { return new (std::nothrow) NoiseSession; }
bool pirv_model_initialize(void* session) { return session; }

bool pirv_model_prediction(const PcmRow& row, void* session) {
  if (!session || !row.samples) return false;
  static_cast<NoiseSession*>(session)->Clean(row);
  return true;
}

void pirv_model_release(void* session) {
  if (session) static_cast<NoiseSession*>(session)->model.reset();
}

void delete_pirv_model_session(void* session) { delete static_cast<NoiseSession*>(session); }

} // namespace orva
