// A demuxer follows the structure of a container from one element to the next. Where that is damaged, it gives up what
// lies behind, up to a place that it can be sure of, which may be seconds away. These find the next intact element, and
// make patches with which the demuxer goes on there.
#pragma once

#include "engine/file/file_bytes.h"

namespace orva::repair {

// Each returns nothing for an intact file and for other containers.
std::vector<source::Patch> MendMatroska(const source::FileBytes& bytes);
std::vector<source::Patch> MendMp4(const source::FileBytes& bytes);
std::vector<source::Patch> MendFlv(const source::FileBytes& bytes);
std::vector<source::Patch> MendAvi(const source::FileBytes& bytes);
std::vector<source::Patch> MendWav(const source::FileBytes& bytes);
std::vector<source::Patch> MendProgramStream(const source::FileBytes& bytes);

// Careless copying may leave a piece of a file in it twice. Both have this size and lie in a row, the first one
// somewhere from `from` to `to`. Returns the second one, without which the file is whole again. The source is a
// source::FileBytes or a platform::InputFile.
template <typename Source>
std::optional<source::Patch> FindRepeat(const Source& bytes, uint64_t from, uint64_t to, uint64_t size);
// After the break at the begin of the second one, the structure goes on from here. It doesn't begin before `from`.
template <typename Source>
std::optional<source::Patch> FindRepeat(const Source& bytes, uint64_t position, uint64_t from = 0);
// What was mended in a part that is left out as a whole goes with it.
std::vector<source::Patch> InOrder(std::vector<source::Patch> patches);

// A demuxer finds the next packet of a program stream by itself, but doesn't report what it has skipped. False: it is
// whole, or another container.
bool IsProgramStreamBroken(const platform::InputFile& file);
// Nor does it report damage in a Matroska file if it has met the end of the file while it was looking for the formats.
bool IsMatroskaCutOff(const platform::InputFile& file);

// Returns where a transport stream or an FLV file ends, without the padding behind it, or nothing if a transport stream
// is cut off in a packet. Of other containers it returns the size of the file.
std::optional<uint64_t> FindEnd(const platform::InputFile& file);
bool HasLostBegin(const platform::InputFile& file); // It begins with a sector of zeros, as no container does.

} // namespace orva::repair
