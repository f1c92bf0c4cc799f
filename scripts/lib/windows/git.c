// Stands in git's place under wine. Sends the call to git-server.ts: how many words it has, these, the folder, the
// environment and an empty text, each with a zero behind it, then what comes in. Back come the exit code, the length of
// the output, the output and the errors.
#include <winsock2.h>
#include <windows.h>
#include <shellapi.h>
#include <stdio.h>
#include <stdlib.h>
#include <wchar.h>

static SOCKET server;

static void sendText(const wchar_t *text) {
  char bytes[65536];
  int length = WideCharToMultiByte(CP_UTF8, 0, text, -1, bytes, sizeof bytes, NULL, NULL);
  send(server, bytes, length, 0);
}

static void receive(char *bytes, int length) {
  for (int count; length > 0 && (count = recv(server, bytes, length, 0)) > 0; length -= count) bytes += count;
}

int main(void) {
  FILE *file = fopen("C:\\windows\\git-port.txt", "r");
  int port = 0;
  if (!file || fscanf(file, "%d", &port) != 1) return 127;
  WSADATA data;
  WSAStartup(MAKEWORD(2, 2), &data);
  server = socket(AF_INET, SOCK_STREAM, 0);
  struct sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons(port)};
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (connect(server, (struct sockaddr *)&address, sizeof address)) return 127;

  int count;
  wchar_t **words = CommandLineToArgvW(GetCommandLineW(), &count);
  wchar_t number[12];
  swprintf(number, 12, L"%d", count - 1);
  sendText(number);
  // Of other calls the input may stay open.
  int takesInput = 0;
  for (int index = 1; index < count; index++) {
    sendText(words[index]);
    takesInput |= !wcsncmp(words[index], L"--batch", 7) || !wcsncmp(words[index], L"--stdin", 7);
  }
  wchar_t folder[4096];
  GetCurrentDirectoryW(4096, folder);
  sendText(folder);
  for (wchar_t *entry = GetEnvironmentStringsW(); *entry; entry += wcslen(entry) + 1) sendText(entry);
  sendText(L"");
  char bytes[65536];
  DWORD length;
  HANDLE input = GetStdHandle(STD_INPUT_HANDLE);
  while (takesInput && ReadFile(input, bytes, sizeof bytes, &length, NULL) && length) send(server, bytes, length, 0);
  shutdown(server, SD_SEND);

  int head[2] = {127, 0};
  receive((char *)head, sizeof head);
  DWORD written;
  for (int rest = head[1]; rest > 0; rest -= length) {
    length = rest < (int)sizeof bytes ? rest : (int)sizeof bytes;
    receive(bytes, length);
    WriteFile(GetStdHandle(STD_OUTPUT_HANDLE), bytes, length, &written, NULL);
  }
  for (int part; (part = recv(server, bytes, sizeof bytes, 0)) > 0;)
    WriteFile(GetStdHandle(STD_ERROR_HANDLE), bytes, part, &written, NULL);
  return head[0];
}
