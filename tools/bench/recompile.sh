#!/usr/bin/env bash
# Recompiles, compiles and runs a program of 20,000 functions and prints the time of each. scripts/bench runs this.
set -euo pipefail
root=$(realpath -m "$0/../../..")
source "$root/scripts/env"
build=$(realpath "${QEL_BUILD:-$root/build}")
work=$build/recompile_bench
project=$work/project
image=$work/functions.xex
PATH=$build/bin:$PATH

measure() {  # COMMAND..., gives its seconds
  local TIMEFORMAT=%R
  { time "$@" >"$work/log" 2>&1; } 2>&1 || { cat "$work/log" >&2; return 1; }
}

print() { awk -v what="$1" -v seconds="$2" -v rest="$3" 'BEGIN { printf "%-40s %10.2f s   %s\n", what, seconds, rest }'; }

mkdir -p "$work"
if [ ! "$image" -nt "$root/tools/bench/write_functions.sh" ]; then
  sh "$root/tools/bench/write_functions.sh" 20000 >"$work/functions.c"
  QEL_MKXEX=$build/bin/mkxex "$root/scripts/guestcc" "$work/functions.c" -o "$image"
fi
rm -rf "$project"
measure qelvane init --project-name bench --project-root "$project" --xex-path "$image" >/dev/null

recompile=$(measure qelvane codegen "$project/bench_manifest.toml")
code_size=$(($(sed -n 's/#define QEL_CODE_SIZE \(.*\)ull/\1/p' "$project/generated/functions/bench_pch.h")))
print "recompile 20,000 functions" "$recompile" \
  "$(awk "BEGIN { printf \"%.2f s for a megabyte of guest code\", $recompile / $code_size * 1000000 }")"

measure cmake -S "$project" -B "$project/build" -G Ninja -DCMAKE_CXX_COMPILER=clang++ -DCMAKE_BUILD_TYPE=Release \
  -Dqelvane_DIR="$build" >/dev/null
compile=$(measure ninja -C "$project/build")
print "compile the result, on $(nproc) cores" "$compile" \
  "$(awk "BEGIN { printf \"%.0f times recompile\", $compile / $recompile }")"

# A native build of the C program returns 66 as well.
cd "$project"
run=$(measure sh -c 'build/bench --game_data_root="$1"; [ $? = 66 ]' sh "$work")
print "run it" "$run" ""
