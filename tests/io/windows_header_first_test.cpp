// <windows.h> defines `GetMessage` and `GetClassName` as macros. Both the library and Windows have functions
// with these names. This test includes <windows.h> before the headers of the library, and the other one
// afterwards.

#undef UNICODE
#include <windows.h>

#include "tests/attributes/manager_fixture.h"
#include "tests/io/plain_format.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/log_msg.h"

using namespace zemsdk_vq_infra;

using WindowsHeaderFirst = ManagerFixture;

TEST_F(WindowsHeaderFirst, FunctionsOfLibraryAndWindowsCanHaveTheSameName)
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
