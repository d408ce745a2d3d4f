// These exports set how a player shows its video and plays its audio, and take snapshots.
#include "core/api/snapshot_family.h"
#include "core/api/view_family.h"
#include "files/player/file_reader.h"
#include "include/orva/media.h"
#include "include/orva/player.h"

using namespace orva;

namespace {

// Exports that pass this give the view:: function no name to log under, where others pass
// __func__.
constexpr const char* NoLogLine = nullptr;

// Each step narrows a locator, from the player to its view and from there to one part of the view,
// so that a shared view:: function gets just the part it works on.
Locator<DecodedView> ViewOf(void* file) { return PlayerOf(file).Member(&CAVFileReader::View); }
view::Target SettingsOf(void* file) { return ViewOf(file).Member(&DecodedView::settings); }
Locator<Deinterlacing> DeinterlacingOf(void* file) { return ViewOf(file).Member(&DecodedView::deinterlacing); }

} // namespace

// ---- Video

uint32_t ORVA_GET_VIDEO_FILE_DEINTERLACE(void* file, uint32_t* on) {
  return view::GetDeinterlacing(__func__, DeinterlacingOf(file), on);
}

uint32_t ORVA_SET_VIDEO_FILE_DEINTERLACE(void* file, uint32_t on) {
  // The getter reads the one view that View gives, but a change is handed to ChangeViews as a
  // function of a view. The player decides which views it is applied to, so the lambda must not
  // count on running exactly once.
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    player.ChangeViews([&](DecodedView& view) { view.deinterlacing.SetEnabled(on); });
    // Inside a lambda __func__ would be the lambda's operator(), so the name of the export is
    // spelled out. The lambda returns nothing, which leaves the status to Export.
    WriteLog("ORVA_SET_VIDEO_FILE_DEINTERLACE( %08X, %d )", file, on);
  });
}

uint32_t ORVA_GET_VIDEO_FILE_DEINTERLACE_TYPE(void* file, uint32_t* method) {
  return view::GetDeinterlaceMethod(__func__, DeinterlacingOf(file), method);
}

uint32_t ORVA_SET_VIDEO_FILE_DEINTERLACE_TYPE(void* file, uint32_t method) {
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    player.ChangeViews([&](DecodedView& view) { view.deinterlacing.SetMethod(method); });
    WriteLog("ORVA_SET_VIDEO_FILE_DEINTERLACE_TYPE( %08X, %d )", file, method);
  });
}

uint32_t ORVA_GET_VIDEO_FILE_REGION_DISPLAY(void* file, uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height) {
  return view::GetRegion(__func__, SettingsOf(file), x, y, width, height);
}

uint32_t ORVA_SET_VIDEO_FILE_REGION_DISPLAY(void* file, uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
  return view::SetRegion(__func__, SettingsOf(file), {x, y, width, height});
}

uint32_t ORVA_GET_VIDEO_FILE_MIRROR(void* file, uint32_t* horizontal, uint32_t* vertical) {
  return view::GetMirror(NoLogLine, SettingsOf(file), horizontal, vertical);
}

uint32_t ORVA_SET_VIDEO_FILE_MIRROR(void* file, uint32_t horizontal, uint32_t vertical) {
  return view::SetMirror(NoLogLine, SettingsOf(file), horizontal, vertical);
}

uint32_t ORVA_GET_VIDEO_FILE_ASPECT_RATIO(void* file, uint32_t* ratio) {
  return view::GetAspectRatio(NoLogLine, SettingsOf(file), ratio);
}

uint32_t ORVA_SET_VIDEO_FILE_ASPECT_RATIO(void* file, uint32_t ratio) {
  return view::SetAspectRatio(NoLogLine, SettingsOf(file), ratio);
}

uint32_t ORVA_GET_VIDEO_FILE_BRIGHTNESS(void* file, uint32_t* value) {
  // The picture adjustments share one getter and one setter, told apart by the PictureAdjustment
  // value alone. Both exports of a pair have to pass the same one, or the host would read back
  // another adjustment than it set.
  return view::GetAdjustment(NoLogLine, SettingsOf(file), PictureAdjustment::Brightness, value);
}

uint32_t ORVA_SET_VIDEO_FILE_BRIGHTNESS(void* file, uint32_t value) {
  return view::SetAdjustment(NoLogLine, SettingsOf(file), PictureAdjustment::Brightness, value);
}

uint32_t ORVA_GET_VIDEO_FILE_CONTRAST(void* file, uint32_t* value) {
  return view::GetAdjustment(NoLogLine, SettingsOf(file), PictureAdjustment::Contrast, value);
}

uint32_t ORVA_SET_VIDEO_FILE_CONTRAST(void* file, uint32_t value) {
  return view::SetAdjustment(NoLogLine, SettingsOf(file), PictureAdjustment::Contrast, value);
}

uint32_t ORVA_GET_VIDEO_FILE_HUE(void* file, uint32_t* value) {
  return view::GetAdjustment(NoLogLine, SettingsOf(file), PictureAdjustment::Hue, value);
}

uint32_t ORVA_SET_VIDEO_FILE_HUE(void* file, uint32_t value) {
  return view::SetAdjustment(NoLogLine, SettingsOf(file), PictureAdjustment::Hue, value);
}

uint32_t ORVA_GET_VIDEO_FILE_SATURATION(void* file, uint32_t* value) {
  return view::GetAdjustment(NoLogLine, SettingsOf(file), PictureAdjustment::Saturation, value);
}

uint32_t ORVA_SET_VIDEO_FILE_SATURATION(void* file, uint32_t value) {
  return view::SetAdjustment(NoLogLine, SettingsOf(file), PictureAdjustment::Saturation, value);
}

uint32_t ORVA_GET_VIDEO_3D_FILE_DISPLAY_MODE(void* file, uint32_t* layout, uint32_t* swapEyes) {
  // Both outputs are written below without another test, so both must be given. This comes before
  // the handle is looked up: a null output gives InvalidArgument whatever the handle is.
  if (!AreSet(layout, swapEyes)) return status::InvalidArgument;
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    // One call fetches the layout and the order of the eyes together, so the two outputs describe
    // the same mode.
    const PlayerStereoMode mode = player.GetStereoMode();
    *layout = mode.layout;
    *swapEyes = mode.swapsEyes;
    WriteLog("ORVA_GET_VIDEO_3D_FILE_DISPLAY_MODE( %08X, %d, %d )", file, *layout, *swapEyes);
  });
}

uint32_t ORVA_SET_VIDEO_3D_FILE_DISPLAY_MODE(void* file, uint32_t layout, uint32_t swapEyes) {
  if (!IsInRange("layout", layout, 0, ORVA_STEREO_RIGHT_ONLY)) return status::InvalidArgument;
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    // This is written before the attempt, so it also appears for a mode that SetStereoMode
    // refuses. The status of that call is what the lambda hands to Export.
    WriteLog("ORVA_SET_VIDEO_3D_FILE_DISPLAY_MODE( %08X, %d, %d )", file, layout, swapEyes);
    return player.SetStereoMode({layout, swapEyes});
  });
}

// ---- Audio

uint32_t ORVA_GET_AUDIO_FILE_SOUND_RENDERER(void* file, uint32_t* number) {
  return view::GetAudioOutput(NoLogLine, SettingsOf(file), number);
}

uint32_t ORVA_SET_AUDIO_FILE_SOUND_RENDERER(void* file, uint32_t number) {
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    // The output only changes while the source isn't running. Otherwise the number is dropped, and
    // since the lambda returns nothing either way, the host gets the same status as after a
    // change.
    if (LUMSDK_FILE_IS_RUNNING(player.Source())) return;
    player.ChangeViews([&](DecodedView& view) { view.settings.SetAudioOutput(number); });
  });
}

uint32_t ORVA_GET_AUDIO_FILE_VOLUME(void* file, int32_t* volume) { return view::GetVolume(SettingsOf(file), volume); }

uint32_t ORVA_SET_AUDIO_FILE_VOLUME(void* file, int32_t volume) {
  // The plain number of the host becomes a Volume before it reaches the settings. Like the sound
  // output, it goes through ChangeViews and not through SettingsOf.
  return Export(PlayerOf(file), [&](CAVFileReader& player) {
    player.ChangeViews([&](DecodedView& view) { view.settings.SetVolume(Volume(volume)); });
  });
}

// ---- Snapshots

uint32_t ORVA_SNAPSHOT_FILE_BMP(void* file, const char* fileName, uint32_t asynchronous, uint32_t /*reserved*/) {
  // The last parameter has no name because its value isn't used, but it keeps its place in the
  // signature that hosts call.
  return snapshot::Bmp(__func__, PlayerOf(file), fileName, {asynchronous});
}

uint32_t ORVA_SNAPSHOT_FILE_BMP_EX(void* file, const char* fileName, uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                   uint32_t cropHeight, uint32_t outputWidth, uint32_t outputHeight,
                                   uint32_t asynchronous, uint32_t /*reserved*/) {
  // The crop comes first and the output size second: a crop of 100, 50, 640, 480 with an output of
  // 320x240 becomes {{100, 50, 640, 480}, 320, 240}, which halves the width and the height.
  return snapshot::Bmp(__func__, PlayerOf(file), fileName,
                       {{cropX, cropY, cropWidth, cropHeight}, outputWidth, outputHeight}, {asynchronous});
}

uint32_t ORVA_SNAPSHOT_FILE_JPG(void* file, const char* fileName, uint32_t quality, uint32_t asynchronous,
                                uint32_t /*reserved*/) {
  return snapshot::Jpg(__func__, PlayerOf(file), fileName, quality, {asynchronous});
}

uint32_t ORVA_SNAPSHOT_FILE_JPG_EX(void* file, const char* fileName, uint32_t cropX, uint32_t cropY, uint32_t cropWidth,
                                   uint32_t cropHeight, uint32_t outputWidth, uint32_t outputHeight, uint32_t quality,
                                   uint32_t asynchronous, uint32_t /*reserved*/) {
  return snapshot::Jpg(__func__, PlayerOf(file), fileName,
                       {{cropX, cropY, cropWidth, cropHeight}, outputWidth, outputHeight}, quality, {asynchronous});
}
