// Start and stop of the chip for the library's own users, counted apart from the core's.
#pragma once

extern "C" {

// The file, null for none, is kept as a configuration object while the platform runs. 0, or the failing step's result;
// the platform is then stopped as before.
int ZQYRA_SDK_PlatformInit(const char *iniFile);
// The last stop takes the platform down. -1 when nothing was started.
int ZQYRA_SDK_PlatformDeinit(void);
int ZQYRA_SDK_PlatformSetCfgRoot(const char *root);

}  // extern "C"
