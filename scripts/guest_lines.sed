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

# Drop the runtime's routine lines, and send its warnings and errors to the error output.
/^\[(trace|debug|info)\]/d
/^\[/ {
  w /dev/stderr
  d
}
