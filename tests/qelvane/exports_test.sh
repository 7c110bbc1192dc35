#!/usr/bin/env bash
# exports_test.sh CMAKE_FOLDER COMPILER: in a folder with a space, a program is relinked when a library that it uses has
# lost a function, so that the linker reports it, and not when the library has gained one.
set -euxo pipefail
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
mkdir "$folder/a folder"
cd "$folder/a folder"
cat >CMakeLists.txt <<END
cmake_minimum_required(VERSION 3.25)
project(exports LANGUAGES C)
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)
include([[$1/QelExports.cmake]])
add_library(library SHARED library.c)
qel_relink_after_loss(library)
add_executable(program program.c)
target_link_libraries(program PRIVATE library)
END
echo 'int first(void) { return 0; }' >library.c
echo 'int first(void); int main(void) { return first(); }' >program.c
cmake -G Ninja -DCMAKE_C_COMPILER="$2" -B build
cmake --build build

echo 'int second(void) { return 0; }' >>library.c
[[ $(cmake --build build) != *"Linking C executable"* ]]
echo 'int second(void) { return 0; }' >library.c
output=$(cmake --build build) && exit 1
[[ $output == *first* ]]
