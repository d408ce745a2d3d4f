/* Records five seconds of the desktop: desktop_demo <file.mp4> */
#include "check.h"

#include <stdatomic.h>
#include <threads.h>

/* Runs the desktop as a device, records it for a fixed time while showing progress, and then
   judges the result. The callbacks only set three atomic variables, and the main thread polls or
   reads these. The device must have delivered a frame before the recording starts, and it is
   stopped and destroyed before the outcome is checked. */
enum { CHANNEL = 0, SECONDS = 5, STEPS_A_SECOND = 10, MOST_DEVICES = 64 };

/* The callbacks come on threads of the library. */
static atomic_uint frames, failure, isFileDone;

static uint32_t OnFrame(void* device, double time, uint8_t* frame, uint32_t length, void* user) {
  (void)device, (void)time, (void)length, (void)user;
  /* A call without a frame is not counted, so it can't end the wait in RunDesktop. */
  if (frame) ++frames;
  return 0;
}

static void OnFailure(void* device, uint32_t channel, const char* fileName, uint32_t error, void* user) {
  (void)device, (void)channel, (void)fileName, (void)user;
  failure = error;
}

static void OnFileDone(void* device, uint32_t channel, const char* fileName, void* user) {
  (void)device, (void)channel, (void)fileName, (void)user;
  isFileDone = 1;
}

/* With 10 steps a second this sleeps 100,000,000 ns. The value must stay below a whole second, so
   STEPS_A_SECOND has to be more than 1. */
static void Pause(void) { thrd_sleep(&(struct timespec){.tv_nsec = 1000000000 / STEPS_A_SECOND}, NULL); }

static void ListDevices(void) {
  const uint32_t onlyResponding = 1;
  const char* names[MOST_DEVICES];
  uint32_t count = MOST_DEVICES;
  Check(ORVA_DEVICE_ENUMERATION(names, &count, NULL, NULL, NULL, NULL, NULL, NULL, onlyResponding), "Listing devices");
  printf("Sources of frames:");
  /* The count went in as the room in the array. The second condition keeps the loop inside the
     array even if a larger count comes back. */
  for (uint32_t i = 0; i < count && i < MOST_DEVICES; ++i) printf(" %s", names[i]);
  printf("\n");
}

/* A run is a request; the first frame shows that the device runs. */
static void* RunDesktop(void) {
  void* desktop = NULL;
  Check(ORVA_CREATE("DESKTOP", /*index=*/0, NO_WINDOW, &desktop, NO_STRETCH, ORVA_ASPECT_DEFAULT),
        "Opening the desktop");
  Check(ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(desktop, OnFrame, NULL), "Registering a callback");
  Check(ORVA_REGISTER_RECORD_FAIL_CALLBACK(desktop, CHANNEL, OnFailure, NULL), "Registering a callback");
  Check(ORVA_REGISTER_RECORD_DONE_CALLBACK(desktop, CHANNEL, OnFileDone, NULL), "Registering a callback");
  Check(ORVA_RUN(desktop), "Running the desktop");
  /* This gives the device at most 300 steps of a tenth of a second, or about 30 seconds, and stops
     at the first frame. */
  for (int step = 0; step < 30 * STEPS_A_SECOND && !frames; ++step) Pause();
  Check(frames ? ORVA_STATUS_SUCCESS : ORVA_STATUS_TIMED_OUT, "Waiting for the first frame");
  return desktop;
}

static void Record(void* desktop, const char* fileName) {
  const uint32_t gop = 60, noOffset = 0, noSegments = 0;
  Check(ORVA_SET_VIDEO_RECORD_PROPERTY(desktop, CHANNEL, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ORVA_RATE_QUALITY,
                                       QUALITY, ORVA_KEEP, gop, SQUARE_PIXELS, SQUARE_PIXELS, ORVA_SIZE_FULL),
        "Setting the video format");
  Check(ORVA_START_RECORD(desktop, CHANNEL, fileName, ORVA_CHANNEL_DEFAULT | ORVA_RECORD_VIDEO_ONLY, noOffset, noOffset,
                          noSegments, noSegments, NULL),
        "Starting the recording");
  /* Frames have been counted since the device began to run, so the progress line subtracts those
     that came before the recording. */
  const unsigned before = frames;
  for (int step = 1; step <= SECONDS * STEPS_A_SECOND; ++step) {
    Pause();
    /* Progress is printed at every fifth step, or twice a second: step 5 of 50 shows 10 %. */
    if (step % (STEPS_A_SECOND / 2)) continue;
    printf("\rRecording: %3d %%, %u frames", step * 100 / (SECONDS * STEPS_A_SECOND), frames - before);
    fflush(stdout);
  }
  Check(ORVA_STOP_RECORD(desktop, CHANNEL, WAIT, LONGEST_WAIT), "Finishing the file");
}

int main(int count, char** arguments) {
  const char* fileName = count > 1 ? arguments[1] : "orva-desktop.mp4";
  ListDevices();
  void* desktop = RunDesktop();
  Record(desktop, fileName);
  Check(ORVA_STOP(desktop), "Stopping the desktop");
  Check(ORVA_DESTROY(desktop), "Closing the desktop");
  /* This stays 0, which passes as success, unless OnFailure has stored an error. It is checked
     before isFileDone so that the library's own error is reported rather than the general one. */
  Check(failure, "Recording");
  Check(isFileDone ? ORVA_STATUS_SUCCESS : ORVA_STATUS_FAILED, "Finishing the file");
  printf("\nThe video is in %s\n", fileName);
  return EXIT_SUCCESS;
}
