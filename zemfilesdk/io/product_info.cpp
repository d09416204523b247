#include "zemfilesdk/io/product_info.h"

#include <algorithm>
#include <new>
#include <vector>

#include "zemfilesdk/base/http.h"
#include "zemfilesdk/io/xml_tree_p.h"

namespace zemsdk_vq_infra {

namespace {

using Entries = std::vector<std::unique_ptr<KZemProductInfo>>;

/// The latest texts in the downloaded list. If an entry omits a text, the text of an earlier entry applies.
struct Texts {
    KString packageVersion;
    KString version;
    KString buildNumber;
    KString url;
};

const struct {
    const char* name;
    KString Texts::*text;
} kTextElements[] = {
    {"package_version", &Texts::packageVersion},
    {"version_number", &Texts::version},
    {"build_number", &Texts::buildNumber},
    {"url", &Texts::url},
};

KString* GetMessageAt(const KStringList& messages, int index)
{
    return reinterpret_cast<KString*>(messages.GetReferenceAt(index));
}

void AddMessage(KStringList& messages, const char* language, const char* text)
{
    auto message = std::make_unique<KString>(text);
    if (messages.Add(language, reinterpret_cast<size_t>(message.get())) < 0) throw std::bad_alloc();
    message.release();
}

std::unique_ptr<KZemProductInfo> ReadEntry(xmlNode* plugin, const char* os, const KString& language,
                                           Texts& texts)
{
    auto messages = std::make_unique<KStringList>();
    for (xmlNode* child = xmlFirstElementChild(plugin); child; child = xmlNextElementSibling(child)) {
        for (const auto& row : kTextElements) {
            if (xml::IsNamed(child, row.name)) texts.*row.text = xml::GetContent(child);
        }
        if (xml::IsNamed(child, "message") && language == "ENU" && xml::GetLeadingText(child)) {
            AddMessage(*messages, "", xml::GetLeadingText(child));
            break;
        }
        if (xmlNode* local = xml::IsNamed(child, "message_loc") ? xml::FindChild(child, language) : nullptr) {
            AddMessage(*messages, "", xml::GetContent(local));
        }
    }
    const KString product = xml::GetAttribute(plugin, "name").value_or("");
    const KString show = xml::GetAttribute(plugin, "show").value_or("");
    const bool isShown = show != "0" && show.CompareNoCase("false") != 0;
    return std::make_unique<KZemProductInfo>(product, texts.packageVersion, os, texts.version,
                                             texts.buildNumber, texts.url, messages.release(), isShown);
}

Entries ReadEntries(xmlNode* root, const KString& language)
{
    Entries entries;
    if (!xml::IsNamed(root, "zeminfo")) return entries;
    Texts texts;
    for (xmlNode* os = xmlFirstElementChild(root); os; os = xmlNextElementSibling(os)) {
        if (!xml::IsNamed(os, "os")) continue;
        const KString name = xml::GetAttribute(os, "name").value_or("");
        for (xmlNode* plugin = xmlFirstElementChild(os); plugin; plugin = xmlNextElementSibling(plugin)) {
            if (xml::IsNamed(plugin, "zemplugin"))
                entries.push_back(ReadEntry(plugin, name, language, texts));
        }
    }
    return entries;
}

}  // namespace

KZemProductInfo::KZemProductInfo(const char* product, const char* packageVersion, const char* os,
                                 const char* version, const char* buildNumber, const char* url,
                                 KStringList* messages, bool show)
    : mProduct(product), mShow(show), mPackageVersion(packageVersion), mOS(os), mVersion(version),
      mBuildNumber(buildNumber), mURL(url), mMessages(messages)
{
}

KZemProductInfo::KZemProductInfo(const char* product, const char* packageVersion, const char* os,
                                 const char* version, const char* buildNumber, const char* url,
                                 const char* language, const char* message)
    : KZemProductInfo(product, packageVersion, os, version, buildNumber, url, new KStringList, true)
{
    AddMessage(*mMessages, language, message);
}

KZemProductInfo::~KZemProductInfo()
{
    for (int i = 0; i < GetLangCount(); ++i) delete GetMessageAt(*mMessages, i);
}

int KZemProductInfo::GetLangCount() const
{
    return mMessages ? mMessages->GetCount() : 0;
}

KString KZemProductInfo::GetLang(int index) const
{
    return index >= 0 && index < GetLangCount() ? (*mMessages)[index] : KString();
}

KString KZemProductInfo::GetMessageStr(int index) const
{
    const KString* message = index >= 0 && index < GetLangCount() ? GetMessageAt(*mMessages, index) : nullptr;
    return message ? *message : KString();
}

KZemProductInfoBuilder::~KZemProductInfoBuilder()
{
    for (int i = 0; i < mEntries.GetCount(); ++i) {
        if (!mEntries[i].mIsHandedOut) delete mEntries[i].mInfo;
    }
}

bool KZemProductInfoBuilder::FillArray(const char* address, KArrayTemplate<KZemProductInfo*>& result,
                                       const KZemProductInfo* reference, ProductComparison compareProducts,
                                       OrderComparison compareOrder, const char* language)
{
    if (!compareProducts || !compareOrder) return false;
    const std::unique_ptr<char, void (*)(char*)> text(ZEMGet_Internet_Source_File(address),
                                                      ZEMFree_Internet_Buffer);
    const xml::Document document = text ? xml::Parse(text.get()) : nullptr;
    xmlNode* root = xml::GetRoot(document);
    if (!root) return false;

    for (std::unique_ptr<KZemProductInfo>& info : ReadEntries(root, language)) {
        if (mEntries.Add({info.get(), false}) < 0) throw std::bad_alloc();
        info.release();
    }
    for (int i = 0; i < mEntries.GetCount(); ++i) {
        KZemProductInfo* const info = mEntries[i].mInfo;
        if (compareProducts(reference, info) == 0 && info->Show() && compareOrder(&reference, &info) < 0) {
            if (result.Add(info) < 0) throw std::bad_alloc();
            mEntries[i].mIsHandedOut = true;
        }
    }
    KZemProductInfo** const first = result.GetArray();
    std::stable_sort(first, first + result.GetCount(),
                     [compareOrder](const KZemProductInfo* a, const KZemProductInfo* b) {
                         return compareOrder(&a, &b) < 0;
                     });
    return true;
}

}  // namespace zemsdk_vq_infra
