/*
 * Holds the process-wide fold, surround mix and gain behind one mutex. Each call copies one whole
 * setting under the lock, so a reader never sees it half written, but a change can fall between
 * the reads of two settings.
 */
#include <qel/audio/output_mix.h>

#include <mutex>

namespace qel::audio {
namespace {

std::mutex mutex;  // guards the three settings
StereoFold stereo_fold;
SurroundMix surround_mix;
float output_gain = 1.0f;

template <typename T>
T Get(const T& setting) {
  const std::lock_guard lock(mutex);
  return setting;
}

template <typename T>
void Set(T& setting, const T& value) {
  const std::lock_guard lock(mutex);
  setting = value;
}

}  // namespace

void SetStereoFold(const StereoFold& fold) { Set(stereo_fold, fold); }
StereoFold GetStereoFold() { return Get(stereo_fold); }
void SetSurroundMix(const SurroundMix& mix) { Set(surround_mix, mix); }
SurroundMix GetSurroundMix() { return Get(surround_mix); }
void SetOutputGain(float gain) { Set(output_gain, gain); }
float GetOutputGain() { return Get(output_gain); }

}  // namespace qel::audio
