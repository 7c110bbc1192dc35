#!/usr/bin/env bash
# Builds the SDK in sdk/, and the game with it. The launcher runs this when it has no build pack.
set -euo pipefail
root=$(realpath -m "$0/../..")
source "$root/sdk/scripts/env"
cd "$root/port"
preset=linux-amd64-relwithdebinfo
build=out/build/$preset

# A build with a pack uses the same folder. Its cache names other tools, and so does that of a repository that has moved.
if [ -e "$build/launcher-pack.txt" ] || ! grep -qsxF "QELSDK_DIR:PATH=$root/sdk" "$build/CMakeCache.txt" ||
  ! grep -qsxF "QEL_DEPS:PATH=$QEL_DEPS" "$build/CMakeCache.txt"; then
  rm -rf "$build"/{launcher-pack.txt,CMakeCache.txt,CMakeFiles}
fi
cmake --preset $preset -DCMAKE_C_COMPILER=clang -DCMAKE_CXX_COMPILER=clang++ -DQELSDK_DIR="$root/sdk"
cmake --build "$build"
