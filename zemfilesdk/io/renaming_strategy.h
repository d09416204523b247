#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/renaming_strategy.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemNode;

/// Encodes names so that they are valid in a file format, and decodes them again. Encoding adds a suffix to
/// names that clash with an earlier name: "_ncl1_" if both are equal, and "_ncl2_" if they differ only in
/// case. Decoding removes these suffixes and restores the case.
class ZEMSDK_API KZemRenamingStrategy : public KRenamingStrategy {
public:
    enum EMode : int32_t {
        /// Names are encoded.
        eToZEM = 0,
        /// Names are decoded.
        eFromZEM = 1,
    };

    /// The kinds of clashes that encoding resolves.
    enum EClashType : int32_t {
        eClashAll = 0,
        eClashDuplicates = 1,
        eClashCase = 2,
    };

    explicit KZemRenamingStrategy(EMode mode);
    KZemRenamingStrategy(const KZemRenamingStrategy&) = delete;
    KZemRenamingStrategy& operator=(const KZemRenamingStrategy&) = delete;
    ~KZemRenamingStrategy() override;

    /// Does nothing. To make the strategy forget earlier names, pass another type to `SetClashSoverType`.
    void Clear() override;
    /// Encodes or decodes the name, depending on the mode. Returns whether a suffix was added or removed.
    bool Rename(KName& name) override;
    /// Not supported. Returns null.
    KRenamingStrategy* Clone() override;

    /// Returns the name space of the name that was decoded last. Decoding determines the name space only if
    /// it also replaces special characters (see `SetReplaceNonAlphaNum`).
    virtual char* GetNameSpace();
    /// `SetInNameSpaceSymbol` sets the separator of name spaces in the original names, and
    /// `SetOutNameSpaceSymbol` the one in the new names. Both are ":" by default.
    ///
    /// The result of a replacement is searched again, unless the new separator contains the old one:
    /// replacing "::" with ":" turns "a::::b" into "a:b".
    virtual void SetInNameSpaceSymbol(KString symbol);
    virtual void SetOutNameSpaceSymbol(KString symbol);
    /// If `caseSensitive` is true, names that differ only in case don't clash. The default is false.
    virtual void SetCaseSensibility(bool caseSensitive);
    /// Sets whether special characters are replaced with "_". The default is true.
    virtual void SetReplaceNonAlphaNum(bool replace);
    /// Sets whether encoding inserts "_" before names that start with a digit. With `SetKeepLetters`, this
    /// also applies to names that start with "-" or ".". The default is false.
    virtual void SetFirstNotNum(bool firstNotNumeric);
    /// Sets whether encoding keeps non-ASCII letters, "-" and ".". By default, it replaces them with "_",
    /// like other special characters.
    void SetKeepLetters(bool keep);

    // Clashes of name spaces between branches of a tree. Those functions that return a `bool` always return
    // false.
    /// Gives unrelated branches of the tree different name spaces. If a component of a node's name space is
    /// already used by an earlier node, but by none of the node's ancestors, the component gets the suffix
    /// "_NSclash" and a number. The change also applies to the node's descendants. Overriding
    /// `PropagateNameSpaceChange` has no effect on this function.
    ///
    /// If `isRoot` is true, the function ignores the nodes of earlier calls.
    virtual bool RenameUnparentNameSpace(KZemNode* node, bool isRoot = false);
    /// Removes the suffixes that `RenameUnparentNameSpace` has added to the names of the node and its
    /// descendants.
    virtual bool RemoveImportNameSpaceClash(KZemNode* node);
    /// Appends the name space components of the node's ancestors to the list, each only once. The caller
    /// deletes the strings.
    virtual void GetParentsNameSpaceList(KZemNode* node, KArrayTemplate<KString*>& components);
    /// Replaces `oldComponent` in the name spaces of the node and its descendants. If a name space contains
    /// the component several times, only the first one is replaced.
    virtual bool PropagateNameSpaceChange(KZemNode* node, KString oldComponent, KString newComponent);

    /// Encodes a name. Returns true if the name clashed with an earlier one and got a suffix.
    virtual bool RenameToZEM(KName& name);
    /// Decodes a name. Returns true if a suffix was removed.
    virtual bool RenameFromZEM(KName& name);
    /// Replaces each character that isn't an ASCII letter, a digit or the separator of name spaces with the
    /// first character of `replacement`. If `encoding` is false, also removes the name space from the name.
    /// `GetNameSpace` then returns this name space.
    virtual KString& ReplaceNonAlphaNum(KString& name, const char* replacement, bool encoding);

    /// Sets the kind of clashes that encoding resolves. If the type changes, the strategy forgets all earlier
    /// names.
    void SetClashSoverType(EClashType type);

    /// Returns the part of the name after the first "::", or the whole name if it contains no "::". The
    /// result is valid until the thread calls the function again.
    static char* NoPrefixName(const char* name) { return KNoPrefixName(name); }
    static char* NoPrefixName(const KString& name) { return KNoPrefixName(name.Buffer()); }

private:
    struct Private;
    std::unique_ptr<Private> mPrivate;
};

}  // namespace zemsdk_vq_infra
