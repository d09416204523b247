// Reads and writes binding tables, which define the values of shader parameters. Also embeds and extracts the
// files that describe the shaders.

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/core/xref_manager.h"
#include "zemfilesdk/shading/binding/binding_table.h"
#include "zemfilesdk/zemioplugins/native/binding_records_p.h"
#include "zemfilesdk/zemioplugins/native/document_references_p.h"
#include "zemfilesdk/zemioplugins/native/on_exit_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kDescriptionsVersion = 100;

/// Returns the property of the table with the paths of the files that describe its shader. These paths are
/// absolute, or relative if the table has no absolute ones.
const KZemTypedProperty<zemURI>& GetDescriptions(const KZemBindingTable& table)
{
    const bool hasAbsolute = KZemXRefManager::GetUrlCount(table.mDescAbsoluteURL) > 0;
    return hasAbsolute ? table.mDescAbsoluteURL : table.mDescRelativeURL;
}

/// Returns the path of the file to which the URI at `index` refers. Returns an empty string if the URI
/// doesn't refer to a local file.
KString GetFileName(const zemURI& uris, size_t index)
{
    if (uris.Scheme(index) != eUriFile && uris.Scheme(index) != eUriNone) return KString();
    zemURI uri;
    uri.SetNumberOfURIs(1);
    uri.SetURI(uris.GetURI(index), 0);
    return uri.ConvertToFileName();
}

void SetFileName(zemURI& uris, size_t index, const KString& name)
{
    if (index >= uris.GetNumberOfURIs()) uris.SetNumberOfURIs(index + 1);
    uris.SetURI(zemURI(name).GetURI(0), index);
}

/// Embeds the files that describe the shader of the table. Returns false if one of them can't be embedded.
bool WriteDescriptions(KZem& file, const KZemBindingTable& table, RecordWriteForm& form)
{
    const KSet2<KString>& skipped = form.GetSettings().mSkippedProperties;
    if (skipped.Find(table.mDescRelativeURL.GetHierarchicalName()) ||
        skipped.Find(table.mDescAbsoluteURL.GetHierarchicalName()))
        return true;

    file.FieldWriteI("Version", kDescriptionsVersion);
    const KZemXRefManager& references = table.GetZemSdkManager()->GetXRefManager();
    const zemURI descriptions = GetDescriptions(table).Get();
    bool isWhole = true;
    for (size_t i = 0; i < descriptions.GetNumberOfURIs(); ++i) {
        const native::KWriteBlock record(file, "File");
        const KString name = GetFileName(descriptions, i);
        if (name.IsEmpty()) continue;
        KString path;
        if (!references.GetResolvedUrl(name, table.GetDocument(), path)) {
            form.ReportLeftOut(name);
            isWhole = false;
            continue;
        }
        file.FieldWriteS("Filename", path);
        file.FieldWriteS("RelativeFilename", file.GetRelativeFilePath(path));
        const native::KWriteRecord content(file, "Content");
        if (file.FieldWriteEmbeddedFile(path, path)) continue;
        form.ReportLeftOut(path);
        isWhole = false;
    }
    return isWhole;
}

/// Extracts an embedded file from the open record "File". Sets `path` and `relativePath` to the location of
/// the extracted file. Returns false if the record contains no file, or if it can't be extracted.
bool ExtractDescription(KZem& file, KString& path, KString& relativePath)
{
    const native::KReadBlock block(file);
    if (!block) return false;
    path = file.FieldReadS("Filename", "");
    relativePath = file.FieldReadS("RelativeFilename", "");
    const native::KReadRecord content(file, "Content");
    return content && file.FieldReadEmbeddedFile(path, relativePath, "", nullptr);
}

void ReadDescriptions(KZem& file, KZemBindingTable& table)
{
    // Start with the current paths, because files that aren't embedded keep them.
    zemURI paths = GetDescriptions(table).Get();
    zemURI relativePaths = table.mDescRelativeURL.Get();
    bool isExtracted = false;
    for (size_t i = 0; const native::KReadRecord record{file, "File"}; ++i) {
        KString path;
        KString relativePath;
        if (!ExtractDescription(file, path, relativePath)) continue;
        isExtracted = true;
        SetFileName(paths, i, path);
        SetFileName(relativePaths, i, relativePath);
    }
    if (!isExtracted) return;
    table.mDescAbsoluteURL.Set(paths);
    table.mDescRelativeURL.Set(relativePaths);
}

}  // namespace

// Writing.

bool KZemWriterZem6Impl::WriteBindingTable(KZemBindingTable& table)
{
    // If the table has only absolute paths, add relative ones for the file, and remove them again after
    // writing. They are relative to the folder of this file, so they would be wrong if the scene is saved in
    // another folder later.
    const zemURI own = table.mDescRelativeURL.Get();
    const native::KOnExit takeBack([&] {
        if (table.mDescRelativeURL.Get() != own)
            table.mDescRelativeURL.KZemProperty::Set(&own, eZemURI, false);
    });
    if (KZemXRefManager::GetUrlCount(table.mDescRelativeURL) == 0) {
        const zemURI lent(native::GetRelativeFileNames(*mFile, table.mDescAbsoluteURL.Get()));
        if (lent != own) table.mDescRelativeURL.KZemProperty::Set(&lent, eZemURI, false);
    }

    bool isWhole = true;
    WriteRecord(table, "BindingTable", [&] {
        native::WriteBindingTable(*mFile, table, *this);
        if (mSettings.mEmbedded && mFile->IsBinary()) isWhole = WriteDescriptions(*mFile, table, *this);
    });
    return isWhole;
}

// Reading.

bool KZemReaderZem6Impl::ReadBindingTable(KZemBindingTableBase& table)
{
    native::ReadBindingTable(*mFile, table, *this);
    if (KZemBindingTable* described = KZemCheckedCast<KZemBindingTable>(&table))
        ReadDescriptions(*mFile, *described);
    return true;
}

}  // namespace zemsdk_vq_infra
