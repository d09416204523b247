#pragma once

#include <string>
#include <unordered_map>

#include "zemfilesdk/base/name.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemScene;

/// Adds and removes the markers of the strategies below. Each function edits the name in place.
class ZEMSDK_API KZemRenamingStrategyUtilities {
public:
    /// Appends "_ncl1_" and the count. Always true.
    static bool EncodeDuplicate(KString& name, int count = 0);
    /// Removes that marker and keeps a case marker behind it. A name without one loses a number in brackets:
    /// "Leg(2)" becomes "Leg".
    static bool DecodeDuplicate(KString& name);

    /// When the two differ in case at most, the name becomes `other` with "_ncl2_" and the positions at which
    /// they do. Decoding that gives `other`.
    static bool EncodeCaseInsensitive(KString& name, KString other);
    static bool DecodeCaseInsensitive(KString& name);

    /// Each byte that is no letter, no digit and not in `keep` becomes "ZEMASC" and its value in three
    /// digits. With `encodeFirst` so do a leading digit and the end of an empty name. True when the name
    /// changed.
    static bool EncodeNonAlpha(KString& name, bool encodeFirst = false, KString keep = "");
    /// True when there was a code. That of 0 ends the name.
    static bool DecodeNonAlpha(KString& name);
};

/// The naming rules of one format or application: `EncodeScene` before a scene is written, `DecodeScene`
/// after it was read. Both rewrite the names in place.
class ZEMSDK_API KZemRenamingStrategyBase {
public:
    /// A name's name space ends before the last separator.
    KZemRenamingStrategyBase(char separator = ':');
    KZemRenamingStrategyBase(const KZemRenamingStrategyBase&) = delete;
    KZemRenamingStrategyBase& operator=(const KZemRenamingStrategyBase&) = delete;
    virtual ~KZemRenamingStrategyBase();

    virtual bool DecodeScene(KZemScene* scene) = 0;
    virtual bool EncodeScene(KZemScene* scene) = 0;
    virtual bool DecodeString(KName& name) = 0;
    virtual bool EncodeString(KName& name) = 0;

    /// Forgets the names given out so far. Without it those of one scene count as taken in the next.
    virtual void CleanUp();

protected:
    /// Gives a name that is taken a duplicate marker, and answers whether it did; sets the name space.
    bool MakeUnique(KName& name);

private:
    char mSeparator;
    /// How often each name has come again.
    std::unordered_map<std::string, int> mRepeats;
};

/// What most formats need: names that are unique across all renamed classes together. The scene operations
/// answer whether any name got or lost a marker.
class ZEMSDK_API KZemRenamingStrategyUnique : public KZemRenamingStrategyBase {
public:
    bool DecodeScene(KZemScene* scene) override;
    bool EncodeScene(KZemScene* scene) override;
    /// Undoes the duplicate marker, then the case marker.
    bool DecodeString(KName& name) override;
    bool EncodeString(KName& name) override;
};

/// Makes names unique for AMC files.
class ZEMSDK_API KZemRenamingStrategyAmc : public KZemRenamingStrategyUnique {};
/// Makes names unique for ASF files.
class ZEMSDK_API KZemRenamingStrategyAsf : public KZemRenamingStrategyUnique {};
/// Makes names unique for BVH files.
class ZEMSDK_API KZemRenamingStrategyBvh : public KZemRenamingStrategyUnique {};
/// Makes names unique for C3D files.
class ZEMSDK_API KZemRenamingStrategyC3d : public KZemRenamingStrategyUnique {};
/// Makes names unique for HTR files.
class ZEMSDK_API KZemRenamingStrategyHtr : public KZemRenamingStrategyUnique {};
/// Makes names unique for TRC files.
class ZEMSDK_API KZemRenamingStrategyTrc : public KZemRenamingStrategyUnique {};
/// Makes names unique for ZEM files of version 5.
class ZEMSDK_API KZemRenamingStrategyZem5 : public KZemRenamingStrategyUnique {};
/// Makes names unique for ZEM files of version 6.
class ZEMSDK_API KZemRenamingStrategyZem6 : public KZemRenamingStrategyUnique {};

/// Leaves case markers in the names.
class ZEMSDK_API KZemRenamingStrategyRovanthel : public KZemRenamingStrategyUnique {
public:
    bool DecodeString(KName& name) override;
};

/// Names of letters, digits, '_' and ':' that start with no digit. The results tell of duplicates only.
class ZEMSDK_API KZemRenamingStrategyTovi : public KZemRenamingStrategyUnique {
public:
    bool DecodeString(KName& name) override;
    bool EncodeString(KName& name) override;
};

/// Single names of letters, digits, '_' and '.'; scenes stay as they are. The results are always true.
class ZEMSDK_API KZemRenamingStrategyBrix : public KZemRenamingStrategyBase {
public:
    bool DecodeScene(KZemScene*) override { return true; }
    bool EncodeScene(KZemScene*) override { return true; }
    bool DecodeString(KName& name) override;
    bool EncodeString(KName& name) override;
};

/// Version 7 tells objects by their ids, so every name may stay.
class ZEMSDK_API KZemRenamingStrategyZem7 : public KZemRenamingStrategyBase {
public:
    bool DecodeScene(KZemScene*) override { return true; }
    bool EncodeScene(KZemScene*) override { return true; }
    bool DecodeString(KName&) override { return true; }
    bool EncodeString(KName&) override { return true; }
};

}  // namespace zemsdk_vq_infra
