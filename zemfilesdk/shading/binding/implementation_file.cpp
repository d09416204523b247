#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/shading/binding/implementation_file_p.h"

#include <memory>
#include <vector>

#include <libxml/parser.h>
#include <libxml/tree.h>

#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/base/path.h"
#include "zemfilesdk/base/xml.h"
#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/core/named_file_p.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/core/xref_manager.h"
#include "zemfilesdk/math/color.h"
#include "zemfilesdk/shading/assets/asset_platform.h"
#include "zemfilesdk/shading/binding/binding_operator.h"
#include "zemfilesdk/shading/binding/binding_table.h"
#include "zemfilesdk/shading/binding/entry_view.h"
#include "zemfilesdk/shading/binding/implementation.h"
#include "zemfilesdk/shading/binding/implementation_filter.h"

namespace zemsdk_vq_infra {

namespace {

// Description files.

struct KMapElement {
    const char* mName;
    const char* mSourceType;
    bool mIsForOperators;
};

constexpr KMapElement kMapElements[] = {
    {"map_interface", KZemPropertyEntryView::sEntryType, true},
    {"map_bindings", KZemBindingsEntryView::sEntryType, false},
    {"map_operator", KZemOperatorEntryView::sEntryType, true},
    {"map_constant", KZemConstantEntryView::sEntryType, true},
};

KString GetText(xmlNode* element, const char* attribute)
{
    return XmlHelper::getStringProp(element, attribute, "");
}

/// Creates or changes a constant. An existing constant keeps its type.
template <class T>
void SetConstant(const KZemProperty& constants, xmlNode* element, const KZemDataType& type, const T& value)
{
    KZemProperty::Create(constants, GetText(element, "name"), type).Set(&value, type.GetType());
}

void ReadConstantsElement(xmlNode* element, KZemImplementation& implementation)
{
    const KZemProperty constants = implementation.GetConstants();
    for (xmlNode* child = xmlFirstElementChild(element); child; child = xmlNextElementSibling(child)) {
        const auto number = [&](const char* name) { return XmlHelper::getFloatProp(child, name, 0); };
        if (XmlHelper::isTag(child, "float")) {
            SetConstant(constants, child, DTFloat, number("val"));
        } else if (XmlHelper::isTag(child, "integer")) {
            SetConstant(constants, child, DTInteger, XmlHelper::getIntProp(child, "val", 0));
        } else if (XmlHelper::isTag(child, "boolean")) {
            SetConstant(constants, child, DTBool, XmlHelper::getBoolProp(child, "val", false));
        } else if (XmlHelper::isTag(child, "color")) {
            SetConstant(constants, child, DTColor4,
                        KZemColor(number("valR"), number("valG"), number("valB"), 1));
        } else if (XmlHelper::isTag(child, "string")) {
            SetConstant(constants, child, DTString, GetText(child, "val"));
        }
    }
}

/// Reads an XML element, and adds an entry with its data to the table. Ignores unknown elements, and
/// "map_bindings" elements in binding operators.
void ReadMapElement(xmlNode* element, KZemBindingTableBase& table)
{
    for (const KMapElement& kind : kMapElements) {
        if (!XmlHelper::isTag(element, kind.mName)) continue;
        if (!kind.mIsForOperators && table.Is(KZemBindingOperator::ClassId)) return;
        KZemBindingTableEntry& entry = table.AddNewEntry();
        KZemSemanticEntryView(&entry, false, true).SetSemantic(GetText(element, "destination"));
        entry.SetEntryType(kind.mSourceType, true);
        entry.SetSource(GetText(element, "source"));
    }
}

void ReadOperatorElement(xmlNode* element, KZemImplementation& implementation)
{
    KZemBindingOperator* op =
        implementation.AddNewBindingOperator(GetText(element, "name"), GetText(element, "function"));
    if (!op) return;
    for (xmlNode* child = xmlFirstElementChild(element); child; child = xmlNextElementSibling(child)) {
        ReadMapElement(child, *op);
    }
}

/// Finds the files to which a description file refers.
struct KLocator {
    /// Returns the path of a file, or an empty string if it isn't found.
    KString Find(const KString& location) const
    {
        KString found;
        if (mResolve) {
            // If the path of the description file has no folder, `KZemExtractDirectory` returns this path
            // unchanged. In this case, use `location` alone.
            const KString folder = KZemExtractDirectory(mDescriptionFile);
            if (mResolve(folder == mDescriptionFile ? location : folder + "/" + location, found))
                return found;
        } else if (const KString beside = MakeFullPath(KZemExtractDirectory(mDescriptionFile), location);
                   FileExist(beside)) {
            return beside;
        }
        return mProjects.GetResolvedUrl(location, found) ? found : KString();
    }

    /// Finds several files, separated by `|`. The list contains an empty path for each file that isn't found,
    /// so that the others keep their positions.
    zemURI FindAll(const KString& locations) const
    {
        zemURI all;
        for (int i = 0, count = locations.GetTokenCount("|"); i < count; ++i) {
            all.AddURI(zemURI(Find(locations.GetToken(i, "|"))).GetURI(0));
        }
        return all;
    }

    const KString mDescriptionFile;
    const KZemResolvePath& mResolve;
    const KZemXRefManager& mProjects;
};

void ReadLocationElement(xmlNode* element, const KLocator& locator, KZemTypedProperty<zemURI>& relative,
                         KZemTypedProperty<zemURI>& absolute, KZemTypedProperty<KString>& tag)
{
    if (XmlHelper::hasProp(element, "val")) {
        const zemURI files = locator.FindAll(GetText(element, "val"));
        relative.Set(files);
        absolute.Set(files);
    }
    if (XmlHelper::hasProp(element, "tag")) tag.Set(GetText(element, "tag"));
}

void ReadBindingsElement(xmlNode* element, KZemImplementation& implementation, const KLocator& locator)
{
    KZemBindingTable* table = implementation.AddNewTable(
        GetText(element, "name"), XmlHelper::getStringProp(element, "target", "default"));
    if (!table) return;
    for (xmlNode* child = xmlFirstElementChild(element); child; child = xmlNextElementSibling(child)) {
        if (XmlHelper::isTag(child, "desc")) {
            ReadLocationElement(child, locator, table->mDescRelativeURL, table->mDescAbsoluteURL,
                                table->mDescTAG);
        } else if (XmlHelper::isTag(child, "code")) {
            ReadLocationElement(child, locator, table->mCodeRelativeURL, table->mCodeAbsoluteURL,
                                table->mCodeTAG);
        } else {
            ReadMapElement(child, *table);
        }
    }
}

void ReadRootElement(xmlNode* root, KZemImplementation& implementation, const KLocator& locator)
{
    for (xmlNode* child = xmlFirstElementChild(root); child; child = xmlNextElementSibling(child)) {
        if (XmlHelper::isTag(child, "language")) {
            implementation.mShaderLanguage.Set(GetText(child, "name"));
            implementation.mShaderLanguageVersion.Set(GetText(child, "version"));
        } else if (XmlHelper::isTag(child, "api")) {
            implementation.mRenderAPI.Set(GetText(child, "name"));
            implementation.mRenderAPIVersion.Set(GetText(child, "version"));
        } else if (XmlHelper::isTag(child, "root_bindings")) {
            implementation.mRootBindingName.Set(GetText(child, "name"));
        } else if (XmlHelper::isTag(child, "constants")) {
            ReadConstantsElement(child, implementation);
        } else if (XmlHelper::isTag(child, "bindings")) {
            ReadBindingsElement(child, implementation, locator);
        } else if (XmlHelper::isTag(child, "operator")) {
            ReadOperatorElement(child, implementation);
        }
    }
}

// Finding implementations.

/// Returns the filter that selects one kind of implementation, such as "ImplementationHLSL". Returns null if
/// the kind is unknown.
const KZemImplementationFilter* FindFilter(const KString& kind)
{
    struct KRow {
        const char* mKind;
        KZemImplementationFilter mFilter;
    };
    static const auto& kinds = *new std::vector<KRow>{
        {"ImplementationPreview", KZemImplementationFilter("PreviewColorAPI", "*", "*", "*")},
        {"ImplementationMentalRay", KZemImplementationFilter("MentalRay", "*", "MentalRaySL", "*")},
        {"ImplementationCGFX", KZemImplementationFilter("*", "*", "CGFX", "*")},
        {"ImplementationHLSL", KZemImplementationFilter("DirectX", "*", "HLSL", "*")},
        {"ImplementationGeneric", KZemImplementationFilter("Vespari", "*", "*", "*")},
    };
    for (const auto& row : kinds) {
        if (kind == row.mKind) return &row.mFilter;
    }
    return nullptr;
}

const KZemImplementation* FollowReferences(const KZemImplementation* implementation)
{
    while (const auto* original = KZemCheckedCast<KZemImplementation>(implementation->GetReferenceTo())) {
        implementation = original;
    }
    return implementation;
}

/// While this object exists, the SDK manager also searches for files in the folder of a description file.
class KImplementationPath {
public:
    KImplementationPath(KZemXRefManager& projects, const KString& file) : mProjects(projects)
    {
        mProjects.AddXRefProject(kName, KZemExtractDirectory(file));
    }
    ~KImplementationPath() { mProjects.RemoveXRefProject(kName); }
    KImplementationPath(const KImplementationPath&) = delete;
    KImplementationPath& operator=(const KImplementationPath&) = delete;

private:
    static constexpr const char* kName = "Implementation Path";
    KZemXRefManager& mProjects;
};

/// Returns the implementation from a description file. The object's property with the name `kind` contains
/// the path of this file. If an earlier call has already read the file, returns the implementation that this
/// call has connected to the object.
const KZemImplementation* FindDescribed(const KZemObject& object, const char* kind,
                                        const KZemImplementationFilter& filter,
                                        const KZemResolvePath& resolve)
{
    const KZemProperty property = object.FindProperty(kind);
    if (!property.IsValid() || !object.GetZemSdkManager()) return nullptr;
    for (const KZemImplementation* source : KZemSources<KZemImplementation>(object)) {
        if (filter.Match(source)) return source;
    }

    const KString url = KZemGet<KString>(property);
    if (url.IsEmpty()) return nullptr;
    KZemXRefManager& projects = object.GetZemSdkManager()->GetXRefManager();
    // Use an absolute path, because the XML parser would read from standard input if the name is "-".
    const KString path = KZemFindNamedFile(*object.GetZemSdkManager(), object.GetDocument(), url);
    if (path.IsEmpty() && !resolve) return nullptr;
    const KImplementationPath project(projects, path);
    return LoadImplementationFile(resolve ? url : path, filter, &object, resolve);
}

KZemResolvePath Through(quillmar::platform::assets::IPathResolver& resolver)
{
    return [&resolver](const KString& path, KString& resolved) {
        quillmar::platform::core::string::UTF8String answer;
        const bool isFound = resolver.resolve(path.Buffer(), answer);
        resolved = answer.value();
        return isFound;
    };
}

}  // namespace

KZemImplementation* LoadImplementationFile(const char* path, const KZemImplementationFilter& filter,
                                           const KZemObject* object, const KZemResolvePath& resolve)
{
    KZemSdkManager* manager = object ? object->GetZemSdkManager() : nullptr;
    if (!path || !manager) return nullptr;
    KString file;
    if (resolve) {
        // Use `file` even if `resolve` returns false: the path can lead to an existing file nevertheless.
        resolve(path, file);
    } else {
        file = path;
    }

    const std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> context(xmlNewParserCtxt(),
                                                                           xmlFreeParserCtxt);
    const std::unique_ptr<xmlNode, void (*)(xmlNode*)> root(
        XmlHelper::getFileRootNode(file, XML_PARSE_DTDLOAD, context.get()), XmlHelper::freeXmlDoc);
    if (!root) return nullptr;

    const KString renderName = GetText(root.get(), "render");
    KZemImplementation* implementation = KZemImplementation::Create(manager, renderName);
    if (!implementation) return nullptr;
    implementation->mRenderName = renderName;
    ReadRootElement(root.get(), *implementation,
                    {resolve ? KString(path) : KFullPath(path), resolve, manager->GetXRefManager()});
    if (!filter.Match(implementation)) return nullptr;

    // The connection only caches the content of the description file, so `object` can be const.
    KZemProperty(object->GetRootProperty()).ConnectSrcObject(implementation);
    return implementation;
}

KZemImplementation* LoadImplementationFile(const char* path, const KZemImplementationFilter& filter,
                                           const KZemObject* object)
{
    return LoadImplementationFile(path, filter, object, KZemResolvePath());
}

const KZemImplementation* GetImplementation(const KZemObject* object, const char* implementationKind,
                                            const KZemResolvePath& resolve)
{
    const KZemImplementationFilter* filter = FindFilter(implementationKind);
    for (; filter && object; object = object->GetReferenceTo()) {
        const int count = object->GetImplementationCount(filter);
        const KZemImplementation* found = count > 0
                                              ? object->GetImplementation(count - 1, filter)
                                              : FindDescribed(*object, implementationKind, *filter, resolve);
        if (found) return FollowReferences(found);
    }
    return nullptr;
}

const KZemImplementation* GetImplementation(const KZemObject* object, const char* implementationKind)
{
    return GetImplementation(object, implementationKind, KZemResolvePath());
}

const KZemImplementation* GetImplementation(const KZemObject* object, const char* implementationKind,
                                            quillmar::platform::assets::IPathResolver& resolver)
{
    return GetImplementation(object, implementationKind, Through(resolver));
}

KZemImplementation* LoadImplementationFile(const char* path, const KZemImplementationFilter& filter,
                                           const KZemObject* object,
                                           quillmar::platform::assets::IPathResolver& resolver)
{
    return LoadImplementationFile(path, filter, object, Through(resolver));
}

}  // namespace zemsdk_vq_infra
