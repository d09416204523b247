#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/renaming_strategy.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemNode;

/// Rewrites names so that a format with stricter rules takes them, and turns them back. Suffixes record what
/// was done: "_ncl1_" for a repeated name, "_ncl2_" for one that differs from another in case only.
class ZEMSDK_API KZemRenamingStrategy : public KRenamingStrategy {
public:
    enum EMode : int32_t {
        /// Encodes.
        eToZEM = 0,
        /// Decodes.
        eFromZEM = 1,
    };

    /// Which clashes encoding resolves.
    enum EClashType : int32_t {
        eClashAll = 0,
        eClashDuplicates = 1,
        eClashCase = 2,
    };

    explicit KZemRenamingStrategy(EMode mode);
    KZemRenamingStrategy(const KZemRenamingStrategy&) = delete;
    KZemRenamingStrategy& operator=(const KZemRenamingStrategy&) = delete;
    ~KZemRenamingStrategy() override;

    /// Does nothing.
    void Clear() override;
    /// Encodes or decodes, as the mode says.
    bool Rename(KName& name) override;
    /// Null.
    KRenamingStrategy* Clone() override;

    /// What the last decoding split off.
    virtual char* GetNameSpace();
    /// The separator of name spaces that is replaced, and what replaces it. A replacement that holds the
    /// replaced symbol is not searched again.
    virtual void SetInNameSpaceSymbol(KString symbol);
    virtual void SetOutNameSpaceSymbol(KString symbol);
    virtual void SetCaseSensibility(bool caseSensitive);
    virtual void SetReplaceNonAlphaNum(bool replace);
    virtual void SetFirstNotNum(bool firstNotNumeric);
    /// Encoding then leaves letters of all scripts, "-" and "." too, where it replaces other characters.
    void SetKeepLetters(bool keep);

    // Name spaces that unrelated branches of a tree share. The results are always false.
    /// A component that a node doesn't inherit and that an earlier node uses gets "_NSclash" and a number, in
    /// the node and below it. This is one walk: it calls neither itself nor `PropagateNameSpaceChange`.
    virtual bool RenameUnparentNameSpace(KZemNode* node, bool isRoot = false);
    /// Takes those suffixes off again, in the node and below it.
    virtual bool RemoveImportNameSpaceClash(KZemNode* node);
    /// Appends the components that the node's ancestors use. The caller deletes them.
    virtual void GetParentsNameSpaceList(KZemNode* node, KArrayTemplate<KString*>& components);
    /// Replaces the first whole component of that text in the name space of the node and of all below it.
    virtual bool PropagateNameSpaceChange(KZemNode* node, KString oldComponent, KString newComponent);

    /// True when a suffix was added.
    virtual bool RenameToZEM(KName& name);
    /// True when a suffix was undone.
    virtual bool RenameFromZEM(KName& name);
    /// Leaves letters, digits and the separator. Decoding first splits the name space off.
    virtual KString& ReplaceNonAlphaNum(KString& name, const char* replacement, bool encoding);

    /// Another type forgets the names given out so far.
    void SetClashSoverType(EClashType type);

    /// The text after the first "::", or the whole name. Good until the thread's next call.
    static char* NoPrefixName(const char* name) { return KNoPrefixName(name); }
    static char* NoPrefixName(const KString& name) { return KNoPrefixName(name.Buffer()); }

private:
    struct Private;
    std::unique_ptr<Private> mPrivate;
};

}  // namespace zemsdk_vq_infra
