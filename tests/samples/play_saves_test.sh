#!/usr/bin/env bash
# play_saves_test.sh IMAGE: scripts/play keeps saves in the user's data folder, but goes on using those that an image
# already has in the build folder, also after both were moved. The sample counts its runs in its save data.
set -euo pipefail
folder=$QEL_BUILD/tests/samples/play_saves
rm -rf "$folder/data" "$QEL_BUILD"/play/runs_xex-*/saves
mkdir -p "$folder/data/qelvane/saves"
cp -p "$1" "$folder/runs.xex"

play() { XDG_DATA_HOME=$folder/data "$(dirname "$0")"/../../scripts/play "$folder/runs.xex" | grep ^run; }
[ "$(play)" = "run 1" ]
mv "$folder"/data/qelvane/saves/* "$QEL_BUILD"/play/runs_xex-*/saves
[ "$(play)" = "run 2" ]
[ -z "$(ls "$folder/data/qelvane/saves")" ]

# A project is named after its image's path, so after a move its name is another.
mv "$QEL_BUILD"/play/runs_xex-* "$QEL_BUILD/play/runs_xex-moved"
[ "$(play)" = "run 3" ]
