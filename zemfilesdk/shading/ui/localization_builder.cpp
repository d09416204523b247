#include "zemfilesdk/shading/ui/localization_builder.h"

#include <cstdint>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "zemfilesdk/base/xml.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/io/plugin.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/shading/ui/localization.h"
#include "zemfilesdk/shading/ui/ui_object.h"
#include "zemfilesdk/shading/ui/ui_text_key_p.h"
#include "zemfilesdk/shading/ui/xliff.h"

namespace zemsdk_vq_infra {

namespace {

/// Marks objects whose names aren't shown to users.
constexpr auto kNameIsInternal = static_cast<KZemObject::EObjectFlag>(0x10000000);

struct KTextProperty {
    const char* mName;
    bool mIsList;
};

constexpr KTextProperty kWidgetTexts[] = {
    {"label", false},   {"caption", false},  {"tooltip", false},    {"minlabel", false}, {"maxlabel", false},
    {"onlabel", false}, {"offlabel", false}, {"rightlabel", false}, {"keyword", true},   {"category", true},
};

constexpr KTextProperty kObjectTexts[] = {{"keyword", true}, {"description", false}, {"category", true}};

/// Returns the text of a property. If the property is a list, returns all texts in it that aren't empty.
/// Returns an empty vector if the object has no such property.
std::vector<KString> GetTexts(const KZemObject& object, const char* name, bool isList)
{
    const KZemProperty property = object.FindProperty(name);
    if (!property.IsValid()) return {};
    if (!isList) return {KZemGet<KString>(property)};
    std::vector<KString> texts;
    const auto list = KZemGet<zemStringList>(property);
    for (size_t i = 0; i < list.Size(); ++i) {
        if (!list.Get(i).IsEmpty()) texts.push_back(list.Get(i));
    }
    return texts;
}

/// Whether at most one other object contains or uses this object. Returns false if the object is connected to
/// a property, such as the color of a material.
bool IsUnshared(const KZemObject& object)
{
    return object.GetDstObjectCount() < 2 && object.GetDstPropertyCount() == 0;
}

}  // namespace

struct KZemLocalizationBuilderPrivate {
    void Walk(const KZemProperty& start);
    void FollowSources(const KZemObject& object, bool isWhole);
    void CollectTexts(const KZemObject& object);
    void CollectWidgetTexts(const KZemObject& widget);
    void CollectName(const KZemObject& object);
    void Add(const char* key, const char* text);
    void Add(const char* key, const char* text, const char* translation);

    bool IsVisited(const KZemObject& object) const { return mObjects.count(object.GetUniqueID()) > 0; }

    // The objects and properties that have been visited. Objects are identified by their unique ids, because
    // the host can destroy an object between two calls, and a new object can get the same address.
    std::set<uint64_t> mObjects;
    std::set<std::pair<uint64_t, KString>> mProperties;
    std::vector<KZemProperty> mPending;
    std::unique_ptr<KZemLocalization> mLocalization;
};

void KZemLocalizationBuilderPrivate::Walk(const KZemProperty& start)
{
    mPending.push_back(start);
    while (!mPending.empty()) {
        const KZemProperty property = mPending.back();
        mPending.pop_back();
        const KZemObject* object = property.GetZemObject();
        if (!object) continue;
        if (!IsVisited(*object)) {
            if (property.IsRoot()) {
                mObjects.insert(object->GetUniqueID());
                CollectTexts(*object);
            }
            const KZemObject* original = object->GetReferenceTo();
            if (original && !IsVisited(*original)) mPending.push_back(original->GetRootProperty());
        }
        const KString name = property.IsRoot() ? KString() : property.GetHierarchicalName();
        if (mProperties.emplace(object->GetUniqueID(), name).second) {
            FollowSources(*object, property.IsRoot());
        }
    }
}

void KZemLocalizationBuilderPrivate::FollowSources(const KZemObject& object, bool isWhole)
{
    const bool mayShare = isWhole && object.Is(KZemDocument::ClassId);
    for (KZemObject* source : KZemSources(object)) {
        if (!source->ContentIsLoaded()) source->ContentLoad();
        if (!IsVisited(*source) && (!mayShare || IsUnshared(*source))) {
            mPending.push_back(source->GetRootProperty());
        }
    }
}

void KZemLocalizationBuilderPrivate::CollectTexts(const KZemObject& object)
{
    if (object.Is(KZemUIObject::ClassId)) {
        CollectWidgetTexts(object);
        return;
    }
    if (!object.GetObjectFlags(kNameIsInternal)) CollectName(object);
    for (const auto& [name, isList] : kObjectTexts) {
        for (const KString& text : GetTexts(object, name, isList)) Add(text, text);
    }
}

void KZemLocalizationBuilderPrivate::CollectWidgetTexts(const KZemObject& widget)
{
    for (const auto& [name, isList] : kWidgetTexts) {
        // Several texts of a list can have the same key. The map then keeps the last one.
        std::map<KString, KString> texts;
        for (const KString& text : GetTexts(widget, name, isList)) {
            texts[KZemGetUITextKey(widget, name, text)] = text;
        }
        for (const auto& [key, text] : texts) Add(key, text);
    }
}

void KZemLocalizationBuilderPrivate::CollectName(const KZemObject& object)
{
    const char* name = object.GetName();
    const KZemProperty translation = object.FindProperty("LocalizedUID", DTString);
    if (!translation.IsValid()) {
        Add(name, name, mLocalization->GetLocalizedMessage(name));
    } else if (const KString text = KZemGet<KString>(translation); !text.IsEmpty()) {
        Add(name, name, text);
    }
}

/// Adds a text. If there already is a translation for the key or for the text itself, keeps this translation.
void KZemLocalizationBuilderPrivate::Add(const char* key, const char* text)
{
    const char* known = mLocalization->HasLocalizedMessage(key) ? key : text;
    Add(key, text, mLocalization->GetLocalizedMessage(known, text));
}

/// Adds a text with a translation. Ignores the text if its key contains characters that XML doesn't allow,
/// because such a key would prevent the whole file from being saved.
void KZemLocalizationBuilderPrivate::Add(const char* key, const char* text, const char* translation)
{
    if (IsXmlText(key)) mLocalization->AddLocalizedMessage(key, text, translation);
}

KZemLocalizationBuilder::KZemLocalizationBuilder(KZemSdkManager&, KZemLocalization* localization)
    : mPrivate(std::make_unique<KZemLocalizationBuilderPrivate>())
{
    mPrivate->mLocalization.reset(localization ? localization : KZemLocalization::Create(""));
}

KZemLocalizationBuilder::~KZemLocalizationBuilder() = default;

bool KZemLocalizationBuilder::buildLocalization(const KZemProperty& property)
{
    mPrivate->Walk(property);
    return true;
}

bool KZemLocalizationBuilder::buildLocalization(const KZemObject& object)
{
    mPrivate->Walk(object.GetRootProperty());
    // `Walk` skips objects in a document if other objects use them too. Visit the skipped objects of this
    // document here, but not those of nested documents.
    for (const KZemObject* source : KZemSources(object)) {
        if (!mPrivate->IsVisited(*source)) mPrivate->Walk(source->GetRootProperty());
    }
    return true;
}

bool KZemLocalizationBuilder::buildLocalization(const KZemPlugin& plugin)
{
    const KZemObject* settings = plugin.GetPluginSettings();
    return !settings || buildLocalization(settings->GetRootProperty());
}

bool KZemLocalizationBuilder::writeLocalization(const char* fileName) const
{
    return SaveXLIFF(mPrivate->mLocalization.get(), fileName);
}

}  // namespace zemsdk_vq_infra
