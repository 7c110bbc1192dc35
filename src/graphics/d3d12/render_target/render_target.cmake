# The EDRAM emulation's part of qel_gpu_d3d12. It is included rather than added as a subdirectory
# because shaders are compiled in the folder that defines their target.
set(sources
  binder.cpp
  clear_pass.cpp
  dump_pass.cpp
  dump_shader.cpp
  edram_buffer.cpp
  edram_clear_pass.cpp
  formats.cpp
  host_depth_store.cpp
  options.cpp
  pass.cpp
  render_target.cpp
  render_target_cache.cpp
  resolve_copy_pass.cpp
  sample_emitter.cpp
  shader_builder.cpp
  transfer_pass.cpp
  transfer_pipelines.cpp
  transfer_shader.cpp
)
list(TRANSFORM sources PREPEND render_target/)
target_sources(qel_gpu_d3d12 PRIVATE ${sources})

# Compiles NAME and, for resolution scaling, NAME_scaled.
function(qel_resolve_shader source name)
  qel_shader(qel_gpu_d3d12 shaders/${source} NAME ${name} DEFINES ${ARGN})
  qel_shader(qel_gpu_d3d12 shaders/${source} NAME ${name}_scaled DEFINES ${ARGN} SCALED)
endfunction()

foreach(bpp 32 64)
  qel_resolve_shader(resolve_copy_fast.comp resolve_fast_${bpp}bpp BPP=${bpp} MSAA_4X=0)
  qel_resolve_shader(resolve_copy_fast.comp resolve_fast_${bpp}bpp_4x BPP=${bpp} MSAA_4X=1)
  qel_resolve_shader(resolve_clear.comp resolve_clear_${bpp}bpp BPP=${bpp})
endforeach()
foreach(bpp 8 16 32 64 128)
  qel_resolve_shader(resolve_copy_full.comp resolve_full_${bpp}bpp BPP=${bpp})
endforeach()
qel_shader(qel_gpu_d3d12 shaders/host_depth_store.comp NAME host_depth_store_1x DEFINES MSAA=0)
qel_shader(qel_gpu_d3d12 shaders/host_depth_store.comp NAME host_depth_store_2x DEFINES MSAA=1)
qel_shader(qel_gpu_d3d12 shaders/host_depth_store.comp NAME host_depth_store_4x DEFINES MSAA=2)
qel_shader(qel_gpu_d3d12 shaders/transfer.vert)
qel_shader(qel_gpu_d3d12 shaders/clear_words.vert)
qel_shader(qel_gpu_d3d12 shaders/clear_words.frag)
