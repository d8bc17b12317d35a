/*
 * A program for Windows that is really one of Linux: starts `relay` beside Wine, and passes on its own words, its
 * environment and its first five files, so that even a browser's debugging pipes work. Built once for each program,
 * with TARGET, the script that speaks for it, and PROCESSES, whether that one has to know Windows' processes.
 */
#define WIN32_LEAN_AND_MEAN
#include <winsock2.h>
#include <ws2tcpip.h>
#include <windows.h>
#include <io.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <tlhelp32.h>
#include <winternl.h>

#define FILES 5
#define CONTROL 5
#define PATIENCE_S 60

static SOCKET channel[FILES + 1];
static HANDLE file[FILES];

static int sendAll(SOCKET to, const char *bytes, int left) {
  while (left > 0) {
    int sent = send(to, bytes, left, 0);
    if (sent <= 0) return 0;
    bytes += sent;
    left -= sent;
  }
  return 1;
}

static void sendText(const WCHAR *text) {
  int size = WideCharToMultiByte(CP_UTF8, 0, text, -1, NULL, 0, NULL, NULL);
  char *bytes = malloc(size);
  WideCharToMultiByte(CP_UTF8, 0, text, -1, bytes, size, NULL, NULL);
  sendAll(channel[CONTROL], bytes, size);
  free(bytes);
}

static void endList(void) { sendAll(channel[CONTROL], "\x01", 2); }

static DWORD WINAPI toLinux(void *which) {
  int i = (int)(intptr_t)which;
  char *buffer = malloc(65536);
  DWORD size;
  while (ReadFile(file[i], buffer, 65536, &size, NULL) && size)
    if (!sendAll(channel[i], buffer, size)) break;
  shutdown(channel[i], SD_SEND);
  return 0;
}

/* In small pieces, for the reason that pipes.cjs gives. */
static DWORD WINAPI fromLinux(void *which) {
  int i = (int)(intptr_t)which, size;
  char *buffer = malloc(32768);
  DWORD written;
  while ((size = recv(channel[i], buffer, 32768, 0)) > 0)
    for (int at = 0; at < size; at += written)
      if (!WriteFile(file[i], buffer + at, size - at, &written, NULL)) return 0;
  return 0;
}

/* Command line and environment of another process stand in its memory, at places that no header names. */
static void readOther(HANDLE process, WCHAR *line, WCHAR *environment) {
  typedef NTSTATUS(NTAPI * Query)(HANDLE, int, void *, ULONG, ULONG *);
  Query query = (Query)GetProcAddress(GetModuleHandleW(L"ntdll"), "NtQueryInformationProcess");
  PROCESS_BASIC_INFORMATION basic = {0};
  BYTE given[0x400];
  char *at;
  SIZE_T size;
  line[0] = environment[0] = environment[1] = 0;
  if (query(process, 0, &basic, sizeof basic, NULL) || !basic.PebBaseAddress) return;
  if (!ReadProcessMemory(process, (char *)basic.PebBaseAddress + 0x20, &at, sizeof at, &size)) return;
  if (!ReadProcessMemory(process, at, given, sizeof given, &size)) return;
  USHORT length = *(USHORT *)(given + 0x70);
  if (ReadProcessMemory(process, *(void **)(given + 0x78), line, length, &size)) line[length / 2] = 0;
  SIZE_T much = *(SIZE_T *)(given + 0x3f0);
  if (much && much < 390000 && ReadProcessMemory(process, *(void **)(given + 0x80), environment, much, &size))
    environment[much / 2] = environment[much / 2 + 1] = 0;
}

static void sendProcesses(void) {
  static WCHAR line[70000], environment[200000], program[4096];
  HANDLE snapshot = CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0);
  PROCESSENTRY32W entry = {.dwSize = sizeof entry};
  for (BOOL more = Process32FirstW(snapshot, &entry); more; more = Process32NextW(snapshot, &entry)) {
    HANDLE process = OpenProcess(PROCESS_QUERY_INFORMATION | PROCESS_VM_READ, FALSE, entry.th32ProcessID);
    if (!process) continue;
    FILETIME time[4];
    DWORD size = 4096, session = 0;
    WCHAR numbers[200];
    program[0] = 0;
    GetProcessTimes(process, time, time + 1, time + 2, time + 3);
    QueryFullProcessImageNameW(process, 0, program, &size);
    ProcessIdToSessionId(entry.th32ProcessID, &session);
    readOther(process, line, environment);
    unsigned long long started = ((unsigned long long)time[0].dwHighDateTime << 32) + time[0].dwLowDateTime;
    swprintf(numbers, 200, L"%lu %lu %llu %lu", entry.th32ProcessID, entry.th32ParentProcessID, started, session);
    sendText(numbers);
    sendText(program);
    sendText(line);
    for (WCHAR *it = environment; *it; it += wcslen(it) + 1)
      if (!wcsncmp(it, L"OSTREL_", 7) || !wcsncmp(it, L"QUORVEL_", 8)) sendText(it);
    endList();
    CloseHandle(process);
  }
}

static int meetLinux(void) {
  WSADATA data;
  WSAStartup(MAKEWORD(2, 2), &data);
  SOCKET meeting = socket(AF_INET, SOCK_STREAM, 0);
  struct sockaddr_in address = {.sin_family = AF_INET, .sin_addr.s_addr = htonl(INADDR_LOOPBACK)};
  int size = sizeof address;
  if (bind(meeting, (void *)&address, size) || listen(meeting, FILES + 1)) return 0;
  if (getsockname(meeting, (void *)&address, &size)) return 0;
  WCHAR line[64];
  STARTUPINFOW startup = {.cb = sizeof startup};
  PROCESS_INFORMATION started;
  swprintf(line, 64, L"relay %d", ntohs(address.sin_port));
  if (!CreateProcessW(L"Z:\\opt\\wine\\relay", line, NULL, NULL, FALSE, DETACHED_PROCESS, NULL, NULL, &startup, &started))
    return 0;
  for (int i = 0; i <= FILES; i++) {
    fd_set waiting;
    struct timeval patience = {PATIENCE_S, 0};
    char which;
    int on = 1;
    FD_ZERO(&waiting);
    FD_SET(meeting, &waiting);
    if (select(0, &waiting, NULL, NULL, &patience) != 1) return 0;
    SOCKET comes = accept(meeting, NULL, NULL);
    if (recv(comes, &which, 1, 0) != 1) return 0;
    setsockopt(comes, IPPROTO_TCP, TCP_NODELAY, (char *)&on, sizeof on);
    channel[which - '0'] = comes;
  }
  return 1;
}

int wmain(int count, WCHAR **words) {
  static WCHAR path[32768];
  if (!meetLinux()) {
    fprintf(stderr, "relay: nobody came from the other side: %lu\n", GetLastError());
    return 121;
  }
  swprintf(path, 64, L"%lu", GetCurrentProcessId());
  sendText(L"" TARGET);
  sendText(path);
  GetCurrentDirectoryW(32768, path);
  sendText(path);
  endList();
  for (int i = 0; i < count; i++) sendText(words[i]);
  endList();
  for (WCHAR *it = GetEnvironmentStringsW(); *it; it += wcslen(it) + 1) sendText(it);
  endList();
  if (PROCESSES) sendProcesses();
  sendAll(channel[CONTROL], "\x02", 2);

  HANDLE outputs[FILES];
  int open = 0;
  for (int i = 0; i < FILES; i++) {
    file[i] = (HANDLE)_get_osfhandle(i);
    int isInput = i == 0 || i == 3;
    int isThere = file[i] != INVALID_HANDLE_VALUE && (intptr_t)file[i] != -2 && GetFileType(file[i]) != FILE_TYPE_UNKNOWN;
    if (isInput && isThere) CloseHandle(CreateThread(NULL, 0, toLinux, (void *)(intptr_t)i, 0, NULL));
    else if (isInput) shutdown(channel[i], SD_SEND);
    else if (isThere) outputs[open++] = CreateThread(NULL, 0, fromLinux, (void *)(intptr_t)i, 0, NULL);
  }
  char code[32] = "";
  int size = 0, more;
  while (size < 31 && (more = recv(channel[CONTROL], code + size, 31 - size, 0)) > 0) size += more;
  if (open) WaitForMultipleObjects(open, outputs, TRUE, 3000);
  ExitProcess(size ? (UINT)atoi(code) : 123);
}
