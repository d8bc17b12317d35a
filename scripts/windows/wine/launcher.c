/* What `Scripts\python.exe` of a virtual environment is: starts the real one with its own words, and ends with it. */
#include <stdio.h>
#include <windows.h>

int wmain(void) {
  static WCHAR self[4096];
  GetModuleFileNameW(NULL, self, 4096);
  SetEnvironmentVariableW(L"__PYVENV_LAUNCHER__", self);
  HANDLE job = CreateJobObjectW(NULL, NULL);
  JOBOBJECT_EXTENDED_LIMIT_INFORMATION limits = {0};
  limits.BasicLimitInformation.LimitFlags = JOB_OBJECT_LIMIT_KILL_ON_JOB_CLOSE | JOB_OBJECT_LIMIT_SILENT_BREAKAWAY_OK;
  SetInformationJobObject(job, JobObjectExtendedLimitInformation, &limits, sizeof limits);
  STARTUPINFOW startup = {.cb = sizeof startup, .dwFlags = STARTF_USESTDHANDLES};
  startup.hStdInput = GetStdHandle(STD_INPUT_HANDLE);
  startup.hStdOutput = GetStdHandle(STD_OUTPUT_HANDLE);
  startup.hStdError = GetStdHandle(STD_ERROR_HANDLE);
  PROCESS_INFORMATION python;
  if (!CreateProcessW(L"C:\\Python\\" PYTHON, GetCommandLineW(), NULL, NULL, TRUE, 0, NULL, NULL, &startup, &python)) {
    fprintf(stderr, "No Python in C:\\Python: %lu\n", GetLastError());
    return 101;
  }
  AssignProcessToJobObject(job, python.hProcess);
  WaitForSingleObject(python.hProcess, INFINITE);
  DWORD code;
  GetExitCodeProcess(python.hProcess, &code);
  return code;
}
