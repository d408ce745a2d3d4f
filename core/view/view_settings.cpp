/*
 * Keeps one stream's picture and sound settings and passes them on to the engine's components. The
 * picture setters run through Set and the getters through Get, which take the lock and are given
 * the engine call as a lambda, so each pair differs only in that call. A negative display handle
 * means that no component is there; a picture setting is then only kept, and Attach sends it when
 * a target comes. Volume and audio output go past both templates: they are stored and sent without
 * a look at the result.
 */
#include "core/view/view_settings.h"

#include "core/api/export.h"
#include "engine/api/display.h"

namespace orva {

void ViewSettings::Attach(const ViewTarget& newTarget) {
  const std::lock_guard guard(lock);
  target = newTarget;
  // Only what has been set is sent, so an empty optional leaves the component's own value alone.
  // The results are not looked at here: a value stays kept even when the new component refuses it.
  if (region) Send(*region);
  if (mirror) Send(*mirror);
  if (aspectRatio) LUMSDK_SET_ASPECT_RATIO(target.display, *aspectRatio, target.stream);
  // The index doubles as the engine's property number, so the order of PictureAdjustment must not
  // change.
  for (uint32_t which = 0; which < adjustments.size(); ++which)
    if (adjustments[which]) LUMSDK_SET_VIDEOPROCAMP_PROPERTY(target.display, which, *adjustments[which], target.stream);
  if (audioOutput.number) LUMSDK_SET_AUDIO_SOUND_RENDERER(target.audio, audioOutput, target.stream);
  LUMSDK_SET_VOLUME(target.audio, volume.Level(), target.stream);
}

bool ViewSettings::Send(const Rect& value) const {
  return LUMSDK_SET_REGION_DISPLAY(target.display, value.x, value.y, value.width, value.height, target.stream);
}

bool ViewSettings::Send(const Mirror& value) const {
  return LUMSDK_SET_MIRROR(target.display, value.horizontal, value.vertical, target.stream);
}

// `send` runs under the lock, and before the value is kept, so after a refusal the earlier value
// is still there for the next Attach.
template <class Value, class SendValue>
Status ViewSettings::Set(std::optional<Value>& kept, const Value& value, SendValue send) {
  const std::lock_guard guard(lock);
  if (target.display >= 0 && !send()) return Fail(status::Failed, "the display has refused the value");
  kept = value;
  return target.display >= 0 ? status::Success
                             : Fail(status::NotUsable, "there is no display: not started, or no window");
}

// A kept value is answered from memory, even with a display, and the engine is asked only when
// there is none. `ask` writes through what the caller has captured, so its answer needs no copy
// here.
template <class Value, class Ask>
Status ViewSettings::Get(const std::optional<Value>& kept, Value* value, Ask ask) const {
  const std::lock_guard guard(lock);
  if (target.display < 0 && !(kept && tellsKept))
    return Fail(status::NotUsable, "there is no display: not started, or no window");
  if (!kept) return SuccessIf(ask(), "the display does not report that value");
  *value = *kept;
  return status::Success;
}

Status ViewSettings::SetRegion(const Rect& value) {
  return Set(region, value, [&] { return Send(value); });
}

Status ViewSettings::GetRegion(uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height) const {
  Rect now;
  const auto ask = [&] {
    return LUMSDK_GET_REGION_DISPLAY(target.display, &now.x, &now.y, &now.width, &now.height, target.stream);
  };
  // `now` is filled either by Get from the kept value or by `ask`, and the outputs are written
  // only after one of them has succeeded.
  if (const Status failure = Get(region, &now, ask)) return failure;
  Put(x, now.x);
  Put(y, now.y);
  Put(width, now.width);
  Put(height, now.height);
  return status::Success;
}

Status ViewSettings::SetMirror(uint32_t horizontal, uint32_t vertical) {
  const Mirror value = {horizontal, vertical};
  return Set(mirror, value, [&] { return Send(value); });
}

Status ViewSettings::GetMirror(uint32_t* horizontal, uint32_t* vertical) const {
  Mirror now = {};
  const auto ask = [&] { return LUMSDK_GET_MIRROR(target.display, &now.horizontal, &now.vertical, target.stream); };
  // Both outputs are written without a check, so unlike in GetRegion neither pointer may be null.
  if (const Status failure = Get(mirror, &now, ask)) return failure;
  *horizontal = now.horizontal;
  *vertical = now.vertical;
  return status::Success;
}

Status ViewSettings::SetAspectRatio(uint32_t ratio) {
  return Set(aspectRatio, ratio, [&] { return LUMSDK_SET_ASPECT_RATIO(target.display, ratio, target.stream); });
}

Status ViewSettings::GetAspectRatio(uint32_t* ratio) const {
  return Get(aspectRatio, ratio, [&] { return LUMSDK_GET_ASPECT_RATIO(target.display, ratio, target.stream); });
}

Status ViewSettings::SetAdjustment(PictureAdjustment which, uint32_t value) {
  return Set(adjustments[size_t(which)], value,
             [&] { return LUMSDK_SET_VIDEOPROCAMP_PROPERTY(target.display, uint32_t(which), value, target.stream); });
}

Status ViewSettings::GetAdjustment(PictureAdjustment which, uint32_t* value) const {
  return Get(adjustments[size_t(which)], value,
             [&] { return LUMSDK_GET_VIDEOPROCAMP_PROPERTY(target.display, uint32_t(which), value, target.stream); });
}

// The host's own number is kept and converted at each send, because levels are coarser: 48 to 51
// all go out as level 87, yet GetVolume still tells them apart.
void ViewSettings::SetVolume(Volume newVolume) {
  const std::lock_guard guard(lock);
  volume = newVolume;
  LUMSDK_SET_VOLUME(target.audio, volume.Level(), target.stream);
}

Volume ViewSettings::GetVolume() const {
  const std::lock_guard guard(lock);
  return volume;
}

void ViewSettings::SetAudioOutput(const SoundRenderer& renderer) {
  const std::lock_guard guard(lock);
  audioOutput = renderer;
  LUMSDK_SET_AUDIO_SOUND_RENDERER(target.audio, renderer, target.stream);
}

uint32_t ViewSettings::GetAudioOutput() const {
  const std::lock_guard guard(lock);
  return audioOutput.number;
}

} // namespace orva
