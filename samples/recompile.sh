#!/usr/bin/env bash
# recompile.sh QELVANE NAME IMAGE FOLDER [CONFIG]: makes FOLDER anew, as a project for IMAGE with its recompiled code.
# CONFIG is a recompiler configuration to include. Files that come out as before keep their times, so that a build does
# not compile them again.
set -euo pipefail
qelvane=$1 name=$2 image=$3 folder=$4 config=${5:-}
manifest=$folder/${name//_/}_manifest.toml

rm -rf "$folder.old"
[ ! -e "$folder" ] || mv "$folder" "$folder.old"
"$qelvane" init --project-name "$name" --project-root "$folder" --xex-path "$image" >"$folder.log"
[ -z "$config" ] || sed -i "s|^includes = .*|includes = ['$config']|" "$manifest"
"$qelvane" --max_file_size_bytes=67108864 codegen "$manifest" >>"$folder.log"
cd "$folder"
find . -type f -exec cmp -s {} "$folder.old/{}" \; -exec touch -r "$folder.old/{}" {} \;
