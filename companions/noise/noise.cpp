#include "companions/noise/noise.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include <speex/speex_preprocess.h>

namespace orva {
namespace {

constexpr int SampleRate = 48000;
constexpr int BlockSamples = SampleRate / 100;
constexpr int SuppressionDecibels = -25;

struct DestroyModel {
  void operator()(SpeexPreprocessState* model) const { speex_preprocess_state_destroy(model); }
};

// The model takes whole blocks. Samples pass through one block: each goes in where a cleaned one of 10 ms ago comes
// out.
struct NoiseSession {
  std::unique_ptr<SpeexPreprocessState, DestroyModel> model;
  int16_t block[BlockSamples] = {};
  int at = 0;

  void Clean(int16_t* samples, uint32_t count) {
    if (!model) model.reset(MakeModel());
    while (count) {
      const uint32_t part = std::min<uint32_t>(count, uint32_t(BlockSamples - at));
      std::swap_ranges(samples, samples + part, block + at);
      at += int(part), samples += part, count -= part;
      if (at == BlockSamples) {
        speex_preprocess_run(model.get(), block);
        at = 0;
      }
    }
  }

  static SpeexPreprocessState* MakeModel() {
    SpeexPreprocessState* model = speex_preprocess_state_init(BlockSamples, SampleRate);
    int on = 1, decibels = SuppressionDecibels;
    speex_preprocess_ctl(model, SPEEX_PREPROCESS_SET_DENOISE, &on);
    speex_preprocess_ctl(model, SPEEX_PREPROCESS_SET_NOISE_SUPPRESS, &decibels);
    return model;
  }
};

} // namespace

void* create_pirv_model_session() { return new (std::nothrow) NoiseSession; }
bool pirv_model_initialize(void* session) { return session; }

bool pirv_model_prediction(const PcmRow& row, void* session) {
  if (!session || !row.samples) return false;
  static_cast<NoiseSession*>(session)->Clean(row.samples, row.bytes / 2);
  return true;
}

void pirv_model_release(void* session) {
  if (session) static_cast<NoiseSession*>(session)->model.reset();
}

void delete_pirv_model_session(void* session) { delete static_cast<NoiseSession*>(session); }

} // namespace orva
