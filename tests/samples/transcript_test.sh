#!/bin/sh
# transcript_test.sh FILE COMMAND...: FILE holds what the guest says when COMMAND plays it, and then its exit value.
set -u
transcript=$1
shift
log=$(mktemp)
trap 'rm -f "$log"' EXIT
"$@" >"$log"
status=$?
{
  sed -E -e 's/^\[info\] \[krnl\] \[t[0-9]+\] (DbgPrint|OutputDebugStringA): //;t' -e '/^\[/d' "$log"
  echo "status $status"
} | diff "$transcript" - && exit
cat "$log"
exit 1
