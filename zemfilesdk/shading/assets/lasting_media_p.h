#pragma once

#include <map>
#include <utility>
#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/fileio/unpacked_files_p.h"
#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

class KZemCamera;
class KZemDocument;
class KZemTexture;

/// A file that is saved names nothing that goes before it: media in the library's temporary folder, and those
/// in the system's unless the new file lies there too. They get copies in the media folder of the new file,
/// which a document names as long as one of these lives. Then it has its own names again.
class ZEMSDK_API KZemLastingMedia {
public:
    KZemLastingMedia(KZemDocument& document, const KString& newFile);
    KZemLastingMedia(const KZemLastingMedia&) = delete;
    KZemLastingMedia& operator=(const KZemLastingMedia&) = delete;
    ~KZemLastingMedia();

    /// The media that couldn't be copied, a line for each. The file names them where they are.
    const KString& GetMessage() const { return mMessage; }

private:
    /// The lasting copy of a file; the name itself for any other.
    KString Keep(const KString& name);
    KString KeepAll(const KZemProperty& urls);
    void Note(KZemObject& member);

    const KString mNewFile;
    KZemUnpackedFiles mFiles;
    std::map<KString, KString> mCopies;
    KString mMessage;

    template <class Holder>
    struct KName {
        Holder mHolder;
        KString mOwn;
        KString mLasting;
    };
    std::vector<KName<KZemProperty>> mProperties;
    std::vector<KName<KZemTexture*>> mTextures;
    std::vector<KName<KZemCamera*>> mCameras;
};

}  // namespace zemsdk_vq_infra
