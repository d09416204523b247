#include "zemfilesdk/zemioplugins/native/writing_steps_p.h"

#include <string>
#include <unordered_set>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/node_attribute.h"
#include "zemfilesdk/shading/assets/media_names.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/native/document_references_p.h"

namespace zemsdk_vq_infra::native {

void ReportWriteError(const KZem& file, KZemWriter::EError id, KError& error)
{
    error.SetLastErrorID(id);
    if (*file.GetLastErrorString()) error.SetLastErrorString(file.GetLastErrorString());
}

void ReportCreationError(const KZem& file, KError& error)
{
    KZemWriter::EError id = KZemWriter::eUnidentifiedError;
    if (file.GetLastErrorID() == KZem::eFileCorrupted) id = KZemWriter::eFileCorrupted;
    if (file.GetLastErrorID() == KZem::eFileNotCreated) id = KZemWriter::eFileNotCreated;
    ReportWriteError(file, id, error);
}

bool CloseWrittenFile(std::unique_ptr<KZem> file, KError& error)
{
    if (!file) {
        error.SetLastErrorID(KZemWriter::eFileNotOpened);
        return false;
    }
    if (file->ProjectClose()) return true;
    const bool wasOpen = file->GetLastErrorID() != KZem::eFileNotOpened;
    ReportWriteError(*file, wasOpen ? KZemWriter::eUnidentifiedError : KZemWriter::eFileNotOpened, error);
    return false;
}

void WritePassword(KZem& file, KString& message)
{
    const KString password =
        KZemIOSettings::IOSettingsRef().GetStringProp("Export|AdvOptGrp|Zem|Password", "");
    if (!IsExported("Password_Enable") || password.IsEmpty()) return;
    file.WritePassword(password);
    if (!file.IsBinary()) message += "An ASCII file has no password: anyone can read it.\n";
}

void NameNodesWithForeignAttributes(KZemDocument& document, KString& message)
{
    const std::vector<KZemDocument*> written = GetDocumentsWithin(document);
    const std::unordered_set<const KZemDocument*> documents(written.begin(), written.end());
    std::string names;
    for (const KZemDocument* holder : written) {
        for (int i = 0; KZemObject* member = holder->GetSrcObject(i); ++i) {
            const auto* node = KZemCheckedCast<KZemNode>(member);
            if (!node || node->GetObjectFlags(KZemObject::eObjectNotSaved)) continue;
            bool isWhole = true;
            for (int k = 0; const KZemObject* source = node->GetSrcObject(k); ++k)
                isWhole &=
                    !source->Is(KZemNodeAttribute::ClassId) || documents.count(source->GetDocument()) > 0;
            if (!isWhole) names.append(names.empty() ? "" : ", ").append(node->GetName());
        }
    }
    if (names.empty()) return;
    message +=
        ("The attributes of these nodes belong to another scene and are not in the file: " + names + "\n")
            .c_str();
}

KConnectedMedia::KConnectedMedia(KZemDocument& document) : mBackgrounds(KZemTextureBackgrounds(document))
{
    document.ConnectVideos();
}

KConnectedMedia::~KConnectedMedia()
{
    for (KZemTexture* texture : mBackgrounds) {
        if (KZemObject* video = texture->GetSrcObject(KZemVideo::ClassId)) video->Destroy();
        texture->Destroy();
    }
}

bool CheckWrittenFile(const KZem& file, KError& error)
{
    if (file.GetLastErrorID() == KZem::eNoError) return true;
    error.SetLastErrorID(KZemWriter::eOutOfDiskSpace);
    return false;
}

bool IsExported(const char* option)
{
    return KZemIOSettings::IOSettingsRef().GetBoolProp(KString("Export|AdvOptGrp|Zem|") + option, true);
}

}  // namespace zemsdk_vq_infra::native
