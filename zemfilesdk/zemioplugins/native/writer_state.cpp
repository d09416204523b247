#include "zemfilesdk/zemioplugins/native/writer_state_p.h"

#include <string>
#include <utility>

#include "zemfilesdk/io/format_stream_options.h"
#include "zemfilesdk/io/stream_options_zem.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/writing_steps_p.h"

namespace zemsdk_vq_infra::native {

void KWriterState::TakeOwnFile()
{
    if (!mOwnFile) mOwnFile = std::make_unique<KZem>();
    mFile = mOwnFile.get();
    mFile->GetError().ClearLastError();
}

bool KWriterState::FileClose()
{
    mFile = nullptr;
    return CloseWrittenFile(std::move(mOwnFile), mError);
}

void KWriterState::BeginWrite(KZemDocument& document, KZem* file)
{
    mFile = file ? file : mOwnFile.get();
    mDocument = &document;
    mScene = KZemCheckedCast<KZemScene>(&document);
    mRootNode = mScene ? mScene->GetRootNode() : nullptr;
}

void KWriterState::ForgetWrite(const KZemStreamOptions* given)
{
    if (mOptions && mOptions != given) mOptions->Destroy();
    mOptions = nullptr;
    mFile = mOwnFile.get();
    mDocument = mScene = nullptr;
    mRootNode = nullptr;
}

bool KWriterState::TakeOptions(KZemStreamOptions* options)
{
    if (dynamic_cast<KZemStreamOptionsMotionWriter*>(options)) {
        mOptions = KZemStreamOptionsZemWriter::Create(&mManager, "");
    } else {
        mOptions = dynamic_cast<KZemStreamOptionsZemWriter*>(options);
    }
    if (!mOptions) mError.SetLastErrorID(KZemWriter::eStreamOptionsNotSet);
    return mOptions != nullptr;
}

bool KWriterState::CheckFileIsSound()
{
    return CheckWrittenFile(*mFile, mError);
}

void KWriterState::WriteBanner(const char* title)
{
    constexpr size_t kRuleLength = 66;
    mFile->WriteComments("");
    mFile->WriteComments(title);
    mFile->WriteComments(std::string(kRuleLength, '-').c_str());
    mFile->WriteComments("");
}

}  // namespace zemsdk_vq_infra::native
