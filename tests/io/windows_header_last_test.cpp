#include "tests/attributes/manager_fixture.h"
#include "tests/io/plain_format.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/log_msg.h"

#define UNICODE
#include <windows.h>

using namespace zemsdk_vq_infra;

using WindowsHeaderLast = ManagerFixture;

// Like the test in `windows_header_first_test.cpp`, but with <windows.h> after the headers of the library.
TEST_F(WindowsHeaderLast, FunctionsOfLibraryAndWindowsCanHaveTheSameName)
{
    PlainWriter writer(*manager, 0);
    writer.GetMessage() = "text";
    KString text;
    writer.GetMessage(text);
    EXPECT_EQ(text, "text");
    KZemImporter::Create(manager, "")->GetMessage(text);
    EXPECT_EQ(text, "");
    KZemMessage* message = KZemLogMsg::CreateInfoLogMsg("text");
    EXPECT_EQ(message->GetClassName(), "KZemLogMsg");
    message->Destroy();

    // `GetMessage` returns 0 for the message of `PostQuitMessage`.
    PostQuitMessage(0);
    MSG received;
    EXPECT_EQ(GetMessage(&received, nullptr, 0, 0), 0);
    TCHAR name[8];
    EXPECT_EQ(GetClassName(nullptr, name, 8), 0);
}
