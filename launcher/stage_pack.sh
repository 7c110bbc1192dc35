#!/usr/bin/env bash
# stage_pack.sh CMAKE NINJA COMPILER BUILD PACK: makes the launcher's build pack from the SDK in the build folder BUILD.
# The tools are links to the machine's, because a build needs the machine's C++ library and headers anyway.
set -euo pipefail
cmake=$1 ninja=$2 llvm=$(dirname "$(realpath "$3")") build=$4 pack=$5

"$cmake" --install "$build" --prefix "$pack/qelvane-sdk/linux-amd64" >/dev/null
mkdir -p "$pack"/{codegen,llvm/bin,cmake/bin,ninja,plugin}
# A copy would not find the runtime, which it looks for relative to itself.
ln -sfn ../qelvane-sdk/linux-amd64/bin/qelvane "$pack/codegen/qelvanerd"
ln -sf "$llvm"/{clang,clang++,ld.lld,llvm-ar,llvm-ranlib} "$pack/llvm/bin"
ln -sfn "$cmake" "$pack/cmake/bin/cmake"
ln -sfn "$ninja" "$pack/ninja/ninja"
