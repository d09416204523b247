// This test includes the headers of the library before <windows.h>.

#include "tests/attributes/manager_fixture.h"
#include "tests/io/plain_format.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/log_msg.h"

#define UNICODE
#include <windows.h>

#include "tests/io/windows_names.h"

using WindowsHeaderLast = ManagerFixture;

TEST_F(WindowsHeaderLast, FunctionsOfLibraryAndWindowsCanHaveTheSameName)
{
    CallFunctionsWithSameNames(*manager);
}
