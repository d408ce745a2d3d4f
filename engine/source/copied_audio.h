// Packets of stored audio go to hosts and writers without the header of their file. AAC-LC comes as raw frames. HE-AAC
// and its like have an ADTS header before each frame (see AacCore), and so have frames in another format than the
// track, as where a broadcast changes between stereo and 5.1. Other codecs pass unchanged.
#pragma once

#include "engine/api/aac_core.h"
#include "engine/source/stream_info.h"

namespace orva::source {

std::optional<uint32_t> CodeOfCopies(const StreamInfo& audio); // an audio format number; none: it can't be copied
std::optional<AacCore> CoreOfCopies(const StreamInfo& audio);  // what their headers say; none without such
void MakeSelfContained(const StreamInfo& audio, SourcePacket& packet);

} // namespace orva::source
