/*
 * A program as users write it: plain C with the public header and the library, nothing else. It plays a recording in a
 * window, uses what a player can do, and then shows the same recording as a live stream. Returns NULL, or what failed.
 */
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <tessel/tessel.h>
#include <unistd.h>

#define MUST(what) \
  if (!(what)) return #what

typedef struct {
  atomic_int indexed;
  atomic_int ended;
  atomic_int drawn;
  atomic_int pictures;
  uint8_t* picture; /* the first one shown, YV12; there when `pictures` is not 0 */
  uint32_t width, height;
} State;

static void on_index(int32_t port, void* user) {
  ((State*)user)->indexed = Kavra_GetFileTotalFrames(port) != 0xFFFFFFFFu;
}

static void on_end(int32_t port, void* user) {
  (void)port;
  ((State*)user)->ended = 1;
}

static void on_draw(int32_t port, struct _cairo* context, void* user) {
  (void)port;
  if (context) ((State*)user)->drawn = 1;
}

static void on_display(const _KAVRA_DISPLAY_INFO_* info) {
  State* state = info->user;
  if (!state->picture) {
    state->picture = malloc(info->size);
    if (state->picture) memcpy(state->picture, info->data, info->size);
    state->width = info->width;
    state->height = info->height;
  }
  state->pictures++;
}

static int comes(atomic_int* what) {
  int i;
  for (i = 0; i < 3000 && !*what; ++i) usleep(10000);
  return *what;
}

static const char* play_file(int32_t port, const char* path, uintptr_t window, State* state) {
  static uint8_t jpeg[1 << 20];
  uint32_t size = 0, width = 0, height = 0, number;

  MUST(Kavra_SetFileRefCallBack(port, on_index, state));
  MUST(Kavra_OpenFile(port, path));
  MUST(Kavra_SetFileEndCallback(port, on_end, state));
  MUST(Kavra_SetDisplayCallBackEx(port, on_display, state));
  MUST(Kavra_RegisterDrawFun(port, on_draw, state));
  MUST(Kavra_SetDisplayBuf(port, 10));
  MUST(Kavra_PlaySound(port));
  MUST(Kavra_Play(port, window));
  MUST(comes(&state->indexed));
  MUST(comes(&state->drawn));
  MUST(comes(&state->pictures));

  MUST(Kavra_GetPictureSize(port, &width, &height));
  MUST(width == state->width && height == state->height);
  MUST(Kavra_GetJPEG(port, jpeg, sizeof jpeg, &size) && jpeg[0] == 0xFF && jpeg[1] == 0xD8);
  MUST(Kavra_ConvertToJpeg(state->picture, width * height * 3 / 2, width, height, 3, jpeg, sizeof jpeg, &size));

  MUST(Kavra_Pause(port, 1));
  MUST(Kavra_SetPlayPos(port, 0.5f));
  number = Kavra_GetCurrentFrameNum(port);
  MUST(number + 1 >= Kavra_GetFileTotalFrames(port) / 2);
  MUST(Kavra_OneByOne(port) && Kavra_GetCurrentFrameNum(port) == number + 1);
  MUST(Kavra_OneByOneBack(port) && Kavra_GetCurrentFrameNum(port) == number);
  MUST(Kavra_SetColor(port, 0, 90, 64, 64, 64));
  MUST(Kavra_RefreshPlay(port));
  MUST(Kavra_Play(port, window));
  MUST(Kavra_Fast(port) && Kavra_Fast(port) && Kavra_Fast(port));
  MUST(comes(&state->ended));
  MUST(Kavra_Stop(port));
  MUST(Kavra_CloseFile(port));
  return NULL;
}

static const char* play_stream(int32_t port, const char* path, uintptr_t window, State* state) {
  uint8_t block[4096];
  size_t length;
  FILE* file = fopen(path, "rb");
  MUST(file);
  state->pictures = state->ended = 0;
  MUST(Kavra_SetStreamOpenMode(port, 1));
  MUST(Kavra_OpenStream(port, NULL, 0, 1 << 20)); /* the format is found out */
  MUST(Kavra_SetDisplayCallBackEx(port, on_display, state));
  MUST(Kavra_SetFileEndCallback(port, on_end, state));
  MUST(Kavra_Play(port, window));
  while ((length = fread(block, 1, sizeof block, file)) > 0) {
    while (!Kavra_InputData(port, block, (uint32_t)length)) {
      MUST(Kavra_GetLastError(port) == KAVRA_ERR_FULL);
      usleep(2000);
    }
  }
  fclose(file);
  MUST(Kavra_InputData(port, NULL, KAVRA_END_OF_STREAM));
  MUST(comes(&state->ended));
  MUST(state->pictures > 0);
  MUST(Kavra_CloseStream(port));
  return NULL;
}

const char* RunUserProgram(const char* path, uintptr_t window) {
  State state = {0};
  int32_t port = -1;
  const char* failed;
  MUST(Kavra_GetPort(&port));
  failed = play_file(port, path, window, &state);
  if (!failed) failed = play_stream(port, path, window, &state);
  free(state.picture);
  if (!Kavra_FreePort(port) && !failed) failed = "Kavra_FreePort";
  return failed;
}
