/* Orva: media capture, recording and streaming for host programs.
 *
 * Every function returns a status: 0 for success, else one of the ORVA_STATUS codes. Results come back through
 * pointers. Handles are opaque. 8-bit texts are UTF-8, the _W functions take UTF-16. A window is the X11 window id, 0
 * none. Callbacks come on threads of the library, with the user pointer last; a stop or destroy called inside a
 * callback of the same object takes effect when the callback has returned.
 *
 * Once loaded, the library stays until the process ends, even after dlclose. At the exit it finishes the files of
 * recordings that are running or closing, as far as no callback of the host is in the way, and waits 30 s at most.
 *
 * This header includes all areas; each header in orva/ can also be included alone.
 */
#ifndef ORVA_H
#define ORVA_H

#include "orva/animation.h"
#include "orva/audio_buffer.h"
#include "orva/broadcast_server.h"
#include "orva/broadcast_client.h"
#include "orva/common.h"
#include "orva/device.h"
#include "orva/device_recording.h"
#include "orva/dicom.h"
#include "orva/disc.h"
#include "orva/editing.h"
#include "orva/hl7.h"
#include "orva/jux.h"
#include "orva/media.h"
#include "orva/ndi.h"
#include "orva/onvif.h"
#include "orva/overlay.h"
#include "orva/player.h"
#include "orva/recording.h"
#include "orva/serial.h"
#include "orva/sip.h"
#include "orva/system.h"
#include "orva/timer.h"
#include "orva/transcoder.h"
#include "orva/utilities.h"
#include "orva/virtual_camera.h"
#include "orva/webrtc.h"

#endif
