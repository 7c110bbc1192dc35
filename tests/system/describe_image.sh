#!/bin/sh
# describe_image.sh QELPROBE MKXEX PROGRAM.elf: packs the program and holds what qelprobe says of the image against
# what the linker wrote into the file.
set -eu
image=$(mktemp)
trap 'rm -f "$image"' EXIT
"$2" "$3" -o "$image"
described=$("$1" xex "$image")

expect() {
  echo "$described" | grep -qiE "$1" || { printf 'missing: %s\nin:\n%s\n' "$1" "$described"; exit 1; }
}

readelf=/usr/lib/llvm-19/bin/llvm-readelf
entry=$($readelf -h "$3" | sed -n 's/.*Entry point address: *0x//p')
expect "^entry point +$entry"
$readelf -S "$3" | sed -n 's/^ *\[ *[0-9]*\] //p' | while read -r name type address offset size _ flags _; do
  case $flags in *A*) ;; *) continue ;; esac
  size=$(printf %X "0x$size")
  [ "$size" = 0 ] && continue
  expect "^section +$address +size $size +\\$name"
  if [ "$name" = .tls ]; then expect "^thread data +$address +size $size,"; fi
done
thunk=$($readelf -s "$3" | awk '$8 == "OutputDebugStringA" {print $2}')
expect "^import +$thunk .* OutputDebugStringA"
