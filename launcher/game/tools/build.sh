#!/usr/bin/env bash
# Builds the SDK in sdk/, and the game with it. The launcher runs this when it has no build pack.
set -euo pipefail
root=$(realpath -m "$0/../..")
source "$root/sdk/scripts/env"
cd "$root/port"
preset=linux-amd64-relwithdebinfo
build=out/build/$preset
trap 'exit 1' HUP INT TERM  # waits for the command that is running

# A build with a pack uses the same folder. Its cache names other tools, and so does that of a repository that has moved
# or whose libraries have.
if [[ -e $build/launcher-pack.txt || ! $(cmake_noted "$build" QELSDK_DIR) -ef $root/sdk ||
  ! $(cmake_noted "$build" QEL_DEPS) -ef $QEL_DEPS ]]; then
  rm -rf "$build"/{launcher-pack.txt,CMakeCache.txt,CMakeFiles}
fi
cmake --preset $preset -DCMAKE_C_COMPILER=clang -DCMAKE_CXX_COMPILER=clang++ -DQELSDK_DIR="$root/sdk"
cmake --build "$build"
