# qel_relink_after_loss(library): when the shared library has lost a function or a variable, its users are relinked, so
# that the linker reports who still needs it.
function(qel_relink_after_loss target)
  set(exports ${CMAKE_CURRENT_BINARY_DIR}/${target}.exports)
  add_custom_command(TARGET ${target} POST_BUILD
    COMMAND ${CMAKE_NM} -D --defined-only --no-weak --format=just-symbols $<TARGET_FILE:${target}> > ${exports}.new
    COMMAND sh -c [=[[ -f "$0.lost" ] && LC_ALL=C comm -23 "$0" "$0.new" | cmp -s - /dev/null || cp "$0.new" "$0.lost"]=]
      ${exports}
    COMMAND ${CMAKE_COMMAND} -E rename ${exports}.new ${exports}
    BYPRODUCTS ${exports}.lost
    VERBATIM)
  set_target_properties(${target} PROPERTIES INTERFACE_LINK_DEPENDS $<BUILD_INTERFACE:${exports}.lost>)
endfunction()
