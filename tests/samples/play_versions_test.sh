#!/usr/bin/env bash
# play_versions_test.sh: scripts/play notices that another version has taken a game's place, even if the file is older
# and only one instruction differs, or if a library comes or goes with it. The next start builds nothing.
set -euxo pipefail
scripts=$(realpath -m "$0/../../../scripts")
folder="$QEL_BUILD/tests/samples/play versions"
rm -rf "$folder" "$QEL_BUILD"/play/version_xex-*
mkdir -p "$folder/game"
cd "$folder"

echo 'int guest_main(void) { return VERSION; }' >version.c
for version in 1 2; do
  QEL_MKXEX=$QEL_BUILD/bin/mkxex "$scripts/guestcc" version.c -DVERSION=$version -o $version.xex
  touch -d "2020-01-0$version" $version.xex
done

expect() {  # EXIT_VALUE
  local status=0
  output=$("$scripts/play" game/version.xex 2>&1) || status=$?
  [ $status = "$1" ]
}
cp -p 2.xex game/version.xex
expect 2
cp -p 1.xex game/version.xex
expect 1
cp -p "$QEL_BUILD/guest/guest_dll/guest_dll.xex" game/version.xex
cp -p "$QEL_BUILD/guest/guest_dll/numbers.xex" game
expect 0
rm game/numbers.xex
cp -p 2.xex game/version.xex
expect 2
expect 2
[[ $output != *ninja* ]]
