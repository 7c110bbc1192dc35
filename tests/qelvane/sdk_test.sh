#!/usr/bin/env bash
# sdk_test.sh built|installed BUILD_FOLDER COMPILER: builds a game with a library of its own against the SDK, from a
# folder outside the source tree and without generated code at first, and runs it from yet another one. Against the
# installed SDK, it is a debug build.
set -euo pipefail
sdk=$1 build=$2 compiler=$3
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
qelvane=$build/bin/qelvane
package=-Dqelvane_DIR=$build
type=Release
if [ "$sdk" = installed ]; then
  cmake --install "$build" --prefix "$work/sdk" >/dev/null
  qelvane=$work/sdk/bin/qelvane
  package=-DCMAKE_PREFIX_PATH=$work/sdk
  type=Debug
fi

mkdir -p "$work/my games/Guest's" "$work/moved"
cp "$build"/guest/guest_dll/*.xex "$work/my games/Guest's"
cd "$work/my games"
"$qelvane" init --project-name "My Game" --project-root project --xex-path "Guest's/guest_dll.xex"

cd project
sed -i 's/^qelvane_setup_target(MyGame/& GPU_PLUGINS xenos/' CMakeLists.txt
cmake -S . -B build -G Ninja -DCMAKE_CXX_COMPILER="$compiler" -DCMAKE_BUILD_TYPE=$type "$package"
cmake --build build --target MyGame_codegen

# The function that loads the library is replaced by the game's own, which calls it.
function=$(awk -F'[()]' '/^DEFINE_QEL_FUNC/ { name = $2 } /XexLoadImage/ { print name; exit }' generated/*/MyGame_recomp.0.cpp)
cat >>src/main.cpp <<END
QEL_EXTERN($function) {
  __imp__$function(ctx, base);
  ctx.r3.u64 += 42;
}
END
cmake --build build

# A library that is found later takes part in the next build.
"$qelvane" init module --project-root . --xex-path "../Guest's/numbers.xex" --guest-path numbers.xex
cmake --build build

# Deleted code of a library is generated again.
rm -r generated/numbers
cmake --build build
[ -f generated/numbers/sources.cmake ]

mv build/*.so* build/MyGame "$work/moved"
cd "$work/moved"
status=0
./MyGame --gpu_plugin=xenos --game_data_root="$work/my games/Guest's" --user_data_root="$work/saves" | tee log || status=$?
grep "DXGI adapter" log
grep "3 \* 5 + 1 = 16" log
[ "$status" = 42 ]

# The build no longer asks for a library that was removed.
cd "$work/my games/project"
sed -i '/^\[\[modules\]\]/,$d' MyGame_manifest.toml
rm -r generated/numbers
cmake --build build
