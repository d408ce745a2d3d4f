// Removes noise from one channel of 16-bit PCM. A session belongs to one channel, and one thread at a time may
// use it. Creating one costs next to nothing, since its model is made with the first block. Calls fail only for null.
#pragma once

#include <cstdint>

namespace orva {

struct PcmRow {
  int16_t* samples;
  uint32_t bytes;
  uint32_t sampleRate;
};

void* create_pirv_model_session(); // null: the channel stays as it is
bool pirv_model_initialize(void* session);
bool pirv_model_prediction(const PcmRow& row, void* session); // in place, any length; 10 ms of delay
void pirv_model_release(void* session);
void delete_pirv_model_session(void* session);

} // namespace orva
