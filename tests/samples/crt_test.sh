#!/usr/bin/env bash
# crt_test.sh PROGRAM IMAGE: what the guest program says, and that the files it left are those that it wrote.
set -euo pipefail
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
cp "$2" "$folder"

"$1" --game_data_root="$folder" --allow_game_relative_writes=true >"$folder/log"
diff - <(sed -E -f "$(dirname "$0")/../../scripts/guest_lines.sed" "$folder/log") <<'END'
100000 steps on the heap, 0 damaged blocks
game:\save\numbers begins with 1
old has 0 bytes
numbers has 8893 bytes
copy has 8893 bytes
numbers has 8893 bytes
moved has 8893 bytes
fiber 0 says line 1
fiber 1 says line 1
fiber 0 says line 2
fiber 1 says line 2
fiber 0 says line 3
fiber 1 says line 3
END
diff <(ls "$folder/save") <(printf 'moved\nnumbers\n')
seq 2000 | cmp - "$folder/save/numbers"
cmp "$folder/save/numbers" "$folder/save/moved"
