# Fills TEMPLATE's @COMMIT_SUFFIX@ with the commit of the source tree, as "+1234567", and VERSION. Leaves an output that
# says so already untouched.
execute_process(COMMAND git -C ${CMAKE_CURRENT_LIST_DIR} rev-parse --short=9 HEAD
  OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
if(commit)
  set(COMMIT_SUFFIX "+${commit}")
endif()
configure_file(${TEMPLATE} ${OUTPUT} @ONLY)
