// These exports read and change the audio properties of a recorder.
#include "core/feed/feed_family.h"
#include "include/orva/recording.h"
#include "recording/pool.h"

using namespace orva;

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t encoderType, uint32_t encoderFormat,
                                              uint32_t channels, uint32_t bits, uint32_t sampleRate) {
  return feed::SetAudio(__func__, RecorderOf(record), std::nullopt, encoderType, encoderFormat,
                        {channels, bits, sampleRate}, std::nullopt);
}

uint32_t ORVA_GET_AUDIO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t* encoderType, uint32_t* encoderFormat,
                                              uint32_t* channels, uint32_t* bits, uint32_t* sampleRate) {
  return feed::GetAudio(__func__, RecorderOf(record), std::nullopt, encoderType, encoderFormat, channels, bits,
                        sampleRate, std::nullopt);
}

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t encoderType, uint32_t encoderFormat,
                                                 uint32_t channels, uint32_t bits, uint32_t sampleRate,
                                                 uint32_t bitRate) {
  return feed::SetAudio(__func__, RecorderOf(record), std::nullopt, encoderType, encoderFormat,
                        {channels, bits, sampleRate}, bitRate);
}

uint32_t ORVA_GET_AUDIO_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t* encoderType, uint32_t* encoderFormat,
                                                 uint32_t* channels, uint32_t* bits, uint32_t* sampleRate,
                                                 uint32_t* bitRate) {
  return feed::GetAudio(__func__, RecorderOf(record), std::nullopt, encoderType, encoderFormat, channels, bits,
                        sampleRate, bitRate);
}

uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t tracks, uint32_t encoderType,
                                                    uint32_t encoderFormat, uint32_t channels, uint32_t bits,
                                                    uint32_t sampleRate, uint32_t bitRate) {
  return feed::SetAudio(__func__, RecorderOf(record), tracks, encoderType, encoderFormat, {channels, bits, sampleRate},
                        bitRate);
}

uint32_t ORVA_GET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t* tracks, uint32_t* encoderType,
                                                    uint32_t* encoderFormat, uint32_t* channels, uint32_t* bits,
                                                    uint32_t* sampleRate, uint32_t* bitRate) {
  return feed::GetAudio(__func__, RecorderOf(record), tracks, encoderType, encoderFormat, channels, bits, sampleRate,
                        bitRate);
}

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_SOUND_RENDERER(uint32_t record, uint32_t renderer) {
  return feed::SetSoundRenderer(__func__, RecorderOf(record), renderer);
}

uint32_t ORVA_GET_AUDIO_SHARE_RECORD_SOUND_RENDERER(uint32_t record, uint32_t* renderer) {
  return feed::GetSoundRenderer(__func__, RecorderOf(record), renderer);
}

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_VOLUME(uint32_t record, int32_t volume) {
  return feed::SetVolume(RecorderOf(record), volume);
}

uint32_t ORVA_GET_AUDIO_SHARE_RECORD_VOLUME(uint32_t record, int32_t* volume) {
  return feed::GetVolume(RecorderOf(record), volume);
}

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_NOISE_REMOVAL(uint32_t record, uint32_t isOn) {
  return feed::SetNoiseRemoval(RecorderOf(record), isOn);
}

uint32_t ORVA_GET_AUDIO_SHARE_RECORD_NOISE_REMOVAL(uint32_t record, uint32_t* isOn) {
  return feed::GetNoiseRemoval(RecorderOf(record), isOn);
}
