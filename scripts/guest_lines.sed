# For sed -E: reduces a game's console output to what the guest printed, and to trouble.

# The hold space has the first line of the current log entry. A routine entry may continue with a list.
/^\[/h
/^\* / {
  G
  /\n\[(trace|debug|info)\] \[gpu\]/d
  s/\n.*//
  b
}

# A guest's debug output is logged with the name of the export that it called. Keep only the text.
s/^\[info\] \[krnl\] \[t[0-9]+\] (DbgPrint|OutputDebugString[AW]|RtlOutputDebugString): //
t

# Warnings that most starts print and that need nothing from the player. They remain in the log file.
/^\[warning\] .*SDL GameControllerDB: file 'gamecontrollerdb\.txt' does not exist/d
/^\[warning\] .*Unable to load Japanese font/d
/^\[warning\] .*2x MSAA is not supported, emulated/d

# What Wayland's, PipeWire's and ALSA's libraries print while SDL probes them. If no back end works, the runtime says so.
/^error: XDG_RUNTIME_DIR /d
/^\[[WE]\]\[[0-9.:]+\] pw\.conf /d
/^ALSA lib /d

# Drop the runtime's routine lines, and send its warnings and errors to the error output.
/^\[(trace|debug|info)\]/d
/^\[/ {
  w /dev/stderr
  d
}
