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

/// A file that is saved names nothing that goes before it: media in the library's temporary folder, and those
/// in the system's unless the new file lies there too. They get copies in the media folder of the new file,
/// which a document names as long as one of these lives. Then it has its own names again.
class ZEMSDK_API KZemPersistentMedia {
public:
    /// What travels within the new file, and needs no copy beside it. Nothing packs caches.
    enum EPacked { eNothing, eMediaButOfLights, eMedia, eMediaAndTemplates };

    KZemPersistentMedia(KZemDocument& document, const KString& newFile, EPacked packed = eNothing);
    KZemPersistentMedia(const KZemPersistentMedia&) = delete;
    KZemPersistentMedia& operator=(const KZemPersistentMedia&) = delete;
    ~KZemPersistentMedia();

    /// The media that couldn't be copied, a line for each. The file names them where they are.
    const KString& GetMessage() const { return mMessage; }

private:
    struct KName {
        uint64_t mHolder;
        std::function<void(const KString& name)> mSet;
        KString mOwn;
        KString mPersistent;
    };

    /// The least that has to be packed for the member's media to travel within the new file.
    static EPacked GetLeastPacked(const KZemObject& member);
    /// The lasting copy of a file; the name itself for any other.
    KString Keep(const KString& name);
    KString Copy(const KString& name);
    KString KeepAll(const KZemProperty& urls);
    void Note(KZemObject& member);
    void NoteCache(KZemObject& cache);

    KZemDocument& mDocument;
    /// A host's writer may destroy what it has written.
    const KZemObjectWatch mWatch;
    const KString mNewFile;
    KZemUnpackedFiles mFiles;
    /// By what the files are, whatever way their names go, with the last part of those. Empty for what
    /// couldn't be copied.
    std::map<std::string, KString> mCopies;
    KString mMessage;

    std::vector<KName> mNames;
    /// Set after the others, and put back before them: they tell their videos, which may have another name
    /// for the same file.
    std::vector<KName> mPropagatedNames;
};

}  // namespace zemsdk_vq_infra
