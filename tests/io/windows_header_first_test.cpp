// This test includes <windows.h> before the headers of the library.

#undef UNICODE
#include <windows.h>

#include "tests/io/windows_names.h"

using WindowsHeaderFirst = ManagerFixture;

TEST_F(WindowsHeaderFirst, FunctionsOfLibraryAndWindowsCanHaveTheSameName)
{
    CallFunctionsWithSameNames(*manager);
}
