// These helpers are for the exports that set how a stream is shown and heard. Each helper checks the out-parameters,
// calls the settings and writes "name( address, values )". An export without a log line passes a null name:
//
//   return view::SetMirror(__func__, StreamOf(client, n).Member(&Stream::settings), horizontal, vertical);
#pragma once

#include "core/api/export.h"
#include "core/view/deinterlacing.h"
#include "core/view/view_settings.h"

namespace orva::view {

using Target = Locator<ViewSettings>;

Status SetRegion(const char* name, const Target& target, const Rect& region);
Status GetRegion(const char* name, const Target& target, uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height);
Status SetMirror(const char* name, const Target& target, uint32_t horizontal, uint32_t vertical);
Status GetMirror(const char* name, const Target& target, uint32_t* horizontal, uint32_t* vertical);
Status SetAspectRatio(const char* name, const Target& target, uint32_t ratio);
Status GetAspectRatio(const char* name, const Target& target, uint32_t* ratio);
Status SetAdjustment(const char* name, const Target& target, PictureAdjustment which, uint32_t value);
Status GetAdjustment(const char* name, const Target& target, PictureAdjustment which, uint32_t* value);

Status SetAudioOutput(const char* name, const Target& target, uint32_t number);
Status GetAudioOutput(const char* name, const Target& target, uint32_t* number);
// This writes no log line, because hosts call it for every step of a slider.
Status SetVolume(const Target& target, int32_t volume);
Status GetVolume(const Target& target, int32_t* volume);

Status SetDeinterlacing(const char* name, const Locator<Deinterlacing>& target, uint32_t isOn);
Status GetDeinterlacing(const char* name, const Locator<Deinterlacing>& target, uint32_t* isOn);
Status SetDeinterlaceMethod(const char* name, const Locator<Deinterlacing>& target, uint32_t method);
Status GetDeinterlaceMethod(const char* name, const Locator<Deinterlacing>& target, uint32_t* method);

} // namespace orva::view
