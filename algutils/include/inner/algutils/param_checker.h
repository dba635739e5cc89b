// The preconditions of operations, by unit type and operation name, for callers that want to read or test them. No
// operation asks here: the checked entry points guard the kernels.
#pragma once

#include <map>
#include <string>

// With describe other than 0 appends the list of conditions to the text and reads nothing else. With 0 tests the
// operation's arguments, which follow: 0, or -2 and the condition that failed on standard output.
typedef int (*ParamChecker)(std::string *text, int describe, ...);
typedef std::map<std::string, ParamChecker> ParamCheckerRegistry;

// Filled while the library loads, for AccUnitType C and ARM; all other types share an empty one.
ParamCheckerRegistry &GetParamCheckerRegistry(int unitType);

// Enters a checker into the registry of a unit type, or replaces the one of that name. Only while the library loads.
void RegisterParamChecker(const char *name, ParamChecker checker, int unitType = 0);
