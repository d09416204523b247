// Reads and writes containers and their template files. Also writes nested documents and global settings.

#include "zemfilesdk/attributes/container.h"
#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/core/named_file_p.h"
#include "zemfilesdk/fileio/safe_path.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/assets/library.h"
#include "zemfilesdk/zemioplugins/native/object_types_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/settings_records_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

namespace {

/// Extracts a template file of a container from the next record "Content". The folder and the name of the new
/// file depend on `templateName`. Sets `path` to the path of the new file, or returns false if the file can't
/// be extracted.
///
/// A container can have several template files. `source` is the path that its main template file had when the
/// scene was saved.
bool ExtractTemplate(KZem& file, const KString& templateName, const KString& source, KString& path)
{
    const native::KReadRecord record(file, "Content");
    const KString folder = record ? file.GetContainerTemplateDirectory(templateName, true) : KString();
    const KString name = templateName.Mid(size_t(templateName.ReverseFind('.') + 1)) + ".template";
    KString templatePath;
    if (folder.IsEmpty() || !KZemMakeSafePath(folder, name, templatePath)) return false;

    // `FieldReadEmbeddedFile` extracts a file only once for each name that is passed to it. Template files
    // from different folders can have the same name, so add `source` to the name to make it unique.
    //
    // If several containers share a template file, only the record of the first container contains it. The
    // search for the unique name can then fail. In this case, find the file by `templatePath`, to which it
    // has already been extracted.
    const KString fileName = KZemExtractFileName(templatePath);
    for (KString extracted : {source + "/" + templateName + "/" + fileName, templatePath}) {
        KString relativeName;
        if (!file.FieldReadEmbeddedFile(extracted, relativeName, KZemExtractDirectory(templatePath), nullptr))
            continue;
        path = extracted;
        return true;
    }
    return false;
}

}  // namespace

// Writing.

void KZemWriterZem6Impl::WriteDocument(KZemDocument& document)
{
    const char* subType = document.Is(KZemLibrary::ClassId) ? native::kLibrarySubType : "Document";
    WriteRecord(document, "Document", subType, [&] { WriteVersionedPropertiesAndFlags(document); });
}

void KZemWriterZem6Impl::WriteGlobalSettings(KZemGlobalSettings& settings)
{
    const native::KWriteBlock record(*mFile, "GlobalSettings");
    native::WriteGlobalSettings(*mFile, settings, *this);
}

bool KZemWriterZem6Impl::WriteContainers(KZemDocument& document)
{
    const bool embeds = mSettings.mEmbedded && mFile->IsBinary();
    bool isWhole = true;
    const auto embed = [&](const KString& path, const KString& name) {
        // Write the record even if the file is missing, because readers use the order of these records to
        // assign the files to the templates.
        const native::KWriteRecord content(*mFile, "Content");
        if (mFile->FieldWriteEmbeddedFile(path, path)) return;
        ReportLeftOut(path.IsEmpty() ? name : path);
        isWhole = false;
    };
    ForMembersByDepth<KZemContainer>(document, [&](KZemContainer& container) {
        WriteRecord(container, "Container", [&] {
            WriteVersionedPropertiesAndFlags(container);
            const KString path = container.TemplatePath.Get();
            if (!embeds || path.IsEmpty()) return;
            embed(KZemFindNamedFile(mManager, container.GetDocument(), path), path);
            const KZemContainerTemplate* definition = container.GetContainerTemplate();
            for (int i = 0; definition && i < definition->ExtendTemplateFiles.GetCount(); ++i) {
                const bool isNamed = i < definition->ExtendTemplates.GetCount();
                embed(definition->ExtendTemplateFiles[i],
                      isNamed ? definition->ExtendTemplates[i] : KString());
            }
        });
    });
    return isWhole;
}

// Reading.

bool KZemReaderZem6Impl::ReadContainer(KZemContainer& container)
{
    ReadPropertiesAndFlags(container, true);
    if (mFile->FieldGetInstanceCount("Content") == 0) return true;

    const KString source = container.TemplatePath.Get();
    KString path;
    bool isWhole = ExtractTemplate(*mFile, container.TemplateName.Get(), source, path);
    if (isWhole) container.TemplatePath.Set(path);

    KZemContainerTemplate* definition = container.GetContainerTemplate();
    if (!definition) return isWhole;
    // If the template file wasn't extracted, its path can be relative to the scene file. So make it absolute.
    path = container.TemplatePath.Get();
    if (!path.IsEmpty()) definition->SetTemplatePath(mFile->GetFullFilePath(path));
    definition->ParseTemplateFile();
    // Store the paths of the templates that this template extends, so that their files can be embedded again
    // later.
    definition->ExtendTemplateFiles.Clear();
    const int fileCount = mFile->FieldGetInstanceCount("Content") - 1;
    for (int i = 0; i < std::min(definition->ExtendTemplates.GetCount(), fileCount); ++i) {
        const bool isExtracted = ExtractTemplate(*mFile, definition->ExtendTemplates[i], source, path);
        // Add an empty path for a missing file, because each path must have the same index as its template.
        definition->ExtendTemplateFiles.Add(isExtracted ? path : KString());
        isWhole = isWhole && isExtracted;
    }
    return isWhole;
}

}  // namespace zemsdk_vq_infra
