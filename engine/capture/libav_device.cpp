#include "engine/capture/libav_device.h"

#include "companions/log.h"
#include "platform/loaded_library.h"

extern "C" {
#include <libavdevice/avdevice.h>
#include <libavformat/avformat.h>
}

namespace orva {
namespace {

// libavdevice brings libavfilter, OpenGL, SDL and more: a third of the memory and nearly half of the time that loading
// Orva would take. So only a host that opens a camera or a sound card loads it. It stays, since libavformat keeps
// pointers to its device classes.
bool RegisterDeviceClasses() {
  constexpr const char* Name = "libavdevice.so." AV_STRINGIFY(LIBAVDEVICE_VERSION_MAJOR);
  static const auto* const library = new platform::LoadedLibrary(Name);
  const auto registerAll = reinterpret_cast<decltype(&avdevice_register_all)>(library->Find("avdevice_register_all"));
  if (registerAll) registerAll();
  return registerAll != nullptr;
}

} // namespace

bool LibavDevice::Open(const char* kind, const std::string& device, const Options& options) {
  static const bool isRegistered = RegisterDeviceClasses();
  if (!isRegistered) CompanionLog("Capture( %s, %s ): libavdevice is not installed", kind, device.c_str());
  Close();
  const AVInputFormat* deviceClass = av_find_input_format(kind);
  int error = AVERROR_DEMUXER_NOT_FOUND;
  if (deviceClass && (input = avformat_alloc_context())) {
    AVDictionary* list = nullptr;
    for (const auto& [name, value] : options) av_dict_set(&list, name, value.c_str(), 0);
    input->flags |= AVFMT_FLAG_NONBLOCK;
    error = avformat_open_input(&input, device.c_str(), deviceClass, &list);
    av_dict_free(&list);
  }
  if (error >= 0) error = OpenDecoder();
  if (error >= 0) return true;
  CompanionLog("Capture( %s, %s ) FAIL!! %s", kind, device.c_str(), LibavErrorText(error).c_str());
  Close();
  return false;
}

int LibavDevice::OpenDecoder() {
  const AVCodecParameters* parameters = input->nb_streams ? input->streams[0]->codecpar : nullptr;
  const AVCodec* codec = parameters ? avcodec_find_decoder(parameters->codec_id) : nullptr;
  if (!codec) return AVERROR_DECODER_NOT_FOUND;
  decoder = Own(avcodec_alloc_context3(codec));
  decoder->thread_count = 1; // threads would hold frames back
  const int error = avcodec_parameters_to_context(decoder.get(), parameters);
  return error < 0 ? error : avcodec_open2(decoder.get(), codec, nullptr);
}

void LibavDevice::Close() {
  av_frame_unref(frame.get()); // may lie in memory of the device
  decoder.reset();
  avformat_close_input(&input);
}

const AVFrame* LibavDevice::Read() {
  av_frame_unref(frame.get());
  const int error = av_read_frame(input, packet.get());
  if (error == AVERROR(EAGAIN)) return nullptr;
  if (error < 0) {
    CompanionLog("Capture( %s ) HAS GONE: %s", input->iformat->name, LibavErrorText(error).c_str());
    Close();
    return nullptr;
  }
  // One damaged frame of a camera is no reason to start the device again; an empty one would end the decoder.
  const bool isTaken = packet->size && avcodec_send_packet(decoder.get(), packet.get()) >= 0;
  av_packet_unref(packet.get());
  return isTaken && avcodec_receive_frame(decoder.get(), frame.get()) >= 0 ? frame.get() : nullptr;
}

} // namespace orva
