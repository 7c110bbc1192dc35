#!/bin/sh
# analyse_samples.sh QELPROBE FOLDER: the analysis finds as many functions in every guest program of
# the folder as its symbol table names, and in the demo exactly those of its listing.
set -eu
root=$(cd "$(dirname "$0")/../.." && pwd)
. "$root/scripts/env"
qelprobe=$1
cd "$2"
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

failed=0
for image in $(find "$PWD" -name '*.xex'); do
  printf 'file_path = "%s"\nout_directory_path = "generated"\n' "$image" >"$work/image.toml"
  "$qelprobe" analyse "$work/image.toml" --log_level=error >"$work/listing"
  found=$(tail -n 1 "$work/listing")
  named=$(llvm-readelf --symbols "${image%.xex}.elf" | grep -c ' FUNC ')
  [ "$found" = "$named functions" ] || { echo "$image: found $found, but it has $named"; failed=1; }
  [ "${image##*/}" != demo.xex ] || diff "$root/samples/demo/listing.txt" "$work/listing" || failed=1
done
exit $failed
