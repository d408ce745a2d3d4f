/* Cuts, joins, transcodes and plays a recording of five seconds or more: edit_demo <recording.mp4> <directory> */
#include "check.h"

#include <pthread.h>
#include <stdatomic.h>
#include <unistd.h>

/* Runs four steps in a chain, where each output file is an input of a later step: cut, join,
   transcode, play. Cutting and joining block the main thread, so a Watch lets a second thread draw
   their progress. Transcoding reports through a callback instead, and playing is polled for its
   position. */
enum { BAR_WIDTH = 40, POLL_MICROSECONDS = 20000, LONGEST_NAME = 4096 };

static void ShowProgress(const char* step, double percent) {
  printf("\r%-12s [", step);
  /* At 50 percent the limit is 50 * 40 / 100 = 20, so places 0 to 19 are filled. */
  for (int i = 0; i < BAR_WIDTH; ++i) putchar(i < percent * BAR_WIDTH / 100 ? '#' : ' ');
  printf("] %3.0f %%", percent);
  fflush(stdout);
}

/* Exports and merges work on the calling thread, and write their progress where another one can read it. */
typedef struct {
  const char* step;
  /* The library writes this through a plain pointer while the other thread reads it. */
  double percent;
  atomic_bool isOver;
  pthread_t thread;
} Watch;

static void* ShowUntilOver(void* context) {
  Watch* watch = context;
  for (int isLast = 0; !isLast; usleep(POLL_MICROSECONDS)) {
    /* The flag is read before the percentage, so one more round is drawn after the work has ended.
       In the other order the bar could stop short of the final value. */
    isLast = watch->isOver;
    double percent;
    __atomic_load(&watch->percent, &percent, __ATOMIC_RELAXED);
    ShowProgress(watch->step, percent);
  }
  return NULL;
}

/* The result is passed straight on as an argument of the export or merge, so the thread is already
   drawing when that work begins. */
static double* BeginWatching(Watch* watch) {
  Check(pthread_create(&watch->thread, NULL, ShowUntilOver, watch), "Starting a thread");
  return &watch->percent;
}

static void EndWatching(Watch* watch, uint32_t status) {
  /* The thread must be joined before the caller returns, since the Watch is on the caller's stack.
     Joining before Check also keeps the bar from being drawn over an error message. */
  watch->isOver = 1;
  pthread_join(watch->thread, NULL);
  Check(status, watch->step);
  putchar('\n');
}

static void* Open(const char* name, double* seconds) {
  void* file = NULL;
  Check(ORVA_OPEN_FILE(name, &file, ORVA_ENCODER_SOFTWARE, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, seconds,
                       NULL, NULL, NULL, NO_WINDOW, NO_STRETCH, ORVA_ASPECT_DEFAULT, RESERVED),
        "Opening a file");
  return file;
}

/* Exports the fourth second, and then the second. */
static void Cut(const char* source, const char* output) {
  void* file = Open(source, NULL);
  Watch watch = {.step = "Cutting"};
  /* The count of 2 stands for two pairs of start and end in seconds, and the pairs are written in
     the order given. */
  EndWatching(&watch, ORVA_EXPORT_FILE_EX(file, output, BeginWatching(&watch), /*count=*/2, 3.0, 4.0, 1.0, 2.0));
  ORVA_DESTROY_FILE(file);
}

static void Join(const char* first, const char* second, const char* output) {
  Watch watch = {.step = "Joining"};
  EndWatching(&watch, ORVA_MERGE_FILES(first, second, output, BeginWatching(&watch)));
}

static uint32_t OnTranscoderProgress(void* transcoder, double percent, void* user) {
  (void)transcoder, (void)user;
  ShowProgress("Transcoding", percent);
  return 0;
}

static void Transcode(const char* source, const char* output) {
  const uint32_t width = 640, height = 360, bitRate = 800000;
  void* transcoder = NULL;
  double frameRate = 0;
  /* Only the frame rate is asked of the source. It is passed on below, so the output keeps it
     while the size and bit rate change. */
  Check(ORVA_CREATE_FILE_TRANSCODER(source, &transcoder, ORVA_ENCODER_SOFTWARE, NULL, NULL, NULL, &frameRate, NULL,
                                    NULL, NULL, NULL, NULL, NULL, NULL, NULL),
        "Creating the transcoder");
  Check(ORVA_SET_VIDEO_FILE_TRANSCODER_PROPERTY(transcoder, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, width, height,
                                                frameRate, ORVA_KEEP, ORVA_KEEP, bitRate, ORVA_KEEP, SQUARE_PIXELS,
                                                SQUARE_PIXELS),
        "Setting the video format");
  Check(ORVA_REGISTER_FILE_TRANSCODER_CALLBACK(transcoder, OnTranscoderProgress, NULL), "Registering a callback");
  Check(ORVA_START_FILE_TRANSCODER(transcoder, output), "Transcoding");
  ORVA_DESTROY_FILE_TRANSCODER(transcoder);
  putchar('\n');
}

static uint32_t CountFrame(void* file, double time, uint8_t* frame, uint32_t length, void* count) {
  (void)file, (void)time, (void)length;
  if (frame) ++*(atomic_int*)count;
  return 0;
}

static void Play(const char* name) {
  double seconds = 0, position = 0;
  atomic_int frames = 0;
  /* The callback holds a pointer to the local counter, so the file is destroyed before this
     function returns. */
  void* file = Open(name, &seconds);
  Check(ORVA_REGISTER_VIDEO_DECODER_FILE_CALLBACK(file, CountFrame, &frames), "Registering a callback");
  Check(ORVA_PLAY_FILE(file), "Playing");
  /* A length of 0 skips the loop, and with it the division by zero in the percentage. */
  while (position < seconds) {
    usleep(POLL_MICROSECONDS);
    Check(ORVA_GET_FILE_POSITION(file, &position), "Reading the position");
    ShowProgress("Playing", 100 * position / seconds);
  }
  ORVA_DESTROY_FILE(file);
  printf("\n%d frames in %.1f s of %s\n", frames, seconds, name);
}

int main(int count, char** arguments) {
  if (count != 3) {
    fprintf(stderr, "usage: edit_demo <recording.mp4> <directory>\n");
    return EXIT_FAILURE;
  }
  char cut[LONGEST_NAME], joined[LONGEST_NAME], small[LONGEST_NAME];
  /* A path that is too long for the buffer is cut off instead of written past its end. */
  snprintf(cut, sizeof cut, "%s/orva-cut.mp4", arguments[2]);
  snprintf(joined, sizeof joined, "%s/orva-joined.mp4", arguments[2]);
  snprintf(small, sizeof small, "%s/orva-small.mp4", arguments[2]);
  Cut(arguments[1], cut);
  /* The cut of two seconds is added after the whole recording, so five seconds become about seven. */
  Join(arguments[1], cut, joined);
  Transcode(joined, small);
  Play(small);
  return EXIT_SUCCESS;
}
