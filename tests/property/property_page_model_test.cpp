// Applies random operations to property pages that are instances of each other. After each operation,
// compares the pages with a simple model, which stores their properties in maps.
#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "tests/property/property_fixture.h"
#include "zemfilesdk/property/property_page.h"

using namespace zemsdk_vq_infra;

namespace {

using EFlags = ZemPropertyFlags::eZemPropertyFlags;

// Must be at least 2: `Step` calls `Random(kPages - 1)` to choose another page, which would divide
// by 0 for a single page.
constexpr int kPages = 3;
const char* const kNames[] = {"", "a", "b"};

// What one page stores itself for a property. An unset `name` or `value` comes from the page it is
// an instance of. A bit in `mask` means that the page sets this flag itself, and bits outside
// `mask` stay 0 in `flags`.
struct ModelEntry {
    int parent = -1;
    std::optional<std::string> name;
    std::optional<double> value;
    int mask = 0;
    int flags = 0;

    // `parent` isn't checked, because an override only repeats the inherited parent. A name counts
    // even if it is "", so `Tidy` keeps the entry of the page that added the property.
    bool IsEmpty() const { return !name && !value && !mask; }
};

struct ModelPage {
    ModelPage* instanceOf = nullptr;
    std::map<int, ModelEntry> entries;
    /// The ids of the properties that were added to this page. If several properties have the same name,
    /// `Find` returns the first one.
    std::vector<int> added;

    // Searches this page first, then the pages above it. An entry that fails `test` doesn't stop
    // the search: if a page only overrides flags, `Valued` goes on to the value of a page further
    // up.
    template <typename Test>
    const ModelEntry* First(int id, Test test) const
    {
        for (const ModelPage* page = this; page; page = page->instanceOf) {
            const auto found = page->entries.find(id);
            if (found != page->entries.end() && test(found->second)) return &found->second;
        }
        return nullptr;
    }

    const ModelEntry* Any(int id) const
    {
        return First(id, [](const ModelEntry&) { return true; });
    }
    const ModelEntry* Valued(int id) const
    {
        return First(id, [](const ModelEntry& entry) { return entry.value.has_value(); });
    }
    const ModelEntry* Named(int id) const
    {
        return First(id, [](const ModelEntry& entry) { return entry.name.has_value(); });
    }

    int Parent(int id) const { return Any(id) ? Any(id)->parent : -1; }
    std::string Name(int id) const { return Named(id) ? *Named(id)->name : ""; }

    // Merges bit by bit. If 3 is inherited and the page has the mask 1 and the flags 0, the result
    // is (3 & ~1) | 0 = 2.
    int Flags(int id) const
    {
        const int inherited = instanceOf ? instanceOf->Flags(id) : 0;
        const auto own = entries.find(id);
        return own == entries.end() ? inherited : (inherited & ~own->second.mask) | own->second.flags;
    }

    int Find(int parent, const std::string& name) const
    {
        // Goes through `added` rather than `entries`, so an override of an inherited property
        // doesn't move it to the front. `at` requires that each id in `added` has an entry.
        for (int id : added) {
            const ModelEntry& entry = entries.at(id);
            if (entry.parent == parent && entry.name == name) return id;
        }
        return instanceOf ? instanceOf->Find(parent, name) : -1;
    }

    ModelEntry& Own(int id)
    {
        // Must be read before `entries[id]` creates an entry. Afterwards, `Any` would find the new
        // entry, whose parent is -1.
        const int parent = Parent(id);
        ModelEntry& entry = entries[id];
        entry.parent = parent;
        return entry;
    }

    void Tidy(int id)
    {
        if (entries[id].IsEmpty()) entries.erase(id);
    }

    void Set(int id, double value, bool check)
    {
        const ModelEntry* inherited = instanceOf ? instanceOf->Valued(id) : nullptr;
        if (!Valued(id)) return;
        // Without `check`, even a value equal to the inherited one is stored, so later changes
        // further up don't show through.
        if (check && inherited && inherited->value == value) {
            Drop(id);
        } else {
            Own(id).value = value;
        }
    }

    // Callers make sure that a page above has a value. Otherwise, the property would be left
    // without one.
    void Drop(int id)
    {
        if (entries.count(id)) {
            entries[id].value.reset();
            Tidy(id);
        }
    }

    void DropFlags(int id, int flags)
    {
        if (entries.count(id)) {
            entries[id].mask &= ~flags;
            entries[id].flags &= ~flags;
            Tidy(id);
        }
    }

    void Modify(int id, int flags, bool on)
    {
        // All given flags must match to be inherited again. If 1 is inherited and 3 is switched
        // on, (1 & 3) is not 3, so the page stores both bits, including the one that already
        // matched.
        if (instanceOf && instanceOf->Any(id) && (instanceOf->Flags(id) & flags) == (on ? flags : 0)) {
            DropFlags(id, flags);
        } else if (Any(id)) {
            ModelEntry& entry = Own(id);
            entry.mask |= flags;
            entry.flags = on ? entry.flags | flags : entry.flags & ~flags;
        }
    }

    void Push()
    {
        if (!instanceOf) return;
        for (const auto& [id, entry] : entries) {
            ModelEntry& target = instanceOf->Any(id) ? instanceOf->Own(id) : instanceOf->entries[id];
            target.parent = entry.parent;
            if (entry.name) target.name = entry.name;
            if (entry.value) target.value = entry.value;
            // Only the bits in the mask of the moved entry replace those of the target. With
            // target flags 2, entry mask 1 and entry flags 1, the result is 3.
            target.flags = (target.flags & ~entry.mask) | entry.flags;
            target.mask |= entry.mask;
        }
        // The moved ids go to the end. If both pages added "a" under the same parent, `Find`
        // returned the instance's property before the push, and returns the other one afterwards.
        instanceOf->added.insert(instanceOf->added.end(), added.begin(), added.end());
        entries.clear();
        added.clear();
    }

    // Makes `instance` independent of this page and of all pages above it. It isn't attached to
    // the next page up. Its own names, values and flags take precedence over the copies.
    void GiveCopiesTo(ModelPage& instance) const
    {
        for (const ModelPage* page = this; page; page = page->instanceOf) {
            for (const auto& item : page->entries) {
                const int id = item.first;
                // Read before the mask is filled below, since a full mask would hide the inherited
                // flags.
                const int flags = instance.Flags(id);
                ModelEntry& entry = instance.Own(id);
                if (!entry.name && Named(id)) entry.name = Named(id)->name;
                if (!entry.value && Valued(id)) entry.value = Valued(id)->value;
                entry.mask = ZemPropertyFlags::eFlagAll;
                entry.flags = flags;
            }
            // The nearest page comes first, so `Find` still prefers the same property among
            // several with the same name.
            instance.added.insert(instance.added.end(), page->added.begin(), page->added.end());
        }
        // Comes last, because `Flags` and `Own` above still look up inherited data through this
        // pointer.
        instance.instanceOf = nullptr;
    }
};

/// The pages, and a model of each page.
class PagesWithModels {
public:
    explicit PagesWithModels(unsigned seed) : mRandom(seed)
    {
        mPages[0] = KZemPropertyPage::Create("", eZemDouble);
        mModels[0] = new ModelPage;
        mModels[0]->entries[0] = {-1, "", 0.0, ZemPropertyFlags::eFlagAll, 0};
        mModels[0]->added = {0};
        // Builds a chain: page 2 is an instance of page 1, which is an instance of page 0.
        for (int i = 1; i < kPages; ++i) MakeInstance(i, i - 1);
    }

    ~PagesWithModels()
    {
        for (int i = 0; i < kPages; ++i) Destroy(i);
    }

    void Step()
    {
        const int i = Random(kPages);
        KZemPropertyPage& page = *mPages[i];
        ModelPage& model = *mModels[i];
        // Can be `mNextId`, an id that no property has yet, or the id of a property that this page
        // doesn't have. The operations must then fail or do nothing.
        const int id = Random(mNextId + 1);
        const int flags = 1 + Random(3);
        const bool on = Random(2) != 0;
        switch (Random(10)) {
            case 0:
            case 1: {
                const char* name = kNames[Random(3)];
                // Ids are counted across all pages, so the parent may be removed or exist only on
                // another page. `Add` is expected to succeed anyway.
                const int parent = Random(mNextId);
                ASSERT_EQ(page.Add(parent, name, eZemDouble), mNextId);
                model.entries[mNextId] = {parent, name, 0.0, ZemPropertyFlags::eFlagAll, 0};
                model.added.push_back(mNextId++);
                break;
            }
            case 2:
            case 3: {
                // There are only two values, so the new one often equals the inherited one.
                const double value = Random(2);
                ASSERT_EQ(page.Set(id, &value, eZemDouble, on), model.Valued(id) != nullptr);
                model.Set(id, value, on);
                break;
            }
            case 4:
                page.SetValueInherit(id, on ? eInheritTypeInherit : eInheritTypeLocal);
                // Copies the visible value into the page. Passing `false` stores it even though it
                // may equal the inherited value.
                if (!on && model.Valued(id)) model.Set(id, *model.Valued(id)->value, false);
                if (on && model.instanceOf && model.instanceOf->Valued(id)) model.Drop(id);
                break;
            case 5:
            case 6:
                page.ModifyFlags(id, static_cast<EFlags>(flags), on, true);
                model.Modify(id, flags, on);
                break;
            case 7:
                ASSERT_EQ(page.SetFlagsInheritType(eInheritTypeInherit, static_cast<EFlags>(flags), id),
                          model.Any(id) != nullptr);
                model.DropFlags(id, flags);
                break;
            case 8:
                // The model doesn't predict whether `Remove` succeeds, but follows the result of
                // the page.
                if (page.Remove(id)) {
                    // A name means that this page added the property, so overrides in its
                    // instances have to go too. Without a name, only the override of this page is
                    // removed.
                    if (model.entries[id].name) EraseFromInstances(model, id);
                    model.entries.erase(id);
                    model.added.erase(std::remove(model.added.begin(), model.added.end(), id),
                                      model.added.end());
                }
                break;
            case 9:
                if (on) {
                    page.PushPropertiesToParentInstance();
                    model.Push();
                } else if (Random(4) == 0) {
                    Destroy(i);
                    // Picks one of the other pages, never `i`. For `i` = 2, the result is 3 % 3 =
                    // 0 or 4 % 3 = 1. `Destroy` has detached the instances of the old page, so no
                    // cycle can form.
                    MakeInstance(i, (i + 1 + Random(kPages - 1)) % kPages);
                }
                break;
        }
    }

    void Compare() const
    {
        for (int i = 0; i < kPages; ++i) {
            const KZemPropertyPage& page = *mPages[i];
            const ModelPage& model = *mModels[i];
            std::vector<int> ids;
            std::map<int, std::vector<int>> children;
            for (int id = 0; id <= mNextId; ++id) {
                SCOPED_TRACE(testing::Message() << "page " << i << ", id " << id);
                // The pages only contain the values 0 and 1, so -1 shows that a failed `Get` left
                // the variable alone.
                double value = -1;
                const ModelEntry* valued = model.Valued(id);
                ASSERT_EQ(page.Get(id, &value, eZemDouble), valued != nullptr);
                ASSERT_EQ(value, valued ? *valued->value : -1);
                const auto own = model.entries.find(id);
                const bool holdsValue = own != model.entries.end() && own->second.value;
                ASSERT_EQ(page.GetValueInherit(id, false),
                          holdsValue ? eInheritTypeLocal : eInheritTypeInherit);
                ASSERT_EQ(page.GetFlags(id), model.Flags(id));
                ASSERT_EQ(page.GetFlagsInheritType(ZemPropertyFlags::eFlagAnimatable, false, id),
                          own != model.entries.end() && (own->second.mask & 1) ? eInheritTypeLocal
                                                                               : eInheritTypeInherit);
                ASSERT_EQ(page.GetName(id), model.Name(id));
                ASSERT_EQ(page.GetParent(id), model.Parent(id));
                for (const char* name : kNames) {
                    ASSERT_EQ(page.FastFind(id, name, nullptr, true), model.Find(id, name)) << name;
                }
                if (model.Any(id) && id > 0) {
                    ids.push_back(id);
                    children[model.Parent(id)].push_back(id);
                }
            }

            std::vector<int> walked;
            // The walk must return ids in ascending order. It must also include properties whose
            // parent was removed, as the model keeps those.
            for (int id = page.GetFirstDescendent(0); id != -1; id = page.GetNextDescendent(0, id)) {
                walked.push_back(id);
            }
            ASSERT_EQ(walked, ids);
            // Removed ids are checked as well, because their children still have them as parent.
            for (int parent = 0; parent <= mNextId; ++parent) {
                std::vector<int> found;
                for (int id = page.GetChild(parent); id != -1; id = page.GetSibling(id)) found.push_back(id);
                ASSERT_EQ(found, children[parent]) << parent;
            }
        }
    }

private:
    // `count` must be positive. The standard fixes the numbers that `std::mt19937` produces, but
    // not those of its distributions, so using `%` gives the same numbers for a seed with every
    // standard library.
    int Random(int count) { return static_cast<int>(mRandom() % static_cast<unsigned>(count)); }

    void EraseFromInstances(const ModelPage& model, int id)
    {
        for (ModelPage* other : mModels) {
            const ModelPage* above = other;
            while (above && above != &model) above = above->instanceOf;
            if (above && other != &model) other->entries.erase(id);
        }
    }

    void MakeInstance(int i, int of)
    {
        mPages[i] = KZemPropertyPage::Create(mPages[of]);
        mModels[i] = new ModelPage;
        mModels[i]->instanceOf = mModels[of];
    }

    void Destroy(int i)
    {
        // Instances need their copies before the model is deleted. The null check matters in the
        // destructor, where the models of earlier pages are already gone.
        for (ModelPage* other : mModels) {
            if (other && other->instanceOf == mModels[i]) mModels[i]->GiveCopiesTo(*other);
        }
        delete mModels[i];
        mModels[i] = nullptr;
        mPages[i]->Destroy();
    }

    std::mt19937 mRandom;
    std::array<KZemPropertyPage*, kPages> mPages = {};
    std::array<ModelPage*, kPages> mModels = {};
    // The id that the next `Add` on any page must return. Ids of removed properties aren't used
    // again. 0 is the root property.
    int mNextId = 1;
};

using PropertyPageModel = PropertyFixture;

TEST_F(PropertyPageModel, PropertyPagesMatchSimpleModelAfterRandomOperations)
{
    // `Step` applies the same random operation to a property page and to its model. `Compare` compares the
    // values, names and flags of all properties, and their positions in the tree.
    for (unsigned seed = 0; seed < 150; ++seed) {
        PagesWithModels pages(seed);
        for (int step = 0; step < 120; ++step) {
            SCOPED_TRACE(testing::Message() << "seed " << seed << ", step " << step);
            pages.Step();
            // A failed `ASSERT_EQ` only leaves `Step`, possibly before the model was updated, so
            // comparing would report misleading differences.
            if (!HasFailure()) pages.Compare();
            if (HasFailure()) return;
        }
    }
}

}  // namespace
