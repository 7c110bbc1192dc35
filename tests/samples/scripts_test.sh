#!/usr/bin/env bash
# scripts_test.sh: a script finds its folder when started through a link or with CDPATH set, each preset is built in a
# folder of its own, and a build folder is configured anew after it was moved or copied, after a power cut, after the clock
# was set back, or when the libraries are in another place. scripts/test -L builds only the programs with that label. A
# script says what it waits for, that a folder is unsuitable, how it installs packages, and which releases it serves.
set -euxo pipefail
scripts=$(realpath -m "$0/../../../scripts")
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT

# Notes where it has configured, as the real one does.
cat >"$folder/cmake" <<'END'
#!/usr/bin/env bash
echo "$@"
[ "$1" = --fresh ] || exit 0
build=${!#}
echo "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" >"$build/CMakeCache.txt"
echo "CMAKE_CACHEFILE_DIR:INTERNAL=$(realpath "$build")" >>"$build/CMakeCache.txt"
echo "QEL_DEPS:PATH=$QEL_DEPS" >>"$build/CMakeCache.txt"
touch "$build/build.ninja"
END
chmod +x "$folder/cmake"
mkdir -p "$folder"/{checkout,other/scripts}
cp -r "$scripts" "$folder/checkout"
ln -s "$folder/checkout/scripts/build" "$folder/link"
export PATH="$folder:$PATH" CDPATH="$folder/other"
unset QEL_BUILD QEL_PRESET
source "$scripts/env"

[[ $(QEL_PRESET=debug "$folder/link") == *"--build build/debug"* ]]

cd "$folder/checkout"
[[ $(scripts/build) == *--fresh* ]]
[[ $(scripts/build 2>&1) == "--build build" ]]
[ ! -e build/unfinished ]
echo "another run" >build/unfinished
[[ $(scripts/build) == *--fresh* ]]
mkdir -p build/play/game/{build,saves}
# As if someone had saved it during the search for files from the future, or the clock was set back a little.
touch -d '30 seconds' scripts/env build/play/game/build/.ninja_log
[[ $(scripts/build 2>&1) == "--build build" ]]
[ ! -e build/play/game/build/unfinished ]
touch -d tomorrow scripts/env build/play/game/saves/newest
[[ $(scripts/build) == *--fresh* ]]
rm build/play/game/build/{.ninja_log,unfinished}
mkdir build/lib
# Even what builds nothing gives these new dates.
touch -d tomorrow build/{.ninja_log,lib}
[[ $(scripts/build 2>&1) == "--build build" ]]
[[ $(find . -newermt now) == ./build/play/game/saves/newest ]]
printf '#!/bin/sh\nprintf "bin/%%s_tests: CXX_EXECUTABLE_LINKER\n" core gpu_core ui\n' >"$folder/ninja"
printf '#!/bin/sh\necho "ctest $*"\n' >"$folder/ctest"
chmod +x "$folder"/{ninja,ctest}
[[ $(scripts/test -L core) == *$'--target core_tests gpu_core_tests\nctest '*" -L core" ]]
[[ $(scripts/test -R core) == $'--build build\nctest '*" -R core" ]]
mv "$folder/checkout" "$folder/Tom's"
cd "$folder/Tom's"
[[ $(scripts/build 2>&1) == *"Rename the folder"*--fresh* ]]
[[ $(QEL_BUILD="$folder/a,b" scripts/build 2>&1) == "build: nothing can be built"*"$folder/a,b"* ]]
cp -r "$folder/Tom's" "$folder/copy"
cd "$folder/copy"
[[ $(scripts/build) == *--fresh* ]]
mv build "$folder/build"
export QEL_BUILD=$folder/build
[[ $(scripts/build) == *--fresh* ]]
deps=$folder/deps/$(basename "$QEL_DEPS")
mkdir -p "$deps"
cp -r "$QEL_DEPS/installed" "$deps"
export QEL_DEPS=$deps
[[ $(scripts/build) == *--fresh* ]]

expect_wait() {  # SCRIPT LOCK
  exec 9>"$QEL_BUILD/$2"
  flock 9
  read -r line < <(exec "scripts/$1" 2>&1 9>&-)
  kill $!
  [[ $line == *"waiting for another scripts/$1"* ]]
}
mkdir -p "$QEL_BUILD/play"
expect_wait build lock
expect_wait play play/lock

# One that finds no package installed, and whose user is refused by sudo.
for command in "id: echo 1000" "dpkg-query: true" "sudo: exit 1" 'su: echo "su $*"; exit 1'; do
  printf '#!/bin/sh\n%s\n' "${command#*: }" >"$folder/${command%%:*}"
  chmod +x "$folder/${command%%:*}"
done
[[ $(setsid -w scripts/setup 2>&1) == *"there is no terminal"* ]]
[[ $(script -qec scripts/setup /dev/null) == *"su -l -c apt-get update"*"apt-get install"*"could not install"* ]]

sed -i "s:/etc/debian_version:$folder/release:" scripts/env
echo forky/sid >"$folder/release"
[[ $(scripts/setup 2>&1) == "setup: only Debian 12 and 13 are supported"* ]]
