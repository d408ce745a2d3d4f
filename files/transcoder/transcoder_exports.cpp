/*
 * Turns the C calls of a host into calls on a CAVFileTranscoder. Creation opens the source,
 * describes it in the outputs and ends by adding the object to a handle table, where later calls
 * find it. The property exports share the templates Set and Get: a Form function ties fields of a
 * TranscoderVideo into a tuple, which Set assigns from the arguments and Get copies to the
 * outputs. The order of values therefore has to be the same in a Form, in its exports and in the
 * calls they make.
 */
#include "core/api/export.h"
#include "core/video_format.h"
#include "files/player/file_reader.h"
#include "files/transcoder/file_transcoder.h"
#include "include/orva/transcoder.h"

using namespace orva;

namespace {

Locator<CAVFileTranscoder> TranscoderOf(void* handle) { return Locate<CAVFileTranscoder>(handle); }

// These functions list the values that a pair of property exports takes, in the order of the arguments.
auto PlainForm(TranscoderVideo& video) {
  // The tuple holds references, so assigning to it writes into `video`. Values are matched by
  // position alone, with frameRate as the fifth of eleven. A wrong count doesn't compile, but two
  // uint32_t values in each other's places do, and would set the wrong fields.
  EncoderSettings& encoder = video.encoder;
  return std::tie(encoder.type, encoder.format, video.width, video.height, video.frameRate, encoder.mode,
                  encoder.quality, encoder.bitRate, encoder.gop, encoder.aspect[0], encoder.aspect[1]);
}

auto ExtendedForm(TranscoderVideo& video) {
  EncoderSettings& encoder = video.encoder;
  // With gpu in front, the positions differ from the plain form: type is second and frameRate
  // sixth of thirty.
  return std::tie(encoder.gpu, encoder.type, encoder.format, video.width, video.height, video.frameRate,
                  encoder.profile, encoder.level, encoder.entropy, encoder.complexity, encoder.mode, encoder.quality,
                  encoder.bitRate, encoder.gop, encoder.bFrames, encoder.interleave, encoder.slices, encoder.layers,
                  encoder.sceneCut, encoder.multiThread, encoder.rateControl[0], encoder.rateControl[1], encoder.qp[0],
                  encoder.qp[1], encoder.vbv[0], encoder.vbv[1], encoder.cbr, encoder.aspect[0], encoder.aspect[1],
                  video.scaleMode);
}

template <auto Form, class... Value>
Status Set(void* handle, Value... values) {
  return Export(TranscoderOf(handle), [&](CAVFileTranscoder& transcoder) {
    // The encoder settings start out as ones to keep, so those that a Form doesn't list, such as
    // bFrames in the plain one, aren't changed by the call.
    TranscoderVideo video = {KeepAllSettings()};
    Form(video) = std::tie(values...);
    return transcoder.SetVideoPropertyEx(video);
  });
}

template <auto Form, class... Value>
Status Get(void* handle, Value*... outputs) {
  return Export(TranscoderOf(handle), [&](CAVFileTranscoder& transcoder) {
    // This copy is taken under the lock of the transcoder, so the outputs fit together even while
    // another thread sets properties. It can't be const, because a Form takes a reference that can
    // be written through.
    TranscoderVideo video = transcoder.GetVideoPropertyEx();
    // Pointers and fields are walked in step: the first output gets the first field of the Form,
    // and so on to the last.
    std::apply([&](const Value&... values) { (Put(outputs, values), ...); }, Form(video));
  });
}

} // namespace

uint32_t ORVA_CREATE_FILE_TRANSCODER(const char* fileName, void** transcoder, uint32_t decoderType,
                                     uint32_t* videoFormat, uint32_t* width, uint32_t* height, double* frameRate,
                                     uint32_t* audioFormat, uint32_t* channels, uint32_t* bits, uint32_t* sampleRate,
                                     double* seconds, uint32_t* videoPackets, uint32_t* audioPackets,
                                     uint32_t* metadataPackets) {
  if (!AreSet(fileName, transcoder)) return status::InvalidArgument;
  return Export([&] {
    const auto created = std::make_shared<CAVFileTranscoder>();
    // The object has no handle in the table yet and `created` is its only owner, so a failure here
    // frees it and leaves the outputs untouched.
    if (const Status failure = created->Create(fileName, decoderType)) return failure;
    const FileTracks& source = created->Source();
    const FileDescription& formats = source.Description();
    Put(videoFormat, VideoFormatOf(formats.video.colorSpace));
    Put(width, formats.video.width);
    Put(height, formats.video.height);
    Put(frameRate, formats.video.frameRate);
    Put(audioFormat, formats.audioFormat);
    Put(channels, formats.audio.channels);
    Put(bits, formats.audio.bitsPerSample);
    Put(sampleRate, formats.audio.sampleRate);
    // To find a length may cost a pass through the file.
    if (seconds) *seconds = TicksToSeconds(source.Length(MediaLength::Duration));
    // Each count is only asked for when the host wants it, so a null pointer saves the search. The
    // result is cut to 32 bits.
    if (videoPackets) *videoPackets = uint32_t(source.Length(MediaLength::VideoPackets));
    if (audioPackets) *audioPackets = uint32_t(source.Length(MediaLength::AudioPackets));
    if (metadataPackets) *metadataPackets = uint32_t(source.Length(MediaLength::MetadataPackets));
    *transcoder = Handles<CAVFileTranscoder>().Add(created);
    return Logged(status::Success, "ORVA_CREATE_FILE_TRANSCODER( %s, %08X )", fileName, *transcoder);
  });
}

uint32_t ORVA_DESTROY_FILE_TRANSCODER(void* transcoder) {
  // Destroy asks a run in progress to stop, so the call to ORVA_START_FILE_TRANSCODER may still be
  // busy with its current frame.
  return LoggedExport(__func__, Withdraw<CAVFileTranscoder>(transcoder), &CAVFileTranscoder::Destroy);
}

uint32_t ORVA_SET_VIDEO_FILE_TRANSCODER_PROPERTY(void* transcoder, uint32_t encoderType, uint32_t encoderFormat,
                                                 uint32_t width, uint32_t height, double frameRate, uint32_t mode,
                                                 uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t aspectX,
                                                 uint32_t aspectY) {
  return Set<PlainForm>(transcoder, encoderType, encoderFormat, width, height, frameRate, mode, quality, bitRate, gop,
                        aspectX, aspectY);
}

uint32_t ORVA_GET_VIDEO_FILE_TRANSCODER_PROPERTY(void* transcoder, uint32_t* encoderType, uint32_t* encoderFormat,
                                                 uint32_t* width, uint32_t* height, double* frameRate, uint32_t* mode,
                                                 uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* aspectX,
                                                 uint32_t* aspectY) {
  return Get<PlainForm>(transcoder, encoderType, encoderFormat, width, height, frameRate, mode, quality, bitRate, gop,
                        aspectX, aspectY);
}

uint32_t ORVA_SET_VIDEO_FILE_TRANSCODER_PROPERTY_EX(
    void* transcoder, uint32_t gpu, uint32_t encoderType, uint32_t encoderFormat, uint32_t width, uint32_t height,
    double frameRate, uint32_t profile, uint32_t level, uint32_t entropy, uint32_t complexity, uint32_t mode,
    uint32_t quality, uint32_t bitRate, uint32_t gop, uint32_t bFrames, uint32_t interleave, uint32_t slices,
    uint32_t layers, uint32_t sceneCut, uint32_t multiThread, uint32_t rateControl1, uint32_t rateControl2,
    uint32_t qp1, uint32_t qp2, uint32_t vbv1, uint32_t vbv2, uint32_t cbr, uint32_t aspectX, uint32_t aspectY,
    uint32_t scaleMode) {
  return Set<ExtendedForm>(transcoder, gpu, encoderType, encoderFormat, width, height, frameRate, profile, level,
                           entropy, complexity, mode, quality, bitRate, gop, bFrames, interleave, slices, layers,
                           sceneCut, multiThread, rateControl1, rateControl2, qp1, qp2, vbv1, vbv2, cbr, aspectX,
                           aspectY, scaleMode);
}

uint32_t ORVA_GET_VIDEO_FILE_TRANSCODER_PROPERTY_EX(
    void* transcoder, uint32_t* gpu, uint32_t* encoderType, uint32_t* encoderFormat, uint32_t* width, uint32_t* height,
    double* frameRate, uint32_t* profile, uint32_t* level, uint32_t* entropy, uint32_t* complexity, uint32_t* mode,
    uint32_t* quality, uint32_t* bitRate, uint32_t* gop, uint32_t* bFrames, uint32_t* interleave, uint32_t* slices,
    uint32_t* layers, uint32_t* sceneCut, uint32_t* multiThread, uint32_t* rateControl1, uint32_t* rateControl2,
    uint32_t* qp1, uint32_t* qp2, uint32_t* vbv1, uint32_t* vbv2, uint32_t* cbr, uint32_t* aspectX, uint32_t* aspectY,
    uint32_t* scaleMode) {
  return Get<ExtendedForm>(transcoder, gpu, encoderType, encoderFormat, width, height, frameRate, profile, level,
                           entropy, complexity, mode, quality, bitRate, gop, bFrames, interleave, slices, layers,
                           sceneCut, multiThread, rateControl1, rateControl2, qp1, qp2, vbv1, vbv2, cbr, aspectX,
                           aspectY, scaleMode);
}

uint32_t ORVA_REGISTER_FILE_TRANSCODER_CALLBACK(void* transcoder, ORVA_FILE_TRANSCODER_CALLBACK callback, void* user) {
  return Export(TranscoderOf(transcoder), [&](CAVFileTranscoder& object) {
    WriteLog("ORVA_REGISTER_FILE_TRANSCODER_CALLBACK( %08X, %08X, %08X )", transcoder, callback, user);
    // Run reports 0 before it opens the output, so a host that wants this report too has to
    // register before it starts the run.
    object.progressCallback.Set(callback, user);
  });
}

uint32_t ORVA_START_FILE_TRANSCODER(void* transcoder, const char* outputName) {
  // Start takes a std::string, which can't be made from a null pointer, so the name is checked
  // first.
  if (!AreSet(outputName)) return status::InvalidArgument;
  return LoggedExport(__func__, TranscoderOf(transcoder),
                      [&](CAVFileTranscoder& object) { return object.Start(outputName); });
}

uint32_t ORVA_STOP_FILE_TRANSCODER(void* transcoder) {
  // This only leaves a request. The call that started the run lasts until the run ends, so the
  // stop has to arrive while that call is still busy; it then returns a failure, unless the last
  // frame was already encoded.
  return LoggedExport(__func__, TranscoderOf(transcoder), &CAVFileTranscoder::Stop);
}
