#pragma once

/// Runs all tests in another process, which has another current folder and a locale with a decimal comma. If
/// the caller is root, the process also runs as another user. `arguments` are those of this program. Returns
/// 0 if the tests have passed.
int RunTestsElsewhere(char** arguments);
