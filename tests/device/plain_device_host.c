/* This host in plain C knows nothing of the library but orva.h. It records the first device of the machine: */
#include "orva.h"

#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <threads.h>

#define MUST(condition) \
  if (!(condition)) exit(__LINE__)

static const char *fileName, *finishedName;
static int wanted;
static atomic_int frames, isDone;

static uint32_t OnFrame(void* device, double time, uint8_t* frame, uint32_t length, void* user) {
  (void)time, (void)length, (void)user;
  if (!frame) return 0;
  /* Starting before the frame is counted, inside its own callback, gets frame 0 into the file,
     too. */
  if (frames == 0) MUST(ORVA_START_RECORD(device, 0, fileName, ORVA_CHANNEL_DEFAULT, 0, 0, 0, 0, NULL) == 0);
  ++frames;
  return 0;
}

static void OnDone(void* device, uint32_t channel, const char* name, void* user) {
  (void)device, (void)channel, (void)name, (void)user;
  FILE* finished = fopen(finishedName, "rb");
  /* By now the file has its final name, and none is left under the pattern it was started with. */
  MUST(finished && !fopen(fileName, "rb"));
  fclose(finished);
  isDone = 1;
}

int main(int count, char** arguments) {
  MUST(count == 4);
  fileName = arguments[1], finishedName = arguments[2], wanted = atoi(arguments[3]);
  const char* names[8];
  uint32_t found = 8;
  /* found goes in as the room in names and comes back as the number of devices. */
  MUST(ORVA_DEVICE_ENUMERATION(names, &found, NULL, NULL, NULL, NULL, NULL, NULL, 1) == 0 && found);

  void* device;
  MUST(ORVA_CREATE(names[0], 0, 0, &device, 0, 0) == 0);
  MUST(ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(device, OnFrame, NULL) == 0);
  MUST(ORVA_REGISTER_RECORD_DONE_CALLBACK(device, 0, OnDone, NULL) == 0);
  MUST(ORVA_RUN(device) == 0);
  while (frames < wanted) thrd_sleep(&(struct timespec){.tv_nsec = 1000000}, NULL);
  MUST(ORVA_STOP_RECORD(device, 0, 0, 60000) == 0);
  /* The stop returns only after OnDone has run. */
  MUST(isDone);
  MUST(ORVA_STOP(device) == 0);
  MUST(ORVA_DESTROY(device) == 0);
  return 0;
}
