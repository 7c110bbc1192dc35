#version 460

// Gives the depth of a draw without a pixel shader the precision of the guest's 20e4 format, by
// truncation or with ROUND to the nearest even value. Host targets hold half of the guest's depth.

#ifndef ROUND
layout(depth_less) out float gl_FragDepth;
#endif

const float kSmallestNormal = 1.0 / 32768.0;
const float kDenormalSteps = 34359738368.0;  // 2^35

float Quantize(float depth) {
  if (depth < kSmallestNormal) {
#ifdef ROUND
    return roundEven(depth * kDenormalSteps) / kDenormalSteps;
#else
    return floor(depth * kDenormalSteps) / kDenormalSteps;
#endif
  }
  // The mantissa has 20 bits instead of 23.
  uint bits = floatBitsToUint(depth);
#ifdef ROUND
  bits += 3u + ((bits >> 3) & 1u);
#endif
  return uintBitsToFloat(bits & ~7u);
}

void main() {
  // Reading the sample's number makes the shader run for each sample, with that sample's depth.
  float depth = gl_SampleID >= 0 ? gl_FragCoord.z : 0.0;
  gl_FragDepth = Quantize(clamp(depth, 0.0, 0.5));
}
