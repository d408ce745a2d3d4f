/* Records five seconds of moving frames, a tone and a line of text: record_demo <file.mp4> */
#include "check.h"
#include "scene.h"

/* The recorder is addressed by this number in each call; there is no handle to create or destroy. */
enum { RECORDER = 0, TEXT_OBJECT = 0, NO_OFFSET = 0, NO_SEGMENTS = 0 };

/* A callback can't return its status to main, so it writes the code through the user pointer into
   main's variable, which is looked at after the recording has stopped. */
static void OnFailure(uint32_t recorder, const char* fileName, uint32_t failure, void* firstFailure) {
  (void)recorder, (void)fileName;
  *(uint32_t*)firstFailure = failure;
}

static void ShowText(int second) {
  const uint32_t white = 0xFFFFFFFF, clear = 0, black = 0xFF000000, outlineWidth = 5, opaque = 255;
  const int32_t left = 40, top = 30, sizeOfText = 0, noIndent = 0;
  const uint32_t points = 36;
  const double forever = 0;
  char text[64];
  snprintf(text, sizeof text, "Recorded with Orva  0:%02d", second);
  Check(ORVA_SET_OSD_SHARE_RECORD_TEXT_EX(RECORDER, TEXT_OBJECT, left, top, sizeOfText, sizeOfText, text, "DejaVu Sans",
                                          ORVA_FONT_BOLD, points, white, clear, black, outlineWidth, opaque, noIndent,
                                          noIndent, ORVA_TEXT_ALIGN_LEFT, ORVA_OSD_STAGE_RECORDED, forever),
        "Setting the text");
}

/* Both formats are set before the start. The GOP equals the frame rate, which gives a key frame
   for each second of video. */
static void StartRecord(const char* fileName) {
  const uint32_t bitRate = 4000000, gop = FRAME_RATE;
  Check(ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(RECORDER, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ORVA_COLOR_YV12, WIDTH,
                                             HEIGHT, FRAME_RATE, ORVA_RATE_CONSTANT, QUALITY, bitRate, gop,
                                             SQUARE_PIXELS, SQUARE_PIXELS, NO_WINDOW, NO_STRETCH, ORVA_ASPECT_DEFAULT),
        "Setting the video format");
  Check(ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY(RECORDER, ORVA_ENCODER_SOFTWARE, ORVA_AUDIO_AAC, CHANNELS, SAMPLE_BITS,
                                             SAMPLE_RATE),
        "Setting the audio format");
  const uint32_t flags = ORVA_RECORD_FILE | ORVA_RECORD_ENCODE | ORVA_RECORD_ON_FEEDING_THREAD;
  Check(ORVA_START_SHARE_RECORD(RECORDER, fileName, flags, NO_OFFSET, NO_OFFSET, NO_SEGMENTS, NO_SEGMENTS, NULL),
        "Starting the recording");
}

static void Feed(int number) {
  /* The cast matters: whole-number division would give 0 for the entire first second. Frame 45
     gets the time 1.5 and the stamp 2.5. */
  const double time = (double)number / FRAME_RATE;
  const double stamp = 1 + time; /* any origin will do, but a stamp of 0 means "now" */
  /* The text changes before the frame is fed, at frames 0, 30, 60, 90 and 120, so it runs from
     0:00 to 0:04. */
  if (number % FRAME_RATE == 0) ShowText(number / FRAME_RATE);
  PaintFrame(time);
  Check(ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(RECORDER, ORVA_COLOR_RGB24, WIDTH, HEIGHT,
                                                         (const uint8_t*)frame, sizeof frame, stamp),
        "Feeding a frame");
  /* This fills the shared buffer with 48000 / 30 = 1600 samples a channel, exactly as long as one
     frame lasts. The equal stamps keep sound and picture together. */
  MakeAudio(time);
  Check(ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(RECORDER, (const uint8_t*)audio, sizeof audio, stamp),
        "Feeding audio");
}

int main(int count, char** arguments) {
  const char* fileName = count > 1 ? arguments[1] : "orva-demo.mp4";
  uint32_t failure = 0;
  /* Registered before the start, so that a failure from then on is noted. */
  Check(ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK(RECORDER, OnFailure, &failure), "Registering a callback");
  StartRecord(fileName);
  /* Nothing here waits for the clock. The stamps carry the timing, so the five seconds may be
     recorded faster or slower than they play. */
  for (int number = 0; number < FRAMES; ++number) {
    Feed(number);
    /* With 150 frames this prints after every 15th, in steps of 10 %. */
    if ((number + 1) % (FRAMES / 10) == 0) printf("\rRecording: %3d %%", (number + 1) * 100 / FRAMES);
    fflush(stdout);
  }
  Check(ORVA_STOP_SHARE_RECORD(RECORDER, WAIT, LONGEST_WAIT), "Finishing the file");
  /* Looked at after the stop, so that a failure while the file is being finished counts too. It is
     still 0 if OnFailure never ran. */
  Check(failure, "Recording");
  printf("\nThe video is in %s\n", fileName);
  return EXIT_SUCCESS;
}
