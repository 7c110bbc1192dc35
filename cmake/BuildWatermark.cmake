# Writes OUTPUT, the source of the debug overlay's watermark, from VERSION, CONFIG and the current commit. The time in it
# is that of the first build of this commit, so that building again relinks nothing.
execute_process(COMMAND git -C ${CMAKE_CURRENT_LIST_DIR} rev-parse --short=9 HEAD
  OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
if(commit)
  set(commit .g${commit})
endif()
set(build "build: qelvane-v${VERSION}.0-dev${commit}-linux-amd64-${CONFIG}@")

if(EXISTS ${OUTPUT})
  file(READ ${OUTPUT} previous)
  string(FIND "${previous}" "${build}" position)
  if(NOT position EQUAL -1)
    return()
  endif()
endif()
string(TIMESTAMP time "%Y%m%d_%H%M")
file(WRITE ${OUTPUT} "#include \"ui/overlay/build_watermark.h\"\n\nconst char qel::ui::kBuildWatermark[] = \"${build}${time}\";\n")
