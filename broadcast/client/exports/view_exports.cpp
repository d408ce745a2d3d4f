// These exports choose how a client's streams are shown and played.
#include "broadcast/client/share_receiver.h"
#include "core/api/view_family.h"
#include "include/orva/broadcast_client.h"
#include "include/orva/media.h"

using namespace orva;
using namespace orva::client;

namespace {

// It takes the place of the export's name in calls to the view functions. The exports for the
// sound renderer pass __func__ there instead.
constexpr const char* NoLog = nullptr;

// The failure is the status handed to StreamOf for its lookup. Picture and sound settings use the
// default, while the diagnosis exports ask for InvalidArgument, so hosts see different codes from
// the two groups.
Locator<DecodedView> ViewOf(void* client, uint32_t stream, Status failure = status::NotUsable) {
  return StreamOf(client, stream, failure).Member(&ClientStream::view);
}

// The lookup goes from the client to the stream, its view and then the settings. Both the
// picture's and the sound's settings are reached through it.
Locator<ViewSettings> SettingsOf(void* client, uint32_t stream) {
  return ViewOf(client, stream).Member(&DecodedView::settings);
}

Locator<Deinterlacing> DeinterlacingOf(void* client, uint32_t stream) {
  return ViewOf(client, stream).Member(&DecodedView::deinterlacing);
}

// The four picture setters share this so that each accepts ORVA_KEEP. That value succeeds without
// touching the settings, but only after they have been found, so a wrong client or stream is still
// reported.
Status SetAdjustment(void* client, uint32_t stream, PictureAdjustment which, uint32_t value) {
  return Export(SettingsOf(client, stream), [&](ViewSettings& settings) {
    return value == ORVA_KEEP ? status::Success : settings.SetAdjustment(which, value);
  });
}

} // namespace

uint32_t ORVA_GET_BROADCAST_CLIENT_OUTPUT_STREAMS(void* client, uint32_t stream, int32_t* videoId, int32_t* audioId,
                                                  uintptr_t* window, uint32_t* stretch, uint32_t* aspectRatio) {
  // The two ids are required because they are written and logged through the pointers directly.
  // The window's values go through Put.
  if (!AreSet(videoId, audioId)) return status::InvalidArgument;
  const auto target = StreamOf(client, stream);
  return Export(target, [&](ClientStream& output) {
    // The selection is fetched once, so that the ids and the window belong together even if
    // another thread selects anew meanwhile.
    const ClientStream::Selection selection = output.Selected();
    *videoId = selection.videoId;
    *audioId = selection.audioId;
    Put(window, selection.window.handle);
    Put(stretch, selection.window.stretch);
    Put(aspectRatio, selection.window.displayMode);
    // The line is written here, and not before Export as in the setter, because it shows the
    // results. The name is written out since __func__ would give "operator()" inside the lambda.
    target.Log("ORVA_GET_BROADCAST_CLIENT_OUTPUT_STREAMS", "%d, %d", *videoId, *audioId);
  });
}

uint32_t ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS(void* client, uint32_t stream, int32_t videoId, int32_t audioId,
                                                  uintptr_t window, uint32_t stretch, uint32_t aspectRatio) {
  const auto target = StreamOf(client, stream);
  target.Log(__func__, "%d, %d", videoId, audioId);
  return Export(target, [&](ClientStream& output) {
    // The ids and the window are passed as one selection, so a host that wants to change only the
    // video must also repeat the audio id and the window it wants to keep.
    return output.Select({videoId, audioId, {window, stretch, aspectRatio}});
  });
}

// ---- Video

uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_DEINTERLACE_TYPE(void* client, uint32_t stream, uint32_t* method) {
  // The method is separate from the switch that turns deinterlacing on; each has its own pair of
  // exports, and both act on the same Deinterlacing object.
  return view::GetDeinterlaceMethod(NoLog, DeinterlacingOf(client, stream), method);
}

uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_DEINTERLACE_TYPE(void* client, uint32_t stream, uint32_t method) {
  return view::SetDeinterlaceMethod(NoLog, DeinterlacingOf(client, stream), method);
}

uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_DEINTERLACE(void* client, uint32_t stream, uint32_t* on) {
  return view::GetDeinterlacing(NoLog, DeinterlacingOf(client, stream), on);
}

uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_DEINTERLACE(void* client, uint32_t stream, uint32_t on) {
  // This leaves the choice of method to the other setter and passes on only the switch.
  return view::SetDeinterlacing(NoLog, DeinterlacingOf(client, stream), on);
}

uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_REGION_DISPLAY(void* client, uint32_t stream, uint32_t* x, uint32_t* y,
                                                        uint32_t* width, uint32_t* height) {
  // The host's four pointers go to GetRegion directly, so one call fills in the whole region.
  return Export(SettingsOf(client, stream),
                [&](ViewSettings& settings) { return settings.GetRegion(x, y, width, height); });
}

uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_REGION_DISPLAY(void* client, uint32_t stream, uint32_t x, uint32_t y,
                                                        uint32_t width, uint32_t height) {
  // The region is passed as x, y, width and height, matched by position, in the order the getter
  // uses.
  return view::SetRegion(NoLog, SettingsOf(client, stream), {x, y, width, height});
}

uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_MIRROR(void* client, uint32_t stream, uint32_t* horizontal,
                                                uint32_t* vertical) {
  return view::GetMirror(NoLog, SettingsOf(client, stream), horizontal, vertical);
}

uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_MIRROR(void* client, uint32_t stream, uint32_t horizontal, uint32_t vertical) {
  // Both directions are set in one call, so a host that changes one must pass the other's present
  // value along.
  return view::SetMirror(NoLog, SettingsOf(client, stream), horizontal, vertical);
}

uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_ASPECT_RATIO(void* client, uint32_t stream, uint32_t* ratio) {
  if (!AreSet(ratio)) return status::InvalidArgument;
  // The ratio isn't among the view's settings. It is the displayMode of the selected window, the
  // same value that ORVA_GET_BROADCAST_CLIENT_OUTPUT_STREAMS reports.
  return Export(StreamOf(client, stream, status::NotUsable),
                [&](ClientStream& output) { *ratio = output.Selected().window.displayMode; });
}

uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_ASPECT_RATIO(void* client, uint32_t stream, uint32_t ratio) {
  // This changes the ratio through the stream, without a new selection, so the host needn't repeat
  // the ids and the window.
  return Export(StreamOf(client, stream, status::NotUsable),
                [&](ClientStream& output) { return output.SetAspectRatio(ratio); });
}

uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_BRIGHTNESS(void* client, uint32_t stream, uint32_t* value) {
  return view::GetAdjustment(NoLog, SettingsOf(client, stream), PictureAdjustment::Brightness, value);
}

uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_BRIGHTNESS(void* client, uint32_t stream, uint32_t value) {
  // The setters use the local helper and not a view function as the getters do, for the sake of
  // ORVA_KEEP.
  return SetAdjustment(client, stream, PictureAdjustment::Brightness, value);
}

uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_CONTRAST(void* client, uint32_t stream, uint32_t* value) {
  return view::GetAdjustment(NoLog, SettingsOf(client, stream), PictureAdjustment::Contrast, value);
}

uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_CONTRAST(void* client, uint32_t stream, uint32_t value) {
  return SetAdjustment(client, stream, PictureAdjustment::Contrast, value);
}

uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_HUE(void* client, uint32_t stream, uint32_t* value) {
  return view::GetAdjustment(NoLog, SettingsOf(client, stream), PictureAdjustment::Hue, value);
}

uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_HUE(void* client, uint32_t stream, uint32_t value) {
  return SetAdjustment(client, stream, PictureAdjustment::Hue, value);
}

uint32_t ORVA_GET_VIDEO_BROADCAST_CLIENT_SATURATION(void* client, uint32_t stream, uint32_t* value) {
  return view::GetAdjustment(NoLog, SettingsOf(client, stream), PictureAdjustment::Saturation, value);
}

uint32_t ORVA_SET_VIDEO_BROADCAST_CLIENT_SATURATION(void* client, uint32_t stream, uint32_t value) {
  return SetAdjustment(client, stream, PictureAdjustment::Saturation, value);
}

uint32_t ORVA_GET_VIDEO_3D_BROADCAST_CLIENT_DISPLAY_MODE(void* client, uint32_t reserved, uint32_t* layout,
                                                         uint32_t* swapEyes) {
  // Both pointers are written without a further check, so neither may be null.
  if (!AreSet(layout, swapEyes)) return status::InvalidArgument;
  // The stereo display belongs to the client as a whole, so no stream is looked up and the
  // reserved number is only logged.
  return Export(ClientOf(client), [&](CAVShareReceiver& receiver) {
    const CAVShareReceiver::StereoDisplay display = receiver.GetStereoDisplay();
    *layout = display.layout;
    *swapEyes = display.swapsEyes;
    WriteLog("ORVA_GET_VIDEO_3D_BROADCAST_CLIENT_DISPLAY_MODE( %08X, %d, %d, %d )", client, reserved, *layout,
             *swapEyes);
  });
}

uint32_t ORVA_SET_VIDEO_3D_BROADCAST_CLIENT_DISPLAY_MODE(void* client, uint32_t reserved, uint32_t layout,
                                                         uint32_t swapEyes) {
  const auto target = ClientOf(client);
  target.Log(__func__, "%d, %d, %d", reserved, layout, swapEyes);
  // The layout and the swap are both plain numbers matched by position, so their order here
  // matters. They replace the display's values together.
  return Export(target, [&](CAVShareReceiver& receiver) { return receiver.SetStereoDisplay({layout, swapEyes}); });
}

// ---- Audio

uint32_t ORVA_GET_AUDIO_BROADCAST_CLIENT_SOUND_RENDERER(void* client, uint32_t stream, uint32_t* number) {
  // The number of the sound output sits in the same settings as the picture's adjustments, so it
  // is found by the same lookup.
  return view::GetAudioOutput(__func__, SettingsOf(client, stream), number);
}

uint32_t ORVA_SET_AUDIO_BROADCAST_CLIENT_SOUND_RENDERER(void* client, uint32_t stream, uint32_t number) {
  return view::SetAudioOutput(__func__, SettingsOf(client, stream), number);
}

uint32_t ORVA_GET_AUDIO_BROADCAST_CLIENT_VOLUME(void* client, uint32_t stream, int32_t* volume) {
  return view::GetVolume(SettingsOf(client, stream), volume);
}

uint32_t ORVA_SET_AUDIO_BROADCAST_CLIENT_VOLUME(void* client, uint32_t stream, int32_t volume) {
  // The volume is signed, unlike the picture's adjustments, and goes to the settings without a
  // test for ORVA_KEEP.
  return view::SetVolume(SettingsOf(client, stream), volume);
}

// ---- Diagnosis

uint32_t ORVA_DIAGNOSE_VIDEO_BROADCAST_CLIENT_STREAM_STATUS(void* client, uint32_t stream, uint32_t* isStill,
                                                            uint32_t threshold) {
  return Export(ViewOf(client, stream, status::InvalidArgument), [&](DecodedView& view) {
    // DiagnoseVideoStill is given a place to write in any case. If the host passes null, the
    // answer lands in this variable and is dropped, while the diagnosis still runs with the given
    // threshold.
    uint32_t unread = 0;
    view.diagnostics.DiagnoseVideoStill(isStill ? isStill : &unread, threshold);
  });
}

uint32_t ORVA_DIAGNOSE_AUDIO_BROADCAST_CLIENT_STREAM_STATUS(void* client, uint32_t stream, double* leftDecibels,
                                                            double* rightDecibels) {
  return Export(ViewOf(client, stream, status::InvalidArgument), [&](DecodedView& view) {
    // Both sides start at this level, so one that DiagnoseAudio leaves unwritten is reported as
    // -100 decibels and not as a random number.
    constexpr double Silence = -100;
    double left = Silence, right = Silence;
    // The levels are collected in local variables first, so the diagnosis never sees the host's
    // pointers, and each side is handed out separately afterwards.
    view.DiagnoseAudio(&left, &right);
    Put(leftDecibels, left);
    Put(rightDecibels, right);
  });
}
