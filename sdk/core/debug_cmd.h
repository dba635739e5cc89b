// Debug commands: handlers found by name, which get words like a program's main function.
#pragma once

#include <cstdint>

struct zqyra_sdk_debug_prm_s;

extern "C" {

typedef int (*zqyra_sdk_debugcmd_fn)(int argc, char **argv);

struct zqyra_sdk_debugcmd_s {
  char name[32];
  zqyra_sdk_debugcmd_fn handler;
};

// The core's start makes the registry with the core's own commands, its stop removes it.
int ZQYRA_SDK_DebugCmdInit(void);
int ZQYRA_SDK_DebugCmdUnInit(void);

// -1 when the name belongs to another handler.
int ZQYRA_SDK_DebugCmdReg(const zqyra_sdk_debugcmd_s *cmd);
int ZQYRA_SDK_DebugCmdUnReg(const char *name);
// Runs the command that argv[0] names, on the calling thread, and returns its result. For an unknown one prints the
// help, to the end of the file argv[1] when that is given, and returns -1.
int ZQYRA_SDK_DebugRt(int argc, char **argv);

// Hands a request to the debug functions of its layer.
int ZQYRA_SDK_Debug(zqyra_sdk_debug_prm_s *request);

int ZQYRA_SDK_DebugCmd_LogLevel(int argc, char **argv);

}  // extern "C"
