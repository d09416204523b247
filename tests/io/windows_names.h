#pragma once

#include "tests/attributes/manager_fixture.h"
#include "tests/io/plain_format.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/log_msg.h"

// <windows.h> defines `GetMessage` and `GetClassName` as macros. Both the library and Windows have functions
// with these names. Include this header after <windows.h>.

namespace {

/// Calls the functions of the library and those of Windows. Each source needs its own copy of this function,
/// because `UNICODE` changes the macros.
void CallFunctionsWithSameNames(zemsdk_vq_infra::KZemSdkManager& manager)
{
    using namespace zemsdk_vq_infra;
    PlainWriter writer(manager, 0);
    writer.GetMessage() = "text";
    KString text;
    writer.GetMessage(text);
    EXPECT_EQ(text, "text");
    KZemImporter::Create(&manager, "")->GetMessage(text);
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

}  // namespace
