#pragma once

#include <qel/types.h>

namespace qel::net {

int socket_close(i64 socket);

// Takes the guest's command numbers: 0x8004667E makes the socket non-blocking when the word at
// `argument` is not 0, 0x4004667F stores there how many bytes wait to be read, in the host's byte
// order. -1 when it fails.
int socket_ioctl(i64 socket, u32 command, u8* argument);

}  // namespace qel::net
