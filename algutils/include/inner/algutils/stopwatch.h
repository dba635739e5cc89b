// A stopwatch that lives in a character buffer of its caller: the begin holds its last text, the last 128 bytes its
// state. A buffer of zeros is a stopwatch that has not run.
#pragma once

extern "C" {

void clock_start(char *buffer, int len);
// Writes the real, process and thread time since the start.
void clock_stop(char *buffer, int len);
void clock_reset(char *buffer, int len);
// One more run, for the averages of clock_report.
void clock_count(char *buffer, int len);
// Writes the sums of all runs.
void clock_report(char *buffer, int len);

}  // extern "C"
