// The media engine has named components (capture, encoder, decoder, file writer, deinterlacer) behind flat calls.
//
// This header has what all components share; the calls of each concern are in api/.
//
// LUMSDK_CREATE has one overload for each kind of component:
//
// | Component                                          | Name, in component_names.h           | Record in api/       |
// |----------------------------------------------------|--------------------------------------|----------------------|
// | capture from a camera, sound card, desktop or card | CaptureName                          | CaptureRecord        |
// | player of files                                    | FileSourceName                       | FileSourceRecord     |
// | receiver of a network stream                       | NetworkSourceName                    | NetworkSourceRecord  |
// | encoder                                            | EncoderName                          | EncoderRecord        |
// | decoder; for raw formats a display or audio output | DecoderName                          | DecoderRecord        |
// | deinterlacer                                       | DeinterlacerName                     | DeinterlacerRecord   |
// | writer of a file                                   | FileWriterName                       | FileWriterRecord     |
// | network server or publisher                        | NetworkServerName, ...PortalName     | NetworkSenderRecord  |
// | camera or microphone for other programs            | VirtualCameraName, ...MicrophoneName | VirtualCameraRecord  |
//
// The name chooses the component, and the index one of several devices that it may stand for. A name that can't be
// opened is refused at once and cheaply.
//
// Rules for every call:
// - A handle is a small number >= 0. With NoComponent (-1) or a destroyed handle a call fails and writes nothing.
// - Calls return whether they have done their job.
// - Calls may come from any thread, also from inside a callback of the same component. Stop and destroy never wait
//   without limit for a running callback, except that of a viewer's request to a network server, and never join their
//   own thread; after destroy nothing is called back.
// - The callbacks of one output come strictly in order, never two at once.
// - Packets have one form everywhere: H.264 and H.265 in Annex B with the parameter sets before every key frame, AV1
//   with its sequence header on key frames, audio code 1 raw AAC, code 2 AAC with ADTS.
// - Times are seconds (double) in callbacks, 100 ns ticks everywhere else.
#pragma once

#include "engine/api/handles.h"

namespace orva {

bool LUMSDK_RUN(EngineHandle handle);
bool LUMSDK_STOP(EngineHandle handle);
bool LUMSDK_DESTROY(EngineHandle handle);

// Color space 0 is packed RGB, blue first, of `bitsPerPixel` bits.
bool LUMSDK_SET_FORMAT(EngineHandle handle, uint32_t colorSpace, uint32_t width, uint32_t height, uint32_t bitsPerPixel,
                       double frameRate);
bool LUMSDK_SET_FORMAT(EngineHandle handle, uint32_t channels, uint32_t bitsPerSample, uint32_t sampleRate);

} // namespace orva
