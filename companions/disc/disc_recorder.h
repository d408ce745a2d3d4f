// Records onto optical discs, with the entry points of a disc-recording library (core/disc/disc_library.h): each
// function returns 1 for success, and `drive` points to the drive's letter. A disc can't be written as slowly as a
// recording grows, so files are kept in a directory until the end, which writes them all. They are added to those that
// the disc has, under free names.
#pragma once

#include <cstdint>

namespace orva::optical {

// These are for the drive that was last selected.
int SelectDrive(const char* drive); // its device is named in ORVA_DISC_DRIVES, or else D is /dev/sr0, E /dev/sr1 ...
int Eject();
int DrawIn();
int Erase();
// Tells the disc's state (0: no disc, 1: blank, 2: has room for more, 3: closed), its sessions, its used blocks of 2048
// bytes, and the bytes that still fit. The last two count what waits to be written, and the last one also looks at the
// directory where it waits. From Begin to End this doesn't ask the drive.
int Describe(int32_t* state, int32_t* sessions, uint32_t* usedBlocks, uint64_t* freeBytes);

// The label is for a blank disc. The log says where recordings are that never came to one.
int Begin(const char* drive, const char* label);
int CreateFile(const char* drive, const char* path);
int WriteFile(const char* drive, const uint8_t* data, uint32_t length); // fails when the disc would be too small
int CloseFile(const char* drive);
int End(const char* drive); // if the disc can't be written, the files stay, and the log says where

} // namespace orva::optical
