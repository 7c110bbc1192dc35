#include <guest_net.h>

// Run this twice. The first process to bind the port is the server and uses blocking calls; the
// second is the client and uses non-blocking ones with select. They exchange a line over TCP and
// another over UDP. The file game:\port may hold another port number.

static SOCKADDR_IN server = {.family = AF_INET, .port = 36000};

static void read_port(void) {
  const HANDLE file = CreateFileA("game:\\port", GENERIC_READ, 0, 0, OPEN_EXISTING, 0, 0);
  if (file == INVALID_HANDLE_VALUE) return;
  char text[6] = {0};
  u32 size;
  ReadFile(file, text, sizeof(text) - 1, &size, 0);
  CloseHandle(file);
  server.port = 0;
  for (const char* c = text; *c >= '0' && *c <= '9'; c++) server.port = server.port * 10 + *c - '0';
}

static void print_result(const char* call, i32 result) {
  DbgPrint("%s: %d, error %u", (u32)call, result, NetDll_WSAGetLastError());
}

static void receive_line(const char* protocol, SOCKET socket, SOCKADDR_IN* from) {
  char text[32] = {0};
  u32 from_size = sizeof(*from);
  if (from) {
    NetDll_recvfrom(0, socket, text, sizeof(text) - 1, 0, from, &from_size);
  } else {
    NetDll_recv(0, socket, text, sizeof(text) - 1, 0);
  }
  DbgPrint("%s: %s", (u32)protocol, (u32)text);
}

static void run_server(SOCKET tcp, SOCKET udp) {
  NetDll_bind(0, udp, &server, sizeof(server));
  NetDll_listen(0, tcp, 1);
  OutputDebugStringA("listening");

  SOCKADDR_IN client;
  u32 size = sizeof(client);
  const SOCKET connection = NetDll_accept(0, tcp, &client, &size);
  DbgPrint("accepted %08X", client.address);
  receive_line("tcp", connection, 0);
  NetDll_send(0, connection, "pong", 4, 0);
  receive_line("udp", udp, &client);
  NetDll_sendto(0, udp, "polo", 4, 0, &client, sizeof(client));
  // The client closes first, so that the server's port is free again at once.
  char byte;
  NetDll_recv(0, connection, &byte, 1, 0);
  NetDll_closesocket(0, connection);
}

static void await_line(SOCKET tcp, SOCKET udp) {
  FD_SET readable = {2, {tcp, udp}};
  NetDll_select(0, 0, &readable, 0, 0, 0);
  if (NetDll___WSAFDIsSet(tcp, &readable)) receive_line("tcp", tcp, 0);
  if (NetDll___WSAFDIsSet(udp, &readable)) receive_line("udp", udp, 0);
}

static void run_client(SOCKET tcp, SOCKET udp) {
  u32 on = 1;
  NetDll_ioctlsocket(0, tcp, FIONBIO, &on);
  NetDll_ioctlsocket(0, udp, FIONBIO, &on);
  print_result("connect", NetDll_connect(0, tcp, &server, sizeof(server)));
  FD_SET writable = {1, {tcp}};
  FD_SET failed = {1, {tcp}};
  const TIMEVAL minute = {60, 0};
  NetDll_select(0, 0, 0, &writable, &failed, &minute);
  DbgPrint("%u writable, %u failed", writable.count, failed.count);

  char byte;
  print_result("early recv", NetDll_recv(0, tcp, &byte, 1, 0));
  NetDll_send(0, tcp, "ping", 4, 0);
  await_line(tcp, udp);
  NetDll_sendto(0, udp, "marco", 5, 0, &server, sizeof(server));
  await_line(tcp, udp);
}

int guest_main(void) {
  NetDll_WSAStartup(0, 0x0202, 0);
  server.address = NetDll_inet_addr("127.0.0.1");
  read_port();
  const SOCKET tcp = NetDll_socket(0, AF_INET, SOCK_STREAM, 0);
  const SOCKET udp = NetDll_socket(0, AF_INET, SOCK_DGRAM, 0);
  if (NetDll_bind(0, tcp, &server, sizeof(server)) == 0) {
    run_server(tcp, udp);
  } else {
    run_client(tcp, udp);
  }
  NetDll_closesocket(0, tcp);
  NetDll_closesocket(0, udp);
  return 0;
}
