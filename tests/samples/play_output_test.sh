#!/usr/bin/env bash
# play_output_test.sh: scripts/play shows a game's line at once, Ctrl+C ends only the game, not what passes on its last
# lines, and a full disk shows in the exit value.
set -euxo pipefail
scripts=$(realpath -m "$0/../../../scripts")
folder=$QEL_BUILD/tests/samples/play_output
mkdir -p "$folder"
cat >"$folder/waits.c" <<'END'
#include <guest.h>

int guest_main(void) {
  const i64 second = -10000000;
  OutputDebugStringA("waits");
  for (int i = 0; i < 300; ++i) KeDelayExecutionThread(0, 0, &second);
  return 1;
}
END
QEL_MKXEX=$QEL_BUILD/bin/mkxex "$scripts/guestcc" "$folder/waits.c" -o "$folder/waits.xex"

# As in a terminal, the signal reaches every process.
exec 3< <(exec setsid "$scripts/play" "$folder/waits.xex")
play=$!
read -r line <&3
[ "$line" = waits ]
kill -INT -- -$play
wait $play

# sed's exit value after a failed write.
"$scripts/play" "$QEL_BUILD/guest/hello.xex" >/dev/full || [ $? = 4 ]
