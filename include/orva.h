/** @file
 * Includes all areas. Each header in `orva/` can also be included alone; all are valid C99 and C++. */
#ifndef ORVA_H
#define ORVA_H

/** @mainpage Orva
 * Media capture, recording and streaming, as plain C functions for your program. Read the @ref conventions first:
 * they hold for every call and are not repeated.
 *
 * | To ... | see |
 * |---|---|
 * | capture the desktop, a camera or a sound card | device.h, device_settings.h, device_controls.h |
 * | record what a device captures | device_recording.h |
 * | record your own frames and audio | recording.h, recording_properties.h, recording_input.h |
 * | start several recordings at one moment | synchronized_recording.h |
 * | choose a codec, a bit rate or a quality | @ref encoder_settings |
 * | lay out raw frames | @ref color_spaces |
 * | draw text, images and keyed frames on a source | overlay.h, animation.h |
 * | serve or publish a stream | broadcast_server.h |
 * | receive a stream | broadcast_client.h |
 * | make calls | webrtc.h, sip.h |
 * | send frames to other programs with Orva | ndi.h |
 * | play files | player.h, jux.h |
 * | cut, join, repair, upload or transcode files | editing.h, transcoder.h |
 * | offer frames to other processes | virtual_camera.h |
 * | be a network camera, or control one | onvif.h, serial.h |
 * | talk to a hospital's systems | dicom.h, hl7.h |
 * | convert, resize or save frames; measure or resample audio | utilities.h, audio_buffer.h |
 * | see the log, configure the library, list devices | system.h |
 * | get callbacks at an exact rate | timer.h |
 * | record onto an optical disc | disc.h |
 */

/** @page conventions Conventions
 * @section conventions_statuses Statuses
 * Every function but ORVA_HELPER_OBJPTR() returns a status: 0 for success, else one of the `ORVA_STATUS_` codes in
 * common.h, unless its description names another. Results come back through pointers.
 *
 * Any function may return these, so its description names only the others:
 * - #ORVA_STATUS_INVALID_ARGUMENT for a handle that is null, destroyed or of another kind, for a number (of a
 *   recorder, channel, session ...) that doesn't exist, and for a null pointer unless the description allows one;
 * - #ORVA_STATUS_NO_MEMORY; and #ORVA_STATUS_FAILED for an unexpected error inside the library.
 *
 * The log says why a call has failed. Set the environment variable `ORVA_LOG` to see it on standard error, or take
 * it with ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION().
 *
 * @section conventions_arguments Arguments
 * - Handles are opaque. Each is ended by the destroy or close function of its kind.
 * - 8-bit texts are UTF-8 (in dicom.h some are Latin-1), the `_W` functions take UTF-16. Both end with a zero.
 * - Texts and buffers stay yours and are needed only during the call, unless the description says otherwise.
 * - A switch is off at 0 and on at 1. Some take no other value for on, so pass exactly 1.
 * - Sizes and places are in pixels from the top left corner, lengths in bytes, bit rates in bits per second, sample
 *   rates in hertz. Times of the type `double` are in seconds.
 * - Audio is interleaved PCM: unsigned with 8 bits, otherwise signed and little-endian. For frames see @ref
 *   color_spaces.
 * - A window is an X11 window id on the display that `DISPLAY` names; 0 is none. The library draws into it and
 *   follows its size; your handling of its events is not touched.
 * - An argument that is called `reserved...` has no effect. Pass 0.
 *
 * @section conventions_threads Threads and callbacks
 * Any thread may call any function. One that is cancelled with `pthread_cancel` ends after the function has returned.
 * Callbacks come on threads of the library unless their description says otherwise, with your `user` pointer last.
 * Registering null removes a callback; a call that has already begun on another thread still runs to its end.
 *
 * Buffers and texts that a callback gets are valid until it returns. The thread that calls it does nothing else
 * meanwhile, so a slow callback costs frames: copy what is needed and return.
 *
 * A callback may call the library. A stop or destroy called inside a callback of the same object takes effect when
 * the callback has returned.
 *
 * A callback may wait for the thread that calls a stop, a destroy or a snapshot, because that holds a lock of
 * yours or runs your main loop. The call then returns after some two seconds, and its work ends in the background. The
 * same happens when a time limit that you have set is over: callbacks may then still come, and the file is finished.
 *
 * @section conventions_process The process
 * Loading the library starts no thread and changes no signal handler. Once loaded, it stays until the process ends,
 * even after `dlclose`. Once the process has begun to exit, no callback comes any more, not even that of the log. The
 * exit finishes the files of recordings that are running or closing, unless a callback of yours doesn't return, and
 * waits 30 s at most. A signal handler had better only set a flag: where its signal has interrupted the C library, as
 * it reserves memory, an `exit` in the handler hangs.
 *
 * The child of a `fork` can't use its parent's objects, and makes no calls (webrtc.h, sip.h) if its parent has made
 * one. Threads of the library block SIGPIPE and SIGXFSZ, and a program that a callback starts inherits that.
 *
 * Some ends run no exit handlers, and so finish no file: every one of a Go program, `exit!` in Ruby, `os._exit` in
 * Python and with it the workers that `multiprocessing` forks, `_exit`, and a signal that nobody handles. There, stop
 * the recordings first. Python and Ruby may be interrupted with Ctrl-C; a program in Node or C handles SIGINT for that.
 *
 * Interpreters free what they have made for callbacks before the process exits. The library notices that in Python and
 * Node; in others, stop what runs and remove the callbacks and the log's receiver in the exit hook. A C# program under
 * Mono doesn't end at all while a thread runs that has called it, so stop everything before `Main` returns.
 *
 * The library uses the FFmpeg libraries of the system. A program that links others of its own must keep them to itself,
 * with `-Wl,--exclude-libs,ALL`, or load this library with `RTLD_DEEPBIND`. Otherwise calls fail, and the log names the
 * two versions.
 *
 * A service that is limited by systemd's `RestrictAddressFamilies` needs AF_NETLINK for WebRTC calls.
 *
 * At a limit of threads or open files, as containers and service managers set it, the start of a recording or a server
 * returns #ORVA_STATUS_NO_MEMORY. Other calls may fail as if the file or device that they open were missing or damaged.
 * A recording takes a dozen threads. */

#include "orva/animation.h"
#include "orva/audio_buffer.h"
#include "orva/broadcast_client.h"
#include "orva/broadcast_client_view.h"
#include "orva/broadcast_server.h"
#include "orva/broadcast_server_input.h"
#include "orva/broadcast_server_protocols.h"
#include "orva/common.h"
#include "orva/device.h"
#include "orva/device_controls.h"
#include "orva/device_recording.h"
#include "orva/device_settings.h"
#include "orva/dicom.h"
#include "orva/disc.h"
#include "orva/editing.h"
#include "orva/encoder.h"
#include "orva/hl7.h"
#include "orva/jux.h"
#include "orva/media.h"
#include "orva/ndi.h"
#include "orva/onvif.h"
#include "orva/onvif_client.h"
#include "orva/onvif_limits.h"
#include "orva/onvif_server.h"
#include "orva/overlay.h"
#include "orva/player.h"
#include "orva/recording.h"
#include "orva/recording_input.h"
#include "orva/recording_properties.h"
#include "orva/serial.h"
#include "orva/sip.h"
#include "orva/synchronized_recording.h"
#include "orva/system.h"
#include "orva/timer.h"
#include "orva/transcoder.h"
#include "orva/utilities.h"
#include "orva/virtual_camera.h"
#include "orva/webrtc.h"

#endif
