#!/usr/bin/env bash
# play_saves_test.sh PROGRAM TITLE_ID: scripts/play keeps saves in the user's data folder, but goes on using those that
# an image already has in the build folder, also after both were moved. Files that options name are found from the
# player's folder, or from the home folder after "~". The sample counts its runs in its save data. Its image is
# encrypted, so the recompiler needs the key that is meant for the game.
set -euxo pipefail
scripts=$(realpath -m "$0/../../../scripts")
folder=$QEL_BUILD/tests/samples/play_saves
rm -rf "$folder" "$QEL_BUILD"/play/runs_xex-*
mkdir -p "$folder"/{home,data/qelvane/saves}
cd "$folder"
source "$scripts/env"
export XDG_DATA_HOME=$folder/data HOME=$folder/home
key=00112233445566778899AABBCCDDEEFF
"$QEL_BUILD/bin/mkxex" "$1" --title-id "$2" --encrypt $key -o runs.xex

expect() {  # RUN [OPTION]...
  output=$("$scripts/play" runs.xex --xex_image_key $key "${@:2}" 2>&1)
  [[ $output == *$'\n'"run $1"$'\n'* ]]
}
expect 1
mv data/qelvane/saves/* "$QEL_BUILD"/play/runs_xex-*/saves
expect 2
[ -z "$(ls data/qelvane/saves)" ]

# A project is named after its image's path, so after a move its name is another.
mv "$QEL_BUILD"/play/runs_xex-* "$QEL_BUILD/play/runs_xex-moved"
expect 3

expect 1 --hid_mappings_file= --user_data_root=saves --log_file "~/a log"
[[ $output == *"Saves: $folder/saves"*"these saves are lost"* && -s "home/a log" ]]
