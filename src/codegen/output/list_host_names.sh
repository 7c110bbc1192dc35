#!/usr/bin/env bash
# list_host_names.sh OUTPUT HEADER COMPILER [FLAG]...: writes the names that no function of a game can have in C++, as a
# list of string constants: those that HEADER declares or defines as macros, and those that every program is linked with.
set -euo pipefail
output=$1 header=$2
shift 2
list() { "$@" -x c++ -include "$header" /dev/null; }
{
  list "$@" -fsyntax-only -Xclang -ast-dump-lookups | sed -n "s/^.-DeclarationName '\(\w*\)'$/\1/p"
  list "$@" -E -dM | sed 's/^#define \(\w*\).*/\1/'
  "$1" -x c++ -o "$output.program" - <<<'int main() {}'
  nm --extern-only --defined-only --format=posix "$output.program" | sed 's/ .*//'
} | LC_ALL=C sort -u | sed 's/.*/"&",/' >"$output.new"
rm "$output.program"
mv "$output.new" "$output"
