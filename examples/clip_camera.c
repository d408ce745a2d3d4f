/* Plays an animation clip into a virtual camera: clip_camera picture_in_picture.ini [camera] [seconds]
 * Every sprite shows the bouncing ball. Another process gets the frames with virtual_camera_reader, or as a camera
 * where there is a device of v4l2loopback: see docs/guides/virtual_camera_and_clips.md. */
#include "live_scene.h"

/* Runs one loop at the scene's frame rate: it paints the ball, gives the same picture to every
   sprite, has the clip draw its stage, and passes that stage to the camera. Loading the clip
   yields the size that the camera is set to, so it comes first. */
int main(int count, char** arguments) {
  if (count < 2) {
    fputs("usage: clip_camera CLIP.ini [camera] [seconds]\n", stderr);
    return EXIT_FAILURE;
  }
  const uint32_t cameraNumber = count > 2 ? (uint32_t)atoi(arguments[2]) : 0, renders = 1;
  /* Without the argument the demo runs for 60 seconds. An argument that atoi reads as 0 feeds no
     frame at all. */
  const int frames = (count > 3 ? atoi(arguments[3]) : 60) * FRAME_RATE;
  const double now = 0;

  void *clip = NULL, *camera = NULL;
  uint32_t clipFrames, sprites, colorSpace, width, height;
  Check(ORVA_CREATE_ANIMATION_CLIP(arguments[1], &clip, &clipFrames, &sprites, &colorSpace, &width, &height),
        "Loading the clip");
  Check(ORVA_START_ANIMATION_CLIP(clip), "Starting the clip");
  Check(ORVA_CREATE_VIRTUAL_CAMERA(cameraNumber, &camera), "Creating the camera");
  Check(ORVA_SET_VIDEO_VIRTUAL_CAMERA_PROPERTY(camera, ORVA_COLOR_YUY2, width, height, FRAME_RATE),
        "Setting the format");
  Check(ORVA_START_VIRTUAL_CAMERA(camera), "Starting the camera");

  struct timespec due = {0};
  for (int number = 0; number < frames; ++number, WaitForNextFrame(&due)) {
    /* The scene repeats after FRAMES frames: number FRAMES is painted like number 0. */
    PaintFrame((double)(number % FRAMES) / FRAME_RATE);
    for (uint32_t sprite = 0; sprite < sprites; ++sprite)
      Check(ORVA_SET_ANIMATION_CLIP_SPRITE_BUFFER(clip, sprite, ORVA_COLOR_RGB24, WIDTH, HEIGHT, (const uint8_t*)frame,
                                                  sizeof frame, RESERVED),
            "Filling a sprite");
    uint8_t* stage = NULL;
    uint32_t clipFrame, length;
    Check(ORVA_STEP_ANIMATION_CLIP(clip, &clipFrame, &stage, &length, renders), "Drawing the stage");
    /* The stage is described by the clip's own colorSpace, which may differ from the YUY2 that the
       camera was set to. */
    Check(ORVA_SET_VIDEO_VIRTUAL_CAMERA_UNCOMPRESSION_BUFFER(camera, colorSpace, (int32_t)width, (int32_t)height, stage,
                                                             length, now),
          "Feeding the camera");
  }

  Check(ORVA_DESTROY_VIRTUAL_CAMERA(camera), "Destroying the camera");
  Check(ORVA_DESTROY_ANIMATION_CLIP(clip), "Destroying the clip");
  return EXIT_SUCCESS;
}
