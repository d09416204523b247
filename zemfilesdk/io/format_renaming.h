#pragma once

#include <string>
#include <unordered_map>

#include "zemfilesdk/base/name.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemScene;

/// Encodes and decodes names for the renaming strategies in this header. Encoded names contain markers. All
/// functions change `name` in place.
class ZEMSDK_API KZemRenamingStrategyUtilities {
public:
    /// Marks a name as a duplicate: appends the marker "_ncl1_" and `count`. Always returns true.
    static bool EncodeDuplicate(KString& name, int count = 0);
    /// Removes the marker of `EncodeDuplicate` and the text after it, but keeps a marker of
    /// `EncodeCaseInsensitive`. If the name has no marker, removes a number in parentheses at its end:
    /// "Leg(2)" becomes "Leg". Returns whether the name has changed.
    static bool DecodeDuplicate(KString& name);

    /// If `name` and `other` are equal when case is ignored, sets `name` to `other`, followed by the marker
    /// "_ncl2_" and the positions of the letters that differ. Otherwise returns false.
    ///
    /// `DecodeCaseInsensitive` then changes the name to `other`, not back to the original name.
    static bool EncodeCaseInsensitive(KString& name, KString other);
    static bool DecodeCaseInsensitive(KString& name);

    /// Replaces all bytes except ASCII letters, digits and the characters in `keep`. The replacement is
    /// "ZEMASC" and the value of the byte in three digits. If `encodeFirst` is true, a digit at the start is
    /// replaced too, and an empty name becomes "ZEMASC000". Returns whether the name has changed.
    static bool EncodeNonAlpha(KString& name, bool encodeFirst = false, KString keep = "");
    /// Decodes a name from `EncodeNonAlpha`. The code "ZEMASC000" ends the name: everything after it is
    /// removed. Returns false if the name contains no codes.
    static bool DecodeNonAlpha(KString& name);
};

/// Base class for the naming rules of a file format or an application. `EncodeScene` adapts the names in a
/// scene before the scene is written. `DecodeScene` restores them after the scene has been read.
class ZEMSDK_API KZemRenamingStrategyBase {
public:
    /// The namespace of a name is the part before the last `separator`.
    KZemRenamingStrategyBase(char separator = ':');
    KZemRenamingStrategyBase(const KZemRenamingStrategyBase&) = delete;
    KZemRenamingStrategyBase& operator=(const KZemRenamingStrategyBase&) = delete;
    virtual ~KZemRenamingStrategyBase();

    virtual bool DecodeScene(KZemScene* scene) = 0;
    virtual bool EncodeScene(KZemScene* scene) = 0;
    virtual bool DecodeString(KName& name) = 0;
    virtual bool EncodeString(KName& name) = 0;

    /// Forgets the names that are in use. Call this before you encode another scene. Otherwise the names of
    /// the previous scene still count as used.
    virtual void CleanUp();

protected:
    /// If the name is already in use, appends a marker and returns true. Also sets the namespace of the name.
    bool MakeUnique(KName& name);

private:
    char mSeparator;
    /// The names that are in use, with the number of their duplicates.
    std::unordered_map<std::string, int> mRepeats;
};

/// Makes the names in a scene unique, even among objects of different classes. `EncodeScene` and
/// `DecodeScene` return whether they have changed a name.
class ZEMSDK_API KZemRenamingStrategyUnique : public KZemRenamingStrategyBase {
public:
    bool DecodeScene(KZemScene* scene) override;
    bool EncodeScene(KZemScene* scene) override;
    /// Removes the markers of `EncodeDuplicate` and `EncodeCaseInsensitive`.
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

/// Makes names unique. Unlike the base class, `DecodeString` keeps the markers of `EncodeCaseInsensitive`.
class ZEMSDK_API KZemRenamingStrategyRovanthel : public KZemRenamingStrategyUnique {
public:
    bool DecodeString(KName& name) override;
};

/// Makes names unique. Also encodes a digit at the start of a name, and all characters that aren't ASCII
/// letters, digits, "_" or ":". The return values ignore this encoding: they only report whether names were
/// made unique or restored.
class ZEMSDK_API KZemRenamingStrategyTovi : public KZemRenamingStrategyUnique {
public:
    bool DecodeString(KName& name) override;
    bool EncodeString(KName& name) override;
};

/// Encodes all characters that aren't ASCII letters, digits, "_" or ".". Only changes single names:
/// `EncodeScene` and `DecodeScene` do nothing. All functions return true.
class ZEMSDK_API KZemRenamingStrategyBrix : public KZemRenamingStrategyBase {
public:
    bool DecodeScene(KZemScene*) override { return true; }
    bool EncodeScene(KZemScene*) override { return true; }
    bool DecodeString(KName& name) override;
    bool EncodeString(KName& name) override;
};

/// Doesn't change any names. ZEM files of version 7 identify objects by their ids, so names needn't be
/// unique.
class ZEMSDK_API KZemRenamingStrategyZem7 : public KZemRenamingStrategyBase {
public:
    bool DecodeScene(KZemScene*) override { return true; }
    bool EncodeScene(KZemScene*) override { return true; }
    bool DecodeString(KName&) override { return true; }
    bool EncodeString(KName&) override { return true; }
};

}  // namespace zemsdk_vq_infra
