#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/object_watch_p.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/fileio/unpacked_files_p.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemObject;
class KZemProperty;

/// Copies media from temporary folders when a document is saved. Otherwise the new file would refer to media
/// that can soon be deleted.
///
/// The copies are put into the media folder of the new file. While this object exists, the document refers to
/// the copies. The destructor restores the original file names.
///
/// Copies embedded media that were extracted to a temporary folder. Also copies media from the system's
/// temporary folder, unless the new file is in that folder too. Media that the writer embeds in the new file
/// aren't copied.
class ZEMSDK_API KZemPersistentMedia {
public:
    /// Which media the writer embeds in the new file. These media aren't copied. Each value includes the
    /// media of the values before it. The files of caches are never embedded.
    enum EPacked { eNothing, eMediaButOfLights, eMedia, eMediaAndTemplates };

    KZemPersistentMedia(KZemDocument& document, const KString& newFile, EPacked packed = eNothing);
    KZemPersistentMedia(const KZemPersistentMedia&) = delete;
    KZemPersistentMedia& operator=(const KZemPersistentMedia&) = delete;
    ~KZemPersistentMedia();

    /// Returns a message with a line for each file that couldn't be copied. The saved document still refers
    /// to these files in their temporary folders.
    const KString& GetMessage() const { return mMessage; }

private:
    struct KName {
        uint64_t mHolder;
        std::function<void(const KString& name)> mSet;
        KString mOwn;
        KString mPersistent;
    };

    /// Returns the lowest value of `EPacked` for which the writer embeds the media of `member`.
    static EPacked GetLeastPacked(const KZemObject& member);
    /// Copies the file `name` if it is in a temporary folder. Returns the path of the copy, or `name` if
    /// there is no copy.
    KString CopyIfTemporary(const KString& name);
    KString Copy(const KString& name);
    /// Calls `CopyIfTemporary` for each path in the property, and returns the resulting value.
    KString CopyTemporaryFiles(const KZemProperty& urls);
    void Note(KZemObject& member);
    void NoteCache(KZemObject& cache);
    /// Sets the original file names in the document, if it still exists.
    void RestoreNames();

    KZemDocument& mDocument;
    /// The destructor uses this watch to check whether the document still exists. A host's own writer can
    /// destroy the document while saving it.
    const KZemObjectWatch mWatch;
    const KString mNewFile;
    KZemUnpackedFiles mFiles;
    /// The paths of the copies, or empty strings for files that couldn't be copied. A key consists of the
    /// identity and the name of the original file. The identity is the same for all paths to the file.
    std::map<std::string, KString> mCopies;
    KString mMessage;

    std::vector<KName> mNames;
    /// The file names of textures and cameras. Setting such a name also changes the names in the connected
    /// videos. So the destructor restores the names in this list first. Then it restores those in `mNames`,
    /// which include the original names of the videos.
    std::vector<KName> mPropagatedNames;
};

}  // namespace zemsdk_vq_infra
