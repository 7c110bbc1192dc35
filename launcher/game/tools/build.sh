#!/usr/bin/env bash
# Builds the SDK in sdk/, and the game with it. The launcher runs this when it has no build pack.
set -euo pipefail
root=$(realpath -m "$0/../..")
source "$root/sdk/scripts/env"
cd "$root/port"
preset=linux-amd64-relwithdebinfo
build=out/build/$preset

# Files reach the disk some time after a build has written them, and a power cut leaves the others empty or cut off. Until
# all are there, this note names the boot in which the build ran; after another boot, everything is built anew.
note=$build/launcher-boot.txt
boot=$(</proc/sys/kernel/random/boot_id)
if [[ -e $note && $(<"$note") != "$boot" ]]; then
  rm -rf generated/default "$build"/{.ninja_log,CMakeCache.txt,CMakeFiles}
fi
mkdir -p "$build"
printf %s "$boot" >"$note"
trap 'sync -f "$build" && rm -f "$note"' EXIT
trap 'exit 1' HUP INT TERM  # waits for the command that is running

# A build with a pack uses the same folder. Its cache names other tools, and so does that of a repository that has moved
# or whose libraries have.
if [[ -e $build/launcher-pack.txt || ! $(cmake_noted "$build" QELSDK_DIR) -ef $root/sdk ||
  ! $(cmake_noted "$build" QEL_DEPS) -ef $QEL_DEPS ]]; then
  rm -rf "$build"/{launcher-pack.txt,CMakeCache.txt,CMakeFiles}
fi
cmake --preset $preset -DCMAKE_C_COMPILER=clang -DCMAKE_CXX_COMPILER=clang++ -DQELSDK_DIR="$root/sdk"
cmake --build "$build"
