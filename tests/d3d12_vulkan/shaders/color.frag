#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d12_registers.glsl"
#extension GL_ARB_shader_stencil_export : enable

layout(CBV(0)) uniform Constants { vec4 color; };
layout(location = 0) out vec4 target0;
layout(location = 2) out vec4 target2;

void main() {
  target0 = target2 = color;
#ifdef PER_SAMPLE
  target0 = vec4(gl_SamplePosition, 0, 0);
  gl_FragStencilRefARB = gl_SampleID + 10;
#endif
}
