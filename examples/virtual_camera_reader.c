/* Writes the frames of a running virtual camera to standard output: virtual_camera_reader <camera> [frames]
 * Their format is printed on standard error. */
#define _DEFAULT_SOURCE
#include <orva/virtual_camera.h>

#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

typedef ORVA_VIRTUAL_CAMERA_SLOT Slot;

static int OpenOwn(const char* name) {
  const int object = shm_open(name, O_RDONLY, 0);
  struct stat status;
  if (object < 0 || (fstat(object, &status) == 0 && status.st_uid == geteuid())) return object;
  close(object);
  return -1;
}

/* Where another user has an object of that name, ours has our number behind it. */
static int OpenObject(const char* prefix, int camera) {
  char name[64];
  const int length = snprintf(name, sizeof name, "%s.%02d", prefix, camera);
  const int object = OpenOwn(name);
  if (object >= 0) return object;
  snprintf(name + length, sizeof name - (size_t)length, ".%u", geteuid());
  return OpenOwn(name);
}

static const Slot* SlotAt(const uint8_t* ring, size_t slotBytes, int index) {
  return (const Slot*)(ring + index * slotBytes);
}

/* Returns the oldest frame from number `*next` on, or null. When all are older than the last one read, the camera
 * has begun anew. */
static const Slot* FindFrame(const uint8_t* ring, size_t slotBytes, uint64_t* next) {
  const Slot* oldest = NULL;
  uint64_t end = 0;
  for (int i = 0; i < ORVA_VIRTUAL_CAMERA_VIDEO_SLOTS; ++i) {
    const Slot* slot = SlotAt(ring, slotBytes, i);
    if (!slot->holdsData) continue;
    if (slot->frameNumber >= end) end = slot->frameNumber + 1;
    if (slot->frameNumber >= *next && (!oldest || slot->frameNumber < oldest->frameNumber)) oldest = slot;
  }
  if (oldest) *next = oldest->frameNumber + 1;
  if (end < *next) *next = 0;
  return oldest;
}

int main(int count, char** arguments) {
  const int camera = count > 1 ? atoi(arguments[1]) : 0;
  long framesLeft = count > 2 ? atol(arguments[2]) : -1;
  const int memory = OpenObject("/Global\\ORVA.VCAM.V.SHARE.MEMORY", camera),
            mutex = OpenObject("/ORVA.VCAM.V.MUTEX", camera);
  const off_t ringBytes = memory >= 0 && flock(memory, LOCK_SH) == 0 ? lseek(memory, 0, SEEK_END) : 0;
  const uint8_t* ring = mmap(NULL, (size_t)ringBytes, PROT_READ, MAP_SHARED, memory, 0);
  const Slot* first = (const Slot*)ring;
  if (mutex < 0 || ring == MAP_FAILED || !first->videoCapacity) {
    fprintf(stderr, "Camera %d doesn't run.\n", camera);
    return EXIT_FAILURE;
  }
  fprintf(stderr, "%ux%u, color space %08X, %g frames a second\n", first->width, first->height, first->colorSpace,
          first->frameRate);
  const size_t frameBytes = first->videoCapacity;
  uint8_t* frame = malloc(frameBytes);
  for (uint64_t next = 0; frame && framesLeft != 0 && first->videoCapacity == frameBytes;) {
    /* The frame is copied first: the camera must not wait for whoever reads our output. */
    flock(mutex, LOCK_EX);
    const Slot* slot = FindFrame(ring, sizeof(Slot) + frameBytes, &next);
    if (slot) memcpy(frame, slot + 1, frameBytes);
    flock(mutex, LOCK_UN);
    if (!slot)
      usleep(2000);
    else if (fwrite(frame, frameBytes, 1, stdout) == 1 && fflush(stdout) == 0)
      --framesLeft;
    else
      break;
  }
  free(frame);
  return framesLeft == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}
