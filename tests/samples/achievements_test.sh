#!/bin/sh
# achievements_test.sh QELVANE IMAGE: the achievements and pictures that the tour's sources hold come out of its image.
set -eu
sources=$(realpath -m "$0/../../../samples/tour")
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT

"$1" init achievements "$2" "$folder"
sed '/^# /d' "$folder/achievements.toml" | diff - "${0%_test.sh}.toml"
cmp "$folder/icons/title.png" "$sources/icon.png"
cmp "$folder/icons/1.png" "$sources/start.png"
cmp "$folder/icons/2.png" "$sources/end.png"
