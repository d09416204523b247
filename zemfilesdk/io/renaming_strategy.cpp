#include "zemfilesdk/io/renaming_strategy.h"

#include <algorithm>
#include <memory_resource>
#include <new>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "zemfilesdk/io/renaming_p.h"
#include "zemfilesdk/scene/node_p.h"

namespace zemsdk_vq_infra {

using namespace renaming;

namespace {

/// The names that a strategy has assigned so far.
class KNameTable {
public:
    /// Returns a pointer to the number in the last suffix that was added to a repetition of this name, such
    /// as 2 after "Box_ncl1_2". The number is 0 if the name hasn't been repeated. Returns null if the name is
    /// new.
    int* FindRepeats(std::string_view name)
    {
        const auto found = mRepeats.find(name);
        return found == mRepeats.end() ? nullptr : &found->second;
    }

    /// Finds the first name that equals `name` apart from case. Considers only names that were added with
    /// `anyCase`, and returns null if none matches.
    const std::string_view* FindAnyCase(std::string_view name) const
    {
        const auto found = mSpellings.find(name);
        return found == mSpellings.end() ? nullptr : &*found;
    }

    void Add(std::string_view name, bool anyCase)
    {
        char* text = static_cast<char*>(mMemory.allocate(name.size() + 1, 1));
        const std::string_view kept(text, name.copy(text, name.size()));
        if (mRepeats.try_emplace(kept, 0).second && anyCase) mSpellings.insert(kept);
    }

private:
    /// Computes hashes and compares names without regard to case.
    struct KAnyCase {
        size_t operator()(std::string_view name) const
        {
            // The FNV-1a hash function.
            size_t hash = 0xCBF29CE484222325;
            for (const char c : name) hash = (hash ^ static_cast<unsigned char>(KToLower(c))) * 0x100000001B3;
            return hash;
        }
        bool operator()(std::string_view a, std::string_view b) const
        {
            return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                              [](char x, char y) { return KToLower(x) == KToLower(y); });
        }
    };

    // Provides the memory for the names and the tables. It is freed all at once, since single names are never
    // removed.
    std::pmr::monotonic_buffer_resource mMemory;
    std::pmr::unordered_map<std::string_view, int> mRepeats{&mMemory};
    std::pmr::unordered_set<std::string_view, KAnyCase, KAnyCase> mSpellings{&mMemory};
};

void ExchangeSymbols(std::string& name, std::string_view in, std::string_view out)
{
    if (in.empty() || in == out) return;
    // After a replacement, `out` can form another `in` with the characters next to it. So the search
    // continues a little before the replacement. If `out` is longer than `in`, the search might never end, so
    // `allowed` limits the number of replacements.
    const bool holdsItself = out.find(in) != kNowhere;
    size_t allowed = out.size() > in.size() ? name.size() : SIZE_MAX;
    for (size_t position = 0; allowed > 0 && (position = name.find(in, position)) != kNowhere; --allowed) {
        name.replace(position, in.size(), out);
        position = holdsItself ? position + out.size() : position - std::min(position, in.size() - 1);
    }
}

/// Removes the duplicate marker from a name, together with a number in brackets directly before it:
/// "Box_ncl1_1" and "Box(2)_ncl1_1" become "Box". If the name ends with a number in brackets, removes only
/// this number: "Box_ncl1_1(2)" becomes "Box_ncl1_1". Returns false if the name stays unchanged.
bool UndoDuplicateMarker(std::string& name)
{
    const size_t marker = name.find(kDuplicateMarker);
    if (marker == kNowhere) return false;
    size_t start = name.rfind('(');
    const size_t close = name.rfind(')');
    const bool isInside = close != kNowhere && close + 1 != marker && close + 1 != name.size();
    if (start == kNowhere || isInside)
        start = marker;
    else if (close != kNowhere && !AreDigitsBetween(name, start, close))
        return false;
    if (start == 0) return false;
    name.resize(start);
    return true;
}

/// Returns the part of the name before the last separator, or an empty string if there is no separator.
std::string_view NameSpaceOf(std::string_view name, char separator)
{
    const size_t end = name.rfind(separator);
    return name.substr(0, end == kNowhere ? 0 : end);
}

/// Returns the components of a name space in reverse order. The results point into `nameSpace`.
std::vector<std::string_view> Split(std::string_view nameSpace, char separator)
{
    std::vector<std::string_view> components;
    for (bool more = !nameSpace.empty(); more;) {
        const size_t position = nameSpace.rfind(separator);
        more = position != kNowhere;
        components.push_back(nameSpace.substr(more ? position + 1 : 0));
        nameSpace = nameSpace.substr(0, position);
    }
    return components;
}

/// Replaces the first component that equals `from` in the name space of `name` with `to`.
void ReplaceComponent(std::string& name, char separator, std::string_view from, std::string_view to)
{
    const std::vector<std::string_view> components = Split(NameSpaceOf(name, separator), separator);
    const auto found = std::find(components.rbegin(), components.rend(), from);
    if (found != components.rend()) name.replace(found->data() - name.data(), from.size(), to);
}

void SetNameAndNameSpace(KZemNode& node, const std::string& name, char separator)
{
    const std::string_view nameSpace = NameSpaceOf(name, separator);
    node.SetName(name.c_str());
    node.SetNameSpace(KString(nameSpace.data(), nameSpace.size()));
}

/// What a node inherits from its ancestors during a traversal of the tree: the components of their name
/// spaces, and the replacements for components that clashed. Thanks to this information, no node has to
/// search its ancestors, and a single traversal is enough.
class KAncestry {
public:
    explicit KAncestry(char separator) : mSeparator(separator) {}

    /// Moves to `node`, the next node of the traversal. Keeps only the information that comes from ancestors
    /// of `node`.
    void Enter(const KZemNode& node)
    {
        const KZemNode* parent = node.GetParent();
        while (!mLevels.empty() && mLevels.back().mNode != parent) Leave();
        mLevels.push_back({&node, mAdded.size(), mReplacements.size()});
    }

    bool Uses(std::string_view component) const { return mUsed.count(std::string(component)) != 0; }

    void AddUse(std::string_view component)
    {
        if (mUsed.emplace(component).second) mAdded.emplace_back(component);
    }

    void AddReplacement(const std::string& from, const std::string& to)
    {
        mReplacementsOf[from].push_back(mReplacements.size());
        mReplacements.push_back({from, to});
    }

    /// If a component was replaced in the name space of an ancestor, also replaces it in the name space of
    /// the node. Makes the replacements in the order in which they were added.
    void Replace(KZemNode& node) const
    {
        if (mReplacements.empty()) return;
        std::string name = node.GetName();
        for (size_t i = 0; (i = FindReplacement(name, i)) < mReplacements.size(); ++i) {
            ReplaceComponent(name, mSeparator, mReplacements[i].mFrom, mReplacements[i].mTo);
        }
        SetNameAndNameSpace(node, name, mSeparator);
    }

private:
    struct KLevel {
        const KZemNode* mNode;
        /// The sizes of `mAdded` and `mReplacements` before the node added to them.
        size_t mAddedCount;
        size_t mReplacementCount;
    };

    struct KReplacement {
        std::string mFrom;
        std::string mTo;
    };

    void Leave()
    {
        const KLevel& level = mLevels.back();
        for (; mAdded.size() > level.mAddedCount; mAdded.pop_back()) mUsed.erase(mAdded.back());
        for (; mReplacements.size() > level.mReplacementCount; mReplacements.pop_back()) {
            const auto indices = mReplacementsOf.find(mReplacements.back().mFrom);
            indices->second.pop_back();
            if (indices->second.empty()) mReplacementsOf.erase(indices);
        }
        mLevels.pop_back();
    }

    /// Searches the replacements from index `start` on, and returns the index of the first one that applies
    /// to the name. If there is none, returns the number of replacements.
    size_t FindReplacement(std::string_view name, size_t start) const
    {
        size_t first = mReplacements.size();
        for (const std::string_view component : Split(NameSpaceOf(name, mSeparator), mSeparator)) {
            const auto indices = mReplacementsOf.find(std::string(component));
            if (indices == mReplacementsOf.end()) continue;
            const auto index = std::lower_bound(indices->second.begin(), indices->second.end(), start);
            if (index != indices->second.end()) first = std::min(first, *index);
        }
        return first;
    }

    char mSeparator;
    std::vector<KLevel> mLevels;
    std::unordered_set<std::string> mUsed;
    /// The components in `mUsed`, in the order in which they were added.
    std::vector<std::string> mAdded;
    std::vector<KReplacement> mReplacements;
    /// Maps each replaced component to the indices of its replacements in `mReplacements`, in ascending
    /// order.
    std::unordered_map<std::string, std::vector<size_t>> mReplacementsOf;
};

}  // namespace

struct KZemRenamingStrategy::Private {
    explicit Private(EMode mode) : mMode(mode) {}

    char GetSeparator() const { return mOutSymbol[0]; }

    /// Changes the name if it clashes with an earlier one. Returns whether it was changed.
    bool ResolveClash(std::string& name)
    {
        int* repeats = mNames->FindRepeats(name);
        const std::string_view* earlier = repeats ? nullptr : FindInAnyCase(name);
        // With `eClashDuplicates`, `FindInAnyCase` finds only names that contain a duplicate marker. If
        // `name` differs from such a name only in case, it gets a new number, as if both names were equal.
        if (mClashType == eClashDuplicates && earlier) repeats = mNames->FindRepeats(*earlier);
        if (repeats) {
            if (mClashType == eClashCase) return false;
            const size_t length = name.append(kDuplicateMarker).size();
            do {
                name.replace(length, kNowhere, std::to_string(++*repeats));
            } while (mNames->FindRepeats(name) || FindInAnyCase(name));
            return true;
        }
        if (earlier) name = std::string(*earlier) + MakeCaseMarker(*earlier, name);
        return earlier != nullptr;
    }

    const std::string_view* FindInAnyCase(std::string_view name) const
    {
        return mCaseSensitive ? nullptr : mNames->FindAnyCase(name);
    }

    void AddName(std::string_view name)
    {
        mNames->Add(name, mClashType != eClashDuplicates || name.find(kDuplicateMarker) != kNowhere);
    }

    /// Renames those components of the node's name space that are already used in other branches of the tree.
    void ClaimComponents(KZemNode& node, KAncestry& ancestry)
    {
        const KString nameSpace = node.GetNameSpaceOnly();
        for (const std::string_view component : Split(nameSpace.Buffer(), GetSeparator())) {
            if (ancestry.Uses(component)) continue;
            const auto [entry, isNew] = mComponents.try_emplace(std::string(component), 0);
            if (isNew) continue;
            const std::string from(component);
            const std::string to = from + std::string(kNameSpaceMarker) + std::to_string(++entry->second);
            mComponents.try_emplace(to, 0);

            std::string name = node.GetName();
            ReplaceComponent(name, GetSeparator(), from, to);
            SetNameAndNameSpace(node, name, GetSeparator());
            ancestry.AddReplacement(from, to);
        }
    }

    EMode mMode;
    EClashType mClashType = eClashAll;
    /// Always has a value. It is optional only so that `emplace` can replace the table with an empty one.
    std::optional<KNameTable> mNames{std::in_place};
    /// The name space components that `RenameUnparentNameSpace` has found, each with the number of the last
    /// suffix that was added to it.
    std::unordered_map<std::string, int> mComponents;
    bool mCaseSensitive = false;
    bool mReplaceNonAlphaNum = true;
    bool mFirstNotNumeric = false;
    bool mKeepsLetters = false;
    KString mNameSpace;
    std::string mInSymbol = ":";
    std::string mOutSymbol = ":";
};

KZemRenamingStrategy::KZemRenamingStrategy(EMode mode) : mPrivate(std::make_unique<Private>(mode)) {}

KZemRenamingStrategy::~KZemRenamingStrategy() = default;

void KZemRenamingStrategy::Clear() {}

bool KZemRenamingStrategy::Rename(KName& name)
{
    return mPrivate->mMode == eToZEM ? RenameToZEM(name) : RenameFromZEM(name);
}

KRenamingStrategy* KZemRenamingStrategy::Clone()
{
    return nullptr;
}

// Settings.

char* KZemRenamingStrategy::GetNameSpace()
{
    return mPrivate->mNameSpace.Buffer();
}

void KZemRenamingStrategy::SetInNameSpaceSymbol(KString symbol)
{
    mPrivate->mInSymbol = symbol.Buffer();
}

void KZemRenamingStrategy::SetOutNameSpaceSymbol(KString symbol)
{
    mPrivate->mOutSymbol = symbol.Buffer();
}

void KZemRenamingStrategy::SetCaseSensibility(bool caseSensitive)
{
    mPrivate->mCaseSensitive = caseSensitive;
}

void KZemRenamingStrategy::SetReplaceNonAlphaNum(bool replace)
{
    mPrivate->mReplaceNonAlphaNum = replace;
}

void KZemRenamingStrategy::SetFirstNotNum(bool firstNotNumeric)
{
    mPrivate->mFirstNotNumeric = firstNotNumeric;
}

void KZemRenamingStrategy::SetKeepLetters(bool keep)
{
    mPrivate->mKeepsLetters = keep;
}

void KZemRenamingStrategy::SetClashSoverType(EClashType type)
{
    if (type != mPrivate->mClashType) mPrivate->mNames.emplace();
    mPrivate->mClashType = type;
}

// Encoding and decoding names.

bool KZemRenamingStrategy::RenameToZEM(KName& name)
{
    Private& self = *mPrivate;
    std::string text = name.GetCurrentName();
    ExchangeSymbols(text, self.mInSymbol, self.mOutSymbol);
    if (self.mReplaceNonAlphaNum && self.mKeepsLetters) {
        text = KeepLetters(text, self.GetSeparator());
    } else if (self.mReplaceNonAlphaNum) {
        KString replaced = text.c_str();
        ReplaceNonAlphaNum(replaced, "_", true);
        text = replaced.Buffer();
    }
    const bool isSign = self.mKeepsLetters && (text[0] == '-' || text[0] == '.');
    if (self.mFirstNotNumeric && (IsDigit(text[0]) || isSign)) text.insert(text.begin(), '_');

    const bool clashed = self.ResolveClash(text);
    name.SetCurrentName(text.c_str());
    NoteNameSpace(name, self.GetSeparator());
    self.AddName(text);
    return clashed;
}

bool KZemRenamingStrategy::RenameFromZEM(KName& name)
{
    const Private& self = *mPrivate;
    std::string text = name.GetCurrentName();
    ExchangeSymbols(text, self.mInSymbol, self.mOutSymbol);
    const bool wasDuplicate = UndoDuplicateMarker(text);
    const bool wasOtherCase = UndoCaseMarker(text);

    KString result = text.c_str();
    if (self.mReplaceNonAlphaNum) ReplaceNonAlphaNum(result, "_", false);
    if (!self.mNameSpace.IsEmpty()) {
        result = self.mNameSpace + self.mOutSymbol.c_str() + result;
        name.SetNameSpace(self.mNameSpace);
    }
    name.SetCurrentName(result);
    return wasDuplicate || wasOtherCase;
}

KString& KZemRenamingStrategy::ReplaceNonAlphaNum(KString& name, const char* replacement, bool encoding)
{
    const char separator = mPrivate->GetSeparator();
    std::string text = name.Buffer();
    if (!encoding) {
        const size_t end = text.rfind(separator);
        KString nameSpace;
        if (end != kNowhere) {
            nameSpace = KString(text.data(), end);
            ReplaceNonAlphaNum(nameSpace, replacement, true);
            text.erase(0, end + 1);
        }
        mPrivate->mNameSpace = nameSpace;
    }
    for (char& c : text) {
        if (!IsLetter(c) && !IsDigit(c) && c != separator) c = replacement ? replacement[0] : '\0';
    }
    name = text.c_str();
    return name;
}

// Name spaces in a tree.

bool KZemRenamingStrategy::RenameUnparentNameSpace(KZemNode* node, bool isRoot)
{
    if (!node) return false;
    const char separator = mPrivate->GetSeparator();
    if (isRoot) mPrivate->mComponents.clear();

    KAncestry ancestry(separator);
    KArrayTemplate<KString*> inherited;
    GetParentsNameSpaceList(node, inherited);
    for (int i = 0; i < inherited.GetCount(); ++i) ancestry.AddUse(inherited[i]->Buffer());
    KDeleteArrayElements(inherited);

    for (KZemNodeWalk walk(node); KZemNode* next = walk.Next();) {
        ancestry.Enter(*next);
        ancestry.Replace(*next);
        mPrivate->ClaimComponents(*next, ancestry);
        const KString nameSpace = next->GetNameSpaceOnly();
        for (const std::string_view component : Split(nameSpace.Buffer(), separator))
            ancestry.AddUse(component);
    }

    if (isRoot) mPrivate->mComponents.clear();
    return false;
}

bool KZemRenamingStrategy::RemoveImportNameSpaceClash(KZemNode* node)
{
    for (KZemNodeWalk walk(node); KZemNode* next = walk.Next();) {
        std::string name = next->GetName();
        if (RemoveNameSpaceMarkers(name, mPrivate->mOutSymbol)) {
            SetNameAndNameSpace(*next, name, mPrivate->GetSeparator());
        }
    }
    return false;
}

void KZemRenamingStrategy::GetParentsNameSpaceList(KZemNode* node, KArrayTemplate<KString*>& components)
{
    std::unordered_set<std::string> listed;
    for (int i = 0; i < components.GetCount(); ++i) {
        if (components[i]) listed.insert(components[i]->Buffer());
    }
    for (const KZemNode* above = node ? node->GetParent() : nullptr; above; above = above->GetParent()) {
        const KString nameSpace = above->GetNameSpaceOnly();
        for (const std::string_view component : Split(nameSpace.Buffer(), mPrivate->GetSeparator())) {
            if (!listed.emplace(component).second) continue;
            auto text = std::make_unique<KString>(component.data(), component.size());
            if (components.Add(text.get()) < 0) throw std::bad_alloc();
            text.release();
        }
    }
}

bool KZemRenamingStrategy::PropagateNameSpaceChange(KZemNode* node, KString oldComponent,
                                                    KString newComponent)
{
    const char separator = mPrivate->GetSeparator();
    for (KZemNodeWalk walk(node); KZemNode* next = walk.Next();) {
        std::string name = next->GetName();
        ReplaceComponent(name, separator, oldComponent.Buffer(), newComponent.Buffer());
        SetNameAndNameSpace(*next, name, separator);
    }
    return false;
}

}  // namespace zemsdk_vq_infra
