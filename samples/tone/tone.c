// Plays 440 Hz on the front left and surround right speakers for about eleven seconds.

#include <guest_audio.h>

#define FRAMES 2112
// The device is already running when the first frame arrives, and may take frames faster than they
// come until the output queue has filled. So the tone starts after the longest queue of silence.
#define SILENT_FRAMES 64
// The cosine and sine of the tone's phase step, 2 pi 440 / 48000.
#define STEP_COS 0.9983418166140283
#define STEP_SIN 0.057564026959567284

typedef struct {
  HANDLE driver;
  HANDLE finished;
  u32 frames;
  double cosine, sine;
  AUDIO_FRAME frame;
} Player;

static void continue_tone(Player* player) {
  for (u32 i = 0; i < AUDIO_FRAME_SAMPLES; ++i) {
    const double cosine = player->cosine, sine = player->sine;
    player->frame.samples[AUDIO_FRONT_LEFT][i] = (float)sine;
    player->frame.samples[AUDIO_SURROUND_RIGHT][i] = (float)sine;
    player->cosine = cosine * STEP_COS - sine * STEP_SIN;
    player->sine = sine * STEP_COS + cosine * STEP_SIN;
  }
}

void render(Player* const* argument) {
  Player* player = *argument;
  if (player->frames >= SILENT_FRAMES) continue_tone(player);
  XAudioSubmitRenderDriverFrame(player->driver, &player->frame);
  if (++player->frames == FRAMES) NtSetEvent(player->finished, 0);
}
GUEST_ENTRY(render_entry, render);

int guest_main(void) {
  static Player player = {.cosine = 0.5};
  NtCreateEvent(&player.finished, 0, 0, 0);
  const X_AUDIO_RENDER_CLIENT client = {(u32)render_entry, (u32)&player};
  if (XAudioRegisterRenderDriverClient(&client, &player.driver) != 0) return 1;
  DbgPrint("playing through driver %08X\n", player.driver);
  NtWaitForSingleObjectEx(player.finished, 0, 0, 0);
  return XAudioUnregisterRenderDriverClient(player.driver) != 0;
}
