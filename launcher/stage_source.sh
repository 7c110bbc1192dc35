#!/usr/bin/env bash
# stage_source.sh CMAKE QELVANE IMAGE ARCHIVE DEPFILE [CONFIG]: packs the repository that the launcher unpacks for the
# player: a new project for the game's IMAGE with game/ copied over it, and the SDK's source. CONFIG is a recompiler
# configuration for the image.
set -euo pipefail
cmake=$1 qelvane=$2 image=$3 archive=$4 depfile=$5 config=${6:-/dev/null}
launcher=$(realpath -m "$0/..")
sdk=("$(dirname "$launcher")"/{CMakeLists.txt,cmake,include,src,scripts})
stage=$(mktemp -d)
trap 'rm -rf "$stage"' EXIT

# init needs the image, and refuses a folder that already has a manifest.
mkdir -p "$stage"/{port/assets,sdk}
cp "$image" "$stage/port/assets/default.xex"
(cd "$stage/port" && "$qelvane" init --project-name orrun --xex-path assets/default.xex >../log 2>&1) ||
  { cat "$stage/log" >&2; exit 1; }
rm -r "$stage"/port/{assets,src}
cp -r "$launcher"/game/. "$stage"
cat "$config" >"$stage/port/orrun.toml"
cp -r "${sdk[@]}" "$stage/sdk"

(cd "$stage" && "$cmake" -E tar cf source.zip --format=zip port sdk tools)
mkdir -p "$(dirname "$archive")"
mv "$stage/source.zip" "$archive"
# Folders are listed too, so that a new file is noticed.
{ echo "$archive:"; find "$launcher/game" "${sdk[@]}"; } | sed 's/[ #]/\\&/g' | paste -s -d ' ' >"$depfile"
