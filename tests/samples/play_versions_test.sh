#!/usr/bin/env bash
# play_versions_test.sh: scripts/play notices that another version has taken a game's place, even if the file is older
# and only one instruction differs, or if a library comes or goes with it. What someone corrects in the project stays,
# or is kept beside it if it contradicts the change. After a power cut or when the clock was set back, the game is built
# anew, and the next start builds nothing.
set -euxo pipefail
scripts=$(realpath -m "$0/../../../scripts")
folder="$QEL_BUILD/tests/samples/play versions"
rm -rf "$folder" "$QEL_BUILD"/play/version_xex-*
mkdir -p "$folder/game/own"
cd "$folder"

echo 'int guest_main(void) { return VERSION; }' >version.c
for version in 1 2; do
  QEL_MKXEX=$QEL_BUILD/bin/mkxex "$scripts/guestcc" version.c -DVERSION=$version -o $version.xex
  touch -d "2020-01-0$version" $version.xex
done

echo '#include <guest.h>
int guest_main(void) { return 1; }' >own.c
QEL_MKXEX=$QEL_BUILD/bin/mkxex "$scripts/guestcc" own.c --dll --base=0x86000000 -o game/own/own.xex

expect() {  # EXIT_VALUE
  local status=0
  output=$("$scripts/play" game/version.xex 2>&1) || status=$?
  [ $status = "$1" ]
}
cp -p 2.xex game/version.xex
expect 2
cp -p 1.xex game/version.xex
expect 1

cp -p "$QEL_BUILD/guest/guest_dll/guest_dll.xex" game/version.xex
cp -p "$QEL_BUILD/guest/guest_dll/numbers.xex" game
cp -p game/{numbers,rival}.xex
expect 1
project=$(echo "$QEL_BUILD"/play/version_xex-*)
manifest=$project/playedgame_manifest.toml
[[ $output == *"two modules in the same place"*"$manifest"* ]]
rm -r "$project/build"
sed -zi 's/\n\[\[modules]]\nguest_path = "rival.*/# corrected\n/' "$manifest"
expect 0
grep corrected "$manifest"

rm game/{numbers,rival}.xex
cp -p 2.xex game/version.xex
expect 2
[[ $output == *"kept as $manifest.old"* ]]
grep corrected "$manifest.old"

# What changed by itself is merged into the corrected file, also through a link: a library, and the paths after a move,
# here from a folder in which the image was further up. A link beside the image can lead nowhere.
sed -i 's/^\[entrypoint]/&\nskip_lr = true/' "$manifest"
echo 'skip_msr = true' >version.toml
ln -sfn "$PWD/version.toml" "$project/game.toml"
# Earlier versions left out the line that separates a porter's own libraries.
sed -i '/^# Add further/d' "$manifest"{,.created}
"$QEL_BUILD/bin/qelvane" init module --project-root "$project" --xex-path game/own/own.xex --guest-path own.dll
sed -i 's|"\.\./\.\./tests/[^"]*/game|"../..|' "$manifest"{,.created}
mv "$manifest" own.toml
ln -s "$PWD/own.toml" "$manifest"
ln -s nowhere game/lost.dll
rm "$project/inputs"
cp -p game/version.xex game/version_copy.xex
cp -p "$QEL_BUILD/guest/guest_dll/numbers.xex" game/numbers.dll
expect 2
[[ $output != *"kept as"* ]]
grep 'skip_lr = true' own.toml
grep 'guest_path = "numbers.dll"' "$manifest"
grep 'guest_path = "own.dll"' "$manifest"
grep 'skip_msr = true' "$project/game.toml"

# A library is found whose place is where the porter has put his own, beside an entry that he has changed.
perl -0777 -i -pe 's/(\[\[modules]]\nguest_path = "numbers.*?)(\n# Add.*?\n)\n(.*)/$3\n$1skip_lr = true\n$2/s' own.toml
QEL_MKXEX=$QEL_BUILD/bin/mkxex "$scripts/guestcc" own.c --dll --base=0x88000000 -o game/middle.dll
# An earlier version leaves a project with this list as it is, except for the porter's game.toml. Its link can lead nowhere.
[ -s "$project/project.done" ]
ln -sfn "$PWD/game/version.toml" "$project/game.toml"
expect 2
grep 'skip_msr = true' "$project/game.toml"
[[ $output != *"kept as"* ]]
grep 'guest_path = "middle.dll"' own.toml
grep 'guest_path = "own.dll"' own.toml
grep -A4 'guest_path = "numbers.dll"' own.toml | grep 'skip_lr = true'

# The game was copied, and the project with it.
mkdir original
touch {original,game}/version.toml
ln -sfn "$PWD/original/version.toml" "$project/game.toml"
rm "$project/game.toml.own"
echo "$PWD/original/version.toml 0 0 0" >>"$project/inputs"
expect 2
[ "$(readlink "$project/game.toml")" = "$PWD/game/version.toml" ]

# As a power cut leaves it: the note of another run, and files that are half written.
truncate -s 30000 "$project/build/playedgame"
: >"$project/generated/version/playedgame_recomp.0.cpp"
echo "another run" >"$project/build/unfinished"
expect 2
expect 2
[[ $output != *ninja* ]]

touch -d tomorrow "$project"/{CMakeLists.txt,saves/newest}
expect 2
# Every start writes it.
touch -d tomorrow "$project/inputs.new"
expect 2
[[ $output != *ninja* && $(find "$project" -newermt now) == "$project/saves/newest" ]]
