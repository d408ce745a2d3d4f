// The audio properties of a recorder.
#include "recording/pool.h"

using namespace orva;

namespace {

// What all three getters return. The caller has checked the pointers.
AudioProperties HandOut(const CAVShareRecorder& recorder, uint32_t* encoderType, uint32_t* encoderFormat,
                        uint32_t* channels, uint32_t* bits, uint32_t* sampleRate) {
  const AudioProperties audio = recorder.GetAudioMxProperty();
  *encoderType = ORVA_ENCODER_SOFTWARE;
  *encoderFormat = audio.encoderFormat;
  *channels = audio.format.channels;
  *bits = audio.format.bitsPerSample;
  *sampleRate = audio.format.sampleRate;
  return audio;
}

} // namespace

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t encoderType, uint32_t encoderFormat,
                                              uint32_t channels, uint32_t bits, uint32_t sampleRate) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY( %d, %d, %d, %d, %d, %d )", record, encoderType, encoderFormat,
             channels, bits, sampleRate);
    return recorder.SetAudioMxProperty({1, encoderFormat, Keep, {channels, bits, sampleRate}});
  });
}

uint32_t ORVA_GET_AUDIO_SHARE_RECORD_PROPERTY(uint32_t record, uint32_t* encoderType, uint32_t* encoderFormat,
                                              uint32_t* channels, uint32_t* bits, uint32_t* sampleRate) {
  if (!encoderType || !encoderFormat || !channels || !bits || !sampleRate) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    HandOut(recorder, encoderType, encoderFormat, channels, bits, sampleRate);
    WriteLog("ORVA_GET_AUDIO_SHARE_RECORD_PROPERTY( %d, %d, %d, %d, %d, %d )", record, *encoderType, *encoderFormat,
             *channels, *bits, *sampleRate);
  });
}

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t encoderType, uint32_t encoderFormat,
                                                 uint32_t channels, uint32_t bits, uint32_t sampleRate,
                                                 uint32_t bitRate) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY_EX( %d, %d, %d, %d, %d, %d, %d )", record, encoderType,
             encoderFormat, channels, bits, sampleRate, bitRate);
    return recorder.SetAudioMxProperty({1, encoderFormat, bitRate, {channels, bits, sampleRate}});
  });
}

uint32_t ORVA_GET_AUDIO_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t* encoderType, uint32_t* encoderFormat,
                                                 uint32_t* channels, uint32_t* bits, uint32_t* sampleRate,
                                                 uint32_t* bitRate) {
  if (!encoderType || !encoderFormat || !channels || !bits || !sampleRate || !bitRate) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    *bitRate = HandOut(recorder, encoderType, encoderFormat, channels, bits, sampleRate).bitRate;
    WriteLog("ORVA_GET_AUDIO_SHARE_RECORD_PROPERTY_EX( %d, %d, %d, %d, %d, %d, %d )", record, *encoderType,
             *encoderFormat, *channels, *bits, *sampleRate, *bitRate);
  });
}

uint32_t ORVA_SET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t tracks, uint32_t encoderType,
                                                    uint32_t encoderFormat, uint32_t channels, uint32_t bits,
                                                    uint32_t sampleRate, uint32_t bitRate) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("ORVA_SET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX( %d, %d, %d, %d, %d, %d, %d, %d )", record, tracks,
             encoderType, encoderFormat, channels, bits, sampleRate, bitRate);
    return recorder.SetAudioMxProperty({tracks, encoderFormat, bitRate, {channels, bits, sampleRate}});
  });
}

uint32_t ORVA_GET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(uint32_t record, uint32_t* tracks, uint32_t* encoderType,
                                                    uint32_t* encoderFormat, uint32_t* channels, uint32_t* bits,
                                                    uint32_t* sampleRate, uint32_t* bitRate) {
  if (!tracks || !encoderType || !encoderFormat || !channels || !bits || !sampleRate || !bitRate)
    return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    const AudioProperties audio = HandOut(recorder, encoderType, encoderFormat, channels, bits, sampleRate);
    *tracks = audio.tracks;
    *bitRate = audio.bitRate;
    WriteLog("ORVA_GET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX( %d, %d, %d, %d, %d, %d, %d, %d )", record, *tracks,
             *encoderType, *encoderFormat, *channels, *bits, *sampleRate, *bitRate);
  });
}

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_SOUND_RENDERER(uint32_t record, uint32_t renderer) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    WriteLog("ORVA_SET_AUDIO_SHARE_RECORD_SOUND_RENDERER( %d, %d )", record, renderer);
    recorder.soundRenderer = renderer;
  });
}

uint32_t ORVA_GET_AUDIO_SHARE_RECORD_SOUND_RENDERER(uint32_t record, uint32_t* renderer) {
  if (!renderer) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) {
    *renderer = recorder.soundRenderer;
    WriteLog("ORVA_GET_AUDIO_SHARE_RECORD_SOUND_RENDERER( %d, %d )", record, *renderer);
  });
}

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_VOLUME(uint32_t record, int32_t volume) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) { recorder.SetAudioVolume(volume); });
}

uint32_t ORVA_GET_AUDIO_SHARE_RECORD_VOLUME(uint32_t record, int32_t* volume) {
  if (!volume) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) { *volume = recorder.GetAudioVolume(); });
}

uint32_t ORVA_SET_AUDIO_SHARE_RECORD_NOISE_REMOVAL(uint32_t record, uint32_t isOn) {
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) { recorder.noiseRemoval = isOn; });
}

uint32_t ORVA_GET_AUDIO_SHARE_RECORD_NOISE_REMOVAL(uint32_t record, uint32_t* isOn) {
  if (!isOn) return status::InvalidArgument;
  return Export(RecorderOf(record), [&](CAVShareRecorder& recorder) { *isOn = recorder.noiseRemoval; });
}
