// Stands in for Chrome: hands its arguments and the debugging pipe, which are the descriptors 3 and 4,
// to `browser-relay.ts`, which starts the real browser outside Wine.
#include <winsock2.h>
#include <windows.h>
#include <fcntl.h>
#include <io.h>
#include <stdlib.h>

static SOCKET relay;

static void send_all(const char *bytes, int length) {
  while (length > 0) {
    int sent = send(relay, bytes, length, 0);
    if (sent <= 0) ExitProcess(3);
    bytes += sent;
    length -= sent;
  }
}

static DWORD WINAPI forward_commands(LPVOID unused) {
  static char buffer[65536];
  int length;
  while ((length = _read(3, buffer, sizeof buffer)) > 0) send_all(buffer, length);
  shutdown(relay, SD_SEND);
  return 0;
}

int wmain(int count, wchar_t **arguments) {
  static char buffer[65536];
  WSADATA data;
  WSAStartup(MAKEWORD(2, 2), &data);
  _setmode(3, _O_BINARY);
  _setmode(4, _O_BINARY);
  relay = socket(AF_INET, SOCK_STREAM, 0);
  struct sockaddr_in address = {.sin_family = AF_INET};
  address.sin_port = htons(atoi(getenv("BROWSER_RELAY_PORT")));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (connect(relay, (struct sockaddr *)&address, sizeof address)) return 2;
  BOOL on = TRUE;
  setsockopt(relay, IPPROTO_TCP, TCP_NODELAY, (char *)&on, sizeof on);

  // Each argument ends with a zero, and the list with another one.
  for (int i = 1; i < count; i++) {
    send_all(buffer, WideCharToMultiByte(CP_UTF8, 0, arguments[i], -1, buffer, sizeof buffer, 0, 0));
  }
  send_all("", 1);
  CreateThread(0, 0, forward_commands, 0, 0, 0);
  int length;
  while ((length = recv(relay, buffer, sizeof buffer, 0)) > 0) {
    for (int done = 0; done < length;) {
      int written = _write(4, buffer + done, length - done);
      if (written <= 0) return 4;
      done += written;
    }
  }
  return 0;
}
