// Wine's own taskkill cannot end a process tree (/T).
#include <windows.h>
#include <tlhelp32.h>
#include <stdlib.h>
#include <string.h>

static int end_tree(DWORD id) {
  HANDLE snapshot = CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0);
  PROCESSENTRY32 entry = {sizeof entry};
  for (BOOL found = Process32First(snapshot, &entry); found; found = Process32Next(snapshot, &entry)) {
    if (entry.th32ParentProcessID == id && entry.th32ProcessID != id) end_tree(entry.th32ProcessID);
  }
  CloseHandle(snapshot);
  HANDLE process = OpenProcess(PROCESS_TERMINATE, FALSE, id);
  if (!process) return 128;
  BOOL has_ended = TerminateProcess(process, 1);
  CloseHandle(process);
  return has_ended ? 0 : 1;
}

int main(int count, char **arguments) {
  for (int i = 1; i < count - 1; i++) {
    if (!_stricmp(arguments[i], "/PID")) return end_tree(atoi(arguments[i + 1]));
  }
  return 1;
}
