#!/usr/bin/env bash
# scripts_test.sh: each preset is built in a folder of its own, and a scripts/play that has to wait for another says so.
set -euo pipefail
scripts=$(cd "$(dirname "$0")/../../scripts" && pwd)
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT

printf '#!/bin/sh\necho "$@"\n' >"$folder/cmake"
chmod +x "$folder/cmake"
built=$(env -u QEL_BUILD PATH="$folder:$PATH" QEL_PRESET=debug "$scripts/build")
echo "$built"
[[ $built == *"--build build/debug"* ]]

mkdir "$folder/play"
exec 9>"$folder/play/lock"
flock 9
read -r line < <(QEL_BUILD=$folder exec "$scripts/play" 2>&1 9>&-)
kill $!
echo "$line"
[[ $line == *"waiting for another scripts/play"* ]]
