// These exports concern the library as a whole: its log, configuration, version, capabilities and device lists.
#include "core/api/export.h"
#include "core/encoder.h"
#include "core/runtime/configuration.h"
#include "engine/api/capture.h"
#include "engine/api/codec.h"
#include "include/orva/system.h"

#include <cstring>

using namespace orva;

uint32_t ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(ORVA_DEBUG_FUNCTION receiver) {
  SetLogReceiver(receiver);
  return status::Success;
}

uint32_t ORVA_SET_SYSTEM_DEBUG_LEVEL(uint32_t level) {
  return Export([&] {
    // The level is set first, so that the line which reports it already falls under the new level.
    SetDebugLevel(level);
    WriteLog("ORVA_SET_SYSTEM_DEBUG_LEVEL( %08X )", level);
    return status::Success;
  });
}

uint32_t ORVA_SET_SYSTEM_CONFIGURATION(int32_t followsConsole, int32_t capturesVideo, int32_t capturesAudio,
                                       int32_t opensMainStream, int32_t opensSecondStream, int32_t noSignalPollTime,
                                       int32_t usesDatabase, const char* databasePath, int32_t reservedBs,
                                       int32_t prefersNewRenderer, int32_t usesWallClock, int32_t reservedFr,
                                       int32_t networkVariant, const char* playlistDirectory, const char* playlistName,
                                       int32_t reservedCr, int32_t waitsAfterCreate, int32_t reservedVr,
                                       int32_t reservedVm, int32_t reservedSg, int32_t signalPollTime,
                                       int32_t usesSoftMatting, int32_t reservedSn, int32_t /*reserved1*/,
                                       int32_t /*reserved2*/) {
  return Export([&] {
    configuration.followsConsole = followsConsole;
    configuration.capturesVideo = capturesVideo;
    configuration.capturesAudio = capturesAudio;
    configuration.opensMainStream = opensMainStream;
    configuration.opensSecondStream = opensSecondStream;
    configuration.noSignalPollTime = noSignalPollTime;
    // The database opens only if this is exactly 1. The services read it when their first user
    // arrives or when a query needs the database, so a later change doesn't close a database that
    // is already open.
    configuration.usesDatabase = usesDatabase;
    configuration.prefersNewRenderer = prefersNewRenderer;
    configuration.usesWallClock = usesWallClock;
    configuration.networkVariant = networkVariant;
    configuration.waitsAfterCreate = waitsAfterCreate;
    configuration.signalPollTime = signalPollTime;
    configuration.usesSoftMatting = usesSoftMatting;
    configuration.SetTexts(databasePath, playlistDirectory, playlistName);
    // The arguments match the labels by position alone, so a new one must go to the same place in
    // both lists. The line isn't a full record: networkVariant and the three texts are stored but
    // not logged, while the reserved values that it shows are logged but not stored.
    WriteLog(
        "ORVA_SET_SYSTEM_CONFIGURATION( MU:%d, VP:%d, AP:%d, ME:%d, SE:%d, TO:%d, JU:%d, BS:%d, EV:%d, ST:%d, FR:%d, "
        "CR:%d, VB:%d, VR:%d, VM:%d, SG:%d, SD:%d, KY:%d, SN:%d )",
        followsConsole, capturesVideo, capturesAudio, opensMainStream, opensSecondStream, noSignalPollTime,
        usesDatabase, reservedBs, prefersNewRenderer, usesWallClock, reservedFr, reservedCr, waitsAfterCreate,
        reservedVr, reservedVm, reservedSg, signalPollTime, usesSoftMatting, reservedSn);
  });
}

uint32_t ORVA_GET_VERSION(uint32_t* first, uint32_t* second) {
  return Export([&] {
    constexpr uint32_t build = 203, revision = 3;
    // Either pointer may be null for a host that wants just one of the numbers. The log shows both
    // in any case, as 203.3.
    if (first) *first = build;
    if (second) *second = revision;
    WriteLog("ORVA_GET_VERSION( %d.%d )", build, revision);
    return status::Success;
  });
}

namespace {

// Which codec runs on which vendor's hardware, and what the engine is asked for to find out.
struct Capability {
  EncoderType vendor;
  uint32_t codec;
  // These are the values that the engine is asked about, and they needn't name the row's own
  // codec: H265 on Intel is asked for as IntelH264.
  uint32_t encoder, decoder; // hardware::..., or None
};
// Marks a direction that the vendor doesn't offer for this codec. QueryCapability skips such a
// row, so this value never reaches the engine.
constexpr uint32_t None = 0xFFFFFFFF;
// A pair of vendor and codec without a row is reported as not supported, and the engine isn't
// asked. A new codec therefore needs a row here before either query can succeed for it.
constexpr Capability capabilities[] = {
    {EncoderType::Intel, video::H264, hardware::IntelH264, hardware::IntelH264},
    {EncoderType::Intel, video::Mpeg2, hardware::IntelH264, hardware::IntelH264},
    {EncoderType::Intel, video::H264Stereo, hardware::IntelH264, hardware::IntelH264},
    {EncoderType::Intel, video::H264Vc, hardware::IntelH264, hardware::IntelH264},
    {EncoderType::Intel, video::H265, hardware::IntelH264, hardware::IntelH264},
    {EncoderType::NvidiaCuda, video::H264, hardware::CudaH264, hardware::CudaH264},
    {EncoderType::NvidiaCuda, video::H265, None, hardware::CudaH264},
    {EncoderType::NvidiaNvEnc, video::H264, hardware::NvEncH264, hardware::CudaH264},
    {EncoderType::NvidiaNvEnc, video::H265, hardware::NvEncH265, hardware::CudaH264},
    {EncoderType::NvidiaNvEnc, video::Av1, hardware::NvidiaAv1, hardware::NvidiaAv1},
    {EncoderType::Amd, video::H264, hardware::AmdH264, hardware::AmdH264},
    {EncoderType::Amd, video::H265, hardware::AmdH265, hardware::AmdH265},
    {EncoderType::Amd, video::Av1, hardware::AmdAv1, hardware::AmdAv1},
};

// `question` selects the encoder or the decoder column, so that both exports share one search.
// Software has no rows: it is answered first, the same way for both directions and without a look
// at the card.
Status QueryCapability(uint32_t card, uint32_t vendor, uint32_t codec, uint32_t Capability::*question) {
  if (vendor == uint32_t(EncoderType::Software)) return codec == video::H264 ? status::Success : status::NotSupported;
  for (const Capability& capability : capabilities) {
    // The host's vendor number is compared as a plain number, so an unknown one just matches no
    // row. The first row that fits decides, and later rows aren't tried if the engine says no.
    // NvidiaNvEnc with H265 asks for NvEncH265 as an encoder, but for CudaH264 as a decoder.
    if (uint32_t(capability.vendor) != vendor || capability.codec != codec || capability.*question == None) continue;
    const bool isSupported = LUMSDK_CODEC_IS_HARDWARE_ACCELERATION_SUPPORT(card, capability.*question);
    return isSupported ? status::Success : status::NotSupported;
  }
  return status::NotSupported;
}

} // namespace

uint32_t ORVA_QUERY_ENCODER_TYPE_CAP(uint32_t card, uint32_t vendor, uint32_t codec, uint32_t /*reserved*/) {
  return Export([&] {
    // The answer can differ from the decoder's for the same pair. For NvidiaCuda with H265 the
    // encoder column holds None, so this query fails without the engine, while the decoder query
    // asks it for CudaH264.
    const Status result = QueryCapability(card, vendor, codec, &Capability::encoder);
    WriteLog("ORVA_QUERY_ENCODER_TYPE_CAP( %d, %d, %d, %08X )", card, vendor, codec, result);
    return result;
  });
}

uint32_t ORVA_QUERY_DECODER_TYPE_CAP(uint32_t card, uint32_t vendor, uint32_t codec, uint32_t /*reserved*/) {
  return Export([&] {
    const Status result = QueryCapability(card, vendor, codec, &Capability::decoder);
    WriteLog("ORVA_QUERY_DECODER_TYPE_CAP( %d, %d, %d, %08X )", card, vendor, codec, result);
    return result;
  });
}

uint32_t ORVA_QUERY_ENCODER_STATUS(uint32_t card, uint32_t vendor, uint32_t* count) {
  return Export([&] {
    // This relies on the order of EncoderType: the vendors from Amd to NvidiaNvEnc must stay next
    // to each other. Only for them must the card be below MaxGpus; for another vendor any card
    // number is accepted.
    const bool countsByCard = vendor >= uint32_t(EncoderType::Amd) && vendor <= uint32_t(EncoderType::NvidiaNvEnc);
    if (!AreSet(count) || (countsByCard && !IsBelow("card", card, MaxGpus))) return status::InvalidArgument;
    *count = EncodersInUse(EncoderType(vendor), card);
    WriteLog("ORVA_QUERY_ENCODER_STATUS( %d, %d, %08X )", card, vendor, *count);
    return status::Success;
  });
}

uint32_t ORVA_DEVICE_ENUMERATION(const char** videoDevices, uint32_t* videoCount, const char** audioDevices,
                                 uint32_t* audioCount, const char** encoderDevices, uint32_t* encoderCount,
                                 const char** otherDevices, uint32_t* otherCount, uint32_t mode) {
  return Export([&] {
    if (!IsInRange("mode", mode, 0, 1)) return status::InvalidArgument;
    // Mode 1 takes the device enumeration and mode 0 the one by name. Both engine functions have
    // the same signature, so one call serves for either. The range check comes first, because any
    // other nonzero mode would pass for 1 here.
    const auto enumerate = mode ? LUMSDK_CAPTURE_DEVICE_ENUMERATION : LUMSDK_CAPTURE_DEVICE_NAME_ENUMERATION;
    const int result = enumerate(videoDevices, videoCount, audioDevices, audioCount, encoderDevices, encoderCount,
                                 otherDevices, otherCount);
    // A count that the host left null is logged as 0. The counts are read after the call, since
    // the engine fills them in.
    const auto read = [](const uint32_t* value) { return value ? *value : 0; };
    WriteLog("ORVA_DEVICE_ENUMERATION( %d, %d, %d, %d, %08X )", read(videoCount), read(audioCount), read(encoderCount),
             read(otherCount), mode);
    return SuccessIf(result, "the devices could not be listed");
  });
}

uint32_t ORVA_GET_DEVICE_ENUMERATION_ITEM_INFO(uint32_t index, const void* table, uint32_t* high, uint32_t* low) {
  return Export([&] {
    if (!AreSet(table)) return status::InvalidArgument;
    uint64_t entry;
    // The table is a row of 8-byte entries, so index 3 starts at byte 24. The copy is bytewise
    // because the host's pointer needn't be aligned for a uint64_t, and the index is widened
    // before it is multiplied.
    std::memcpy(&entry, static_cast<const uint8_t*>(table) + size_t(index) * sizeof entry, sizeof entry);
    // An entry of 0x0000000A00000014 gives 10 as the high half and 20 as the low one. Either
    // pointer may be null.
    if (high) *high = uint32_t(entry >> 32);
    if (low) *low = uint32_t(entry);
    // Two halves of eight digits each, printed without a gap, read as the one 16-digit entry.
    WriteLog("ORVA_GET_DEVICE_ENUMERATION_ITEM_INFO( %d, %08X%08X )", index, uint32_t(entry >> 32), uint32_t(entry));
    return status::Success;
  });
}

// Both values are ignored, and the call succeeds whatever they are.
uint32_t ORVA_SET_DEFAULT_CUSTOM_DEVICE(uint32_t /*reserved1*/, uint32_t /*reserved2*/) { return status::Success; }
