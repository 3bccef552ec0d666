// Starts a program without a console, as services do, and gives its exit code.
#include <windows.h>

int main(int count, char** words) {
  STARTUPINFOA start = {sizeof start};
  PROCESS_INFORMATION process;
  DWORD code = 99;
  if (count < 2 || !CreateProcessA(0, words[1], 0, 0, 0, DETACHED_PROCESS, 0, 0, &start, &process)) return 98;
  WaitForSingleObject(process.hProcess, INFINITE);
  GetExitCodeProcess(process.hProcess, &code);
  return (int)code;
}
