#pragma once

// How the guest's six channels reach the speakers. Process-wide; any thread may call these.
namespace qel::audio {

// For stereo devices: the weights with which the other channels join the front pair.
struct StereoFold {
  float center = 0.70710677f;
  float surround = 0.70710677f;
  float lfe = 0.0f;
  float scale = 0.58578646f;  // 2 - sqrt(2)
};

// For surround devices: the levels of the channels other than the front pair.
struct SurroundMix {
  float center = 1.0f;
  float surround = 1.0f;
  float lfe = 1.0f;
};

void SetStereoFold(const StereoFold& fold);
StereoFold GetStereoFold();
void SetSurroundMix(const SurroundMix& mix);
SurroundMix GetSurroundMix();
void SetOutputGain(float gain);
float GetOutputGain();

}  // namespace qel::audio
