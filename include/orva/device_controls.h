/** @file
 * Capture devices: choosing cameras and sound cards, camera controls, KVM input and numbered properties. See
 * device.h, also for what "capture card" implies. */
#ifndef ORVA_DEVICE_CONTROLS_H
#define ORVA_DEVICE_CONTROLS_H

#include "media.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name Which camera and which sound card
 * These need no device. Names are owned by the library and stay valid until the process ends.
 * @{ */

/** Gives the names of the machine's cameras, one a call. Each thread goes through a list of its own.
 * @param[out] name For ORVA_SET_DEFAULT_CAMERA(); null after the last.
 * @param restart 1: look at the machine again and give the first name. 0: give the next one.
 * @return #ORVA_STATUS_END after the last. */
ORVA_API uint32_t ORVA_CAMERA_ENUMERATION(const char** name, uint32_t restart);

/** ORVA_CAMERA_ENUMERATION() with a UTF-16 name. Both go through the same list.
 * @param name,restart As there.
 * @return As there. */
ORVA_API uint32_t ORVA_CAMERA_ENUMERATION_W(const char16_t** name, uint32_t restart);

/** ORVA_CAMERA_ENUMERATION() for the machine's audio inputs, with names for ORVA_SET_DEFAULT_SOUNDCARD(). On a desktop
 * with PipeWire or PulseAudio they are those of its settings, such as "USB Headset", "Monitor of USB Headset" for
 * what is heard on one, and "Monitor of the default output" for what is heard, whichever the user has chosen; elsewhere
 * they are ALSA's. A device that records what is heard doesn't play it once more, but its clone views do, and need
 * #ORVA_VOLUME_OFF.
 * @param name,restart As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SOUNDCARD_ENUMERATION(const char** name, uint32_t restart);

/** ORVA_SOUNDCARD_ENUMERATION() with a UTF-16 name.
 * @param name,restart As there.
 * @return As there. */
ORVA_API uint32_t ORVA_SOUNDCARD_ENUMERATION_W(const char16_t** name, uint32_t restart);

/** Says what "CAMERA" opens from now on, in the whole process. The index of ORVA_CREATE() counts among the cameras
 * that match.
 * @param name A camera's name or a part of it, 263 bytes at most; null or empty keeps the present one. "Camera",
 *   the default, matches all, and counts virtual ones and those without color last.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_DEFAULT_CAMERA(const char* name);

/** Says what "SOUNDCARD" and the audio inputs for sound cards open from now on, in the whole process.
 * @param firstName For "SOUNDCARD" and #ORVA_AUDIO_INPUT_FIRST_SOUNDCARD: a listed name, a part of it or an ALSA
 *   id, such as "hw:1,0", 263 bytes at most. Null or empty keeps the present one. "High", the default, stands for
 *   ALSA's default input, which on a desktop is the one that the user has chosen there.
 * @param secondName The same for #ORVA_AUDIO_INPUT_SECOND_SOUNDCARD.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_DEFAULT_SOUNDCARD(const char* firstName, const char* secondName);

/** @} */

/** @name Camera controls
 * Values are in the camera's own V4L2 units, within the range that the first two calls give; a negative limit is
 * given as its 32 bits. The desktop has no controls.
 * @{ */

/** Properties of ORVA_GET_VIDEO_PROCAMP_PROPERTY_RANGE_EX(). */
enum {
  ORVA_PROCAMP_BRIGHTNESS = 0,          /**< see ORVA_SET_VIDEO_BRIGHTNESS() */
  ORVA_PROCAMP_CONTRAST = 1,            /**< see ORVA_SET_VIDEO_CONTRAST() */
  ORVA_PROCAMP_HUE = 2,                 /**< see ORVA_SET_VIDEO_HUE() */
  ORVA_PROCAMP_SATURATION = 3,          /**< see ORVA_SET_VIDEO_SATURATION() */
  ORVA_PROCAMP_SHARPNESS = 4,           /**< see ORVA_SET_VIDEO_SHARPNESS() */
  ORVA_PROCAMP_GAMMA = 5,               /**< see ORVA_SET_CAMERA_GAMMA() */
  ORVA_PROCAMP_WHITE_BALANCE = 7,       /**< see ORVA_SET_CAMERA_WHITE_BALANCE() */
  ORVA_PROCAMP_BACKLIGHT = 8,           /**< see ORVA_SET_CAMERA_BACKLIGHTCOMP() */
  ORVA_PROCAMP_GAIN = 9,                /**< see ORVA_SET_CAMERA_GAIN() */
  ORVA_PROCAMP_POWERLINE_FREQUENCY = 13 /**< see ORVA_SET_CAMERA_POWERLINE_FREQUENCY() */
};

/** Properties of ORVA_GET_CAMERA_CONTROL_PROPERTY_RANGE_EX(). */
enum {
  ORVA_CAMERA_CONTROL_PAN = 0,      /**< see #ORVA_PROPERTY_CAMERA_PAN */
  ORVA_CAMERA_CONTROL_TILT = 1,     /**< see #ORVA_PROPERTY_CAMERA_TILT */
  ORVA_CAMERA_CONTROL_ZOOM = 3,     /**< see ORVA_SET_CAMERA_ZOOM() */
  ORVA_CAMERA_CONTROL_EXPOSURE = 4, /**< see ORVA_SET_CAMERA_EXPOSURE() */
  ORVA_CAMERA_CONTROL_IRIS = 5,     /**< see #ORVA_PROPERTY_CAMERA_IRIS */
  ORVA_CAMERA_CONTROL_FOCUS = 6,    /**< see ORVA_SET_CAMERA_FOCUS() */
  ORVA_CAMERA_CONTROL_FOV = 10      /**< see ORVA_SET_CAMERA_FOV() */
};

/** The flicker of lamps that a camera filters out. */
enum {
  ORVA_POWERLINE_OFF = 0,      /**< none */
  ORVA_POWERLINE_50_HZ = 1,    /**< that of 50 Hz mains */
  ORVA_POWERLINE_60_HZ = 2,    /**< that of 60 Hz mains */
  ORVA_POWERLINE_AUTOMATIC = 3 /**< whichever the camera finds */
};

/** Gives the range of a control of the image.
 * @param device From ORVA_CREATE().
 * @param property An `ORVA_PROCAMP_` value.
 * @param[out] low,high,standard The lowest, the highest and the device's default value; 0, 255 and 128 for the
 *   first five properties.
 * @return #ORVA_STATUS_FAILED when the device lacks the control; #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_GET_VIDEO_PROCAMP_PROPERTY_RANGE_EX(void* device, uint32_t property, uint32_t* low,
                                                           uint32_t* high, uint32_t* standard);

/** ORVA_GET_VIDEO_PROCAMP_PROPERTY_RANGE_EX() for a control of the lens or the mount.
 * @param property An `ORVA_CAMERA_CONTROL_` value.
 * @param device,low,high,standard As there.
 * @return As there. */
ORVA_API uint32_t ORVA_GET_CAMERA_CONTROL_PROPERTY_RANGE_EX(void* device, uint32_t property, uint32_t* low,
                                                            uint32_t* high, uint32_t* standard);

/** Gives the exposure time.
 * @param device From ORVA_CREATE().
 * @param[out] value In steps of 100 microseconds.
 * @param[out] automatic 1 while the camera sets it itself, else 0.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_GET_CAMERA_EXPOSURE(void* device, uint32_t* value, uint32_t* automatic);

/** Sets the exposure time.
 * @param device From ORVA_CREATE().
 * @param value In steps of 100 microseconds.
 * @param automatic 1: the camera sets it itself, and `value` is not used.
 * @return #ORVA_STATUS_FAILED when the device lacks the control or refuses the value; #ORVA_STATUS_NOT_USABLE for a
 *   "SOUNDCARD". */
ORVA_API uint32_t ORVA_SET_CAMERA_EXPOSURE(void* device, uint32_t value, uint32_t automatic);

/** Gives the focus.
 * @param device From ORVA_CREATE().
 * @param[out] value Higher is nearer.
 * @param[out] automatic 1 while the camera sets it itself, else 0.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_GET_CAMERA_FOCUS(void* device, uint32_t* value, uint32_t* automatic);

/** Sets the focus.
 * @param device From ORVA_CREATE().
 * @param value Higher is nearer.
 * @param automatic 1: the camera sets it itself, and `value` is not used.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_SET_CAMERA_FOCUS(void* device, uint32_t value, uint32_t automatic);

/** Gives the gain of the sensor.
 * @param device From ORVA_CREATE().
 * @param[out] value Higher is brighter.
 * @param[out] automatic 1 while the camera sets it itself, else 0.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_GET_CAMERA_GAIN(void* device, uint32_t* value, uint32_t* automatic);

/** Sets the gain of the sensor.
 * @param device From ORVA_CREATE().
 * @param value Higher is brighter.
 * @param automatic 1: the camera sets it itself, and `value` is not used.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_SET_CAMERA_GAIN(void* device, uint32_t value, uint32_t automatic);

/** Gives the white balance.
 * @param device From ORVA_CREATE().
 * @param[out] value The color temperature in kelvin.
 * @param[out] automatic 1 while the camera sets it itself, else 0.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_GET_CAMERA_WHITE_BALANCE(void* device, uint32_t* value, uint32_t* automatic);

/** Sets the white balance.
 * @param device From ORVA_CREATE().
 * @param value The color temperature in kelvin.
 * @param automatic 1: the camera sets it itself, and `value` is not used.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_SET_CAMERA_WHITE_BALANCE(void* device, uint32_t value, uint32_t automatic);

/** Gives the backlight compensation.
 * @param device From ORVA_CREATE().
 * @param[out] value Higher brightens a subject before a light more.
 * @param[out] automatic 1 while the camera sets it itself, else 0.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_GET_CAMERA_BACKLIGHTCOMP(void* device, uint32_t* value, uint32_t* automatic);

/** Sets the backlight compensation.
 * @param device From ORVA_CREATE().
 * @param value Higher brightens a subject before a light more.
 * @param automatic 0. V4L2 has no automatic mode for it, so 1 fails.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_SET_CAMERA_BACKLIGHTCOMP(void* device, uint32_t value, uint32_t automatic);

/** Gives the gamma.
 * @param device From ORVA_CREATE().
 * @param[out] value On most cameras the exponent times 100.
 * @param[out] automatic 1 while the camera sets it itself, else 0.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_GET_CAMERA_GAMMA(void* device, uint32_t* value, uint32_t* automatic);

/** Sets the gamma.
 * @param device From ORVA_CREATE().
 * @param value On most cameras the exponent times 100.
 * @param automatic 0. V4L2 has no automatic mode for it, so 1 fails.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_SET_CAMERA_GAMMA(void* device, uint32_t value, uint32_t automatic);

/** Gives the filter against flicker.
 * @param device From ORVA_CREATE().
 * @param[out] value An `ORVA_POWERLINE_` value.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_GET_CAMERA_POWERLINE_FREQUENCY(void* device, uint32_t* value);

/** Sets the filter against flicker.
 * @param device From ORVA_CREATE().
 * @param value An `ORVA_POWERLINE_` value.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_SET_CAMERA_POWERLINE_FREQUENCY(void* device, uint32_t value);

/** Gives the zoom.
 * @param device From ORVA_CREATE().
 * @param[out] value Higher is a longer focal length.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_GET_CAMERA_ZOOM(void* device, uint32_t* value);

/** Sets the zoom.
 * @param device From ORVA_CREATE().
 * @param value Higher is a longer focal length.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_SET_CAMERA_ZOOM(void* device, uint32_t value);

/** Never succeeds on a real camera here, as V4L2 has no such control. It gives the field of view.
 * @param device From ORVA_CREATE().
 * @param[out] value In the device's own unit.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_GET_CAMERA_FOV(void* device, uint32_t* value);

/** Never succeeds on a real camera here, as V4L2 has no such control. It sets the field of view.
 * @param device From ORVA_CREATE().
 * @param value In the device's own unit.
 * @return As for ORVA_SET_CAMERA_EXPOSURE(). */
ORVA_API uint32_t ORVA_SET_CAMERA_FOV(void* device, uint32_t value);

/** @} */

/** @name Keyboard, mouse and touch
 * For the machine behind a KVM or HID device. The values go to the device unchanged, and it defines their meaning.
 * @{ */

/** Never succeeds on a real device here. It sends a keyboard report.
 * @param device From ORVA_CREATE().
 * @param first,second The two words of the report.
 * @return #ORVA_STATUS_FAILED when the device refuses, as every camera and the desktop do; #ORVA_STATUS_NOT_USABLE
 *   for a "SOUNDCARD". */
ORVA_API uint32_t ORVA_SET_KVM_KEYBOARD(void* device, uint32_t first, uint32_t second);

/** Never succeeds on a real device here. It sends a mouse report.
 * @param device From ORVA_CREATE().
 * @param first,second,third,fourth The four words of the report.
 * @return As for ORVA_SET_KVM_KEYBOARD(). */
ORVA_API uint32_t ORVA_SET_KVM_MOUSE(void* device, uint32_t first, uint32_t second, uint32_t third, uint32_t fourth);

/** Never succeeds on a real device here. It sends the points of a touch screen.
 * @param device From ORVA_CREATE().
 * @param count 0..16. Each array has as many entries, and may be null for 0.
 * @param x,y Where each point is.
 * @param isDown Not 0 for a point that touches.
 * @return As for ORVA_SET_KVM_KEYBOARD(). */
ORVA_API uint32_t ORVA_SET_KVM_TOUCH(void* device, uint32_t count, const uint32_t* x, const uint32_t* y,
                                     const uint32_t* isDown);

/** @} */

/** @name Numbered properties
 * They go to the driver of a capture card, which defines them. Those of a camera are the controls of its V4L2 driver
 * under their V4L2 numbers, which `v4l2-ctl -l` lists: 0x009A090D is its zoom. Only #ORVA_PROPERTY_COLOR_FIX is the
 * library's own and works for the desktop too.
 * @{ */

/** Properties that mean something to the library. */
enum {
  ORVA_PROPERTY_COLOR_FIX = 385,     /**< an `ORVA_COLOR_FIX_` value, applied to every frame before anybody gets it */
  ORVA_PROPERTY_UPLOAD = 985,        /**< on some cards the data is the path of a file to upload */
  ORVA_PROPERTY_SECOND_UPLOAD = 988, /**< likewise */
  ORVA_PROPERTY_CAMERA_PAN = 0x009A0908,  /**< a signed number in the range of #ORVA_CAMERA_CONTROL_PAN */
  ORVA_PROPERTY_CAMERA_TILT = 0x009A0909, /**< likewise #ORVA_CAMERA_CONTROL_TILT */
  ORVA_PROPERTY_CAMERA_IRIS = 0x009A0911  /**< likewise #ORVA_CAMERA_CONTROL_IRIS */
};

/** Values of #ORVA_PROPERTY_COLOR_FIX. Frames in other color spaces stay as they are. */
enum {
  ORVA_COLOR_FIX_NONE = 0,      /**< the default */
  ORVA_COLOR_FIX_CAMERA = 1,    /**< a little more contrast and saturation, in YV12 and YUY2 */
  ORVA_COLOR_FIX_HDR_TO_SDR = 2 /**< maps HDR10 to BT.709, in NV12 */
};

/** Reads a property of 32 bits.
 * @param device From ORVA_CREATE().
 * @param property Its number.
 * @param[out] value As the card has it.
 * @return #ORVA_STATUS_FAILED when the device lacks it. */
ORVA_API uint32_t ORVA_GET_DEVICE_CUSTOM_PROPERTY(void* device, uint32_t property, uint32_t* value);

/** Writes a property of 32 bits. One that changes a card's format or switches its encoders restarts the capture.
 * @param device From ORVA_CREATE().
 * @param property Its number.
 * @param value Handed on unchecked.
 * @return #ORVA_STATUS_FAILED when the device lacks it or refuses the value. */
ORVA_API uint32_t ORVA_SET_DEVICE_CUSTOM_PROPERTY(void* device, uint32_t property, uint32_t value);

/** Reads a property of any length. Of the real devices here only cameras have some, each of 4 bytes.
 * @param device From ORVA_CREATE().
 * @param property Its number.
 * @param[out] data Gets the value.
 * @param size The bytes that `data` holds.
 * @return #ORVA_STATUS_FAILED when the device refuses, as the desktop does; #ORVA_STATUS_NOT_USABLE for a "SOUNDCARD".
 */
ORVA_API uint32_t ORVA_GET_DEVICE_CUSTOM_PROPERTY_EX(void* device, uint32_t property, void* data, uint32_t size);

/** Writes a property of any length, or uploads a file. Of the real devices here only cameras have some, each of 4
 * bytes.
 * @param device From ORVA_CREATE().
 * @param property Its number.
 * @param data,size The value and its bytes. For an upload, the path of a file of up to 64 MiB, ending with a zero.
 * @return As for ORVA_GET_DEVICE_CUSTOM_PROPERTY_EX(); #ORVA_STATUS_NO_WRITER when the file can't be read or is no
 *   upload file. */
ORVA_API uint32_t ORVA_SET_DEVICE_CUSTOM_PROPERTY_EX(void* device, uint32_t property, const void* data, uint32_t size);

/** Never succeeds here: no driver on this system has a dialog of properties to open.
 * @param device From ORVA_CREATE().
 * @param reservedPage No effect, but it must not be null.
 * @param reserved No effect.
 * @return #ORVA_STATUS_FAILED for a camera or a capture card, #ORVA_STATUS_NOT_USABLE for any other device. */
ORVA_API uint32_t ORVA_GET_DEVICE_CUSTOM_PROPERTY_PAGE(void* device, void* reservedPage, uintptr_t reserved);

/** @} */

#ifdef __cplusplus
}
#endif

#endif
