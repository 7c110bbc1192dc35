#!/bin/sh
# analyse_samples.sh QELPROBE FOLDER: the analysis finds the functions that the symbol table of each guest program in
# the folder names, and few others; and in the demo exactly those of its listing.
set -eu
root=$(realpath -m "$0/../../../..")
. "$root/scripts/env"
qelprobe=$1
cd "$2"
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

failed=0
for image in $(find "$PWD" -name '*.xex'); do
  name=$(basename "$image" .xex)
  printf 'file_path = "%s"\nout_directory_path = "generated"\n' "$image" >"$work/image.toml"
  config=$root/samples/$name/$name.toml
  [ ! -f "$config" ] || printf 'includes = ["%s"]\n' "$config" >>"$work/image.toml"
  "$qelprobe" analyse "$work/image.toml" --log_level=error >"$work/listing"
  sed -nE 's/^[a-z_]+ +([0-9A-F]{8})-[0-9A-F]{8} [^ ].*/\1/p' "$work/listing" | sort -u >"$work/found"
  llvm-readelf --symbols "${image%.xex}.elf" | awk '$4 == "FUNC" {print toupper($2)}' | sort -u >"$work/named"
  lost=$(comm -13 "$work/found" "$work/named")
  [ -z "$lost" ] || { echo "$image: lost" $lost; failed=1; }
  # Cases of a switch and constants in the code may look like functions.
  others=$(comm -23 "$work/found" "$work/named")
  [ "$(echo "$others" | wc -w)" -le 5 ] || { echo "$image: took for functions" $others; failed=1; }
  [ "$name" != demo ] || diff "$root/samples/demo/listing.txt" "$work/listing" || failed=1
done
exit $failed
