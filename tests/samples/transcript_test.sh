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
  sed -E -f "$(dirname "$0")/../../scripts/guest_lines.sed" "$log"
  echo "status $status"
} | diff "$transcript" - && exit
cat "$log"
exit 1
