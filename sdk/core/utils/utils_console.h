// A text console for a developer at the device's terminal. One thread at a time may use it.
#pragma once

#include <cstdint>

extern "C" {

// Gets the words after its own; argv ends with a null pointer.
typedef int (*zqyra_utils_console_action_fn)(int argc, char **argv);

int ZQYRA_SDK_Utils_ConsoleInit(void);
// The texts must outlive the console. 0; 1 for a missing argument; 2 for a word that is taken; 3 when 256 commands are
// registered.
int ZQYRA_SDK_Utils_ConsoleRegCmd(const char *word, zqyra_utils_console_action_fn action, const char *help);
int ZQYRA_SDK_Utils_ConsoleHelp(int argc, char **argv);
// Splits the line in place and returns the result of the command that its first word names, 0 when there is none.
int ZQYRA_SDK_Utils_ConsoleDispatch(char *line);
// Reads a line of at most 499 characters from standard input and drops the rest; the end of input reads as "exit".
int ZQYRA_SDK_Utils_ConsoleGetString(char **out);
// Reads and runs commands until "exit" or "quit"; "shell" runs a shell.
int ZQYRA_SDK_Utils_ConsoleRun(void);

enum zqyra_utils_console_key_e : int { ZQYRA_CONSOLE_KEY_UP = 0x5B41, ZQYRA_CONSOLE_KEY_DOWN = 0x5B42 };

// One key without waiting for the end of a line; -1 when nothing can be read.
int ZQYRA_SDK_Utils_ConsoleGetCh(void);
int ZQYRA_SDK_Utils_ConsolePutCh(uint8_t c);

// Line editing, over the line read last and the length of it that stands on the screen. A length given as an argument
// is read and updated.

// 0 when exactly one command begins with what is shown: it is in the line then. Else shows the candidates; -1.
int ZQYRA_SDK_Utils_ConsoleComplete(void);
void ZQYRA_SDK_Utils_ConsoleShowCandidates(uint32_t number, const uint32_t *indexes, uint64_t *length);
// Write what is not shown yet, or again what is; both return -1.
int ZQYRA_SDK_Utils_ConsoleEchoRest(void);
int ZQYRA_SDK_Utils_ConsoleEcho(void);
// Replaces the line by an older or newer one; always -1.
int ZQYRA_SDK_Utils_ConsoleFindHistory(int key, uint64_t *length);

}  // extern "C"
