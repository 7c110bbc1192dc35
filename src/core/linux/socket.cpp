#include <fcntl.h>
#include <qel/platform/socket.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace qel::net {

int socket_close(i64 socket) { return ::close(static_cast<int>(socket)); }

int socket_ioctl(i64 socket, u32 command, u8* argument) {
  unsigned long host_command;
  switch (command) {
    case 0x8004667E:
      host_command = FIONBIO;
      break;
    case 0x4004667F:
      host_command = FIONREAD;
      break;
    default:
      errno = EINVAL;
      return -1;
  }
  // The argument may lie in guest memory, where the system fails at watched pages instead of
  // faulting.
  int value;
  std::memcpy(&value, argument, sizeof(value));
  const int result = ::ioctl(static_cast<int>(socket), host_command, &value);
  if (result == 0) std::memcpy(argument, &value, sizeof(value));
  return result;
}

}  // namespace qel::net
