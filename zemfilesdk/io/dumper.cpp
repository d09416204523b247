#include "zemfilesdk/io/dumper.h"

#include <algorithm>
#include <cinttypes>
#include <string>
#include <unordered_set>
#include <vector>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/shading/binding/binding_table_base.h"
#include "zemfilesdk/shading/binding/implementation.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int64_t kMaxIndent = 134;
constexpr char kBlankColumn[] = "        ";
constexpr char kDottedColumn[] = ". . . . ";

/// Returns the object that a root property represents. Returns null for all other properties.
const KZemObject* GetObjectOfRoot(const KZemProperty& property)
{
    return property.IsRoot() ? property.GetZemObject() : nullptr;
}

KString GetValueText(const KZemProperty& property)
{
    const EZemType type = property.GetPropertyDataType().GetType();
    if (type == eZemBlob) return "<blob>";
    KString text;
    if (type != eZemReference) property.Get(&text, eZemString);
    return text;
}

/// Writes one dump. Keeps a list of pending steps instead of calling itself, because deeply nested scenes
/// would overflow the stack.
class Walk {
public:
    Walk(FILE* file, const KZemDumperOptions& options)
        : mFile(file), mOptions(options), mBudget(options.mVisitBudget)
    {
        while (int64_t(mDots.size()) < kMaxIndent) mDots += ". ";
    }

    void Run(const KZemProperty& start)
    {
        mPending.push_back({Step::eVisit, start, ""});
        while (!mPending.empty()) {
            const Step step = mPending.back();
            mPending.pop_back();
            switch (step.kind) {
                case Step::eVisit:
                    Visit(step.property, step.prefix);
                    break;
                case Step::eListEntries:
                    ListEntries(step.property);
                    break;
                case Step::eCloseInLine:
                    Close(false);
                    break;
                case Step::eCloseOnOwnLine:
                    Close(true);
                    break;
            }
        }
    }

private:
    struct Step {
        enum Kind { eVisit, eListEntries, eCloseInLine, eCloseOnOwnLine };

        Kind kind;
        KZemProperty property;
        const char* prefix;
    };

    void Visit(const KZemProperty& property, const char* prefix)
    {
        const KZemObject* object = GetObjectOfRoot(property);
        const bool isRepeat = object && mVisited.count(object);
        if (isRepeat || mBudget < 1) {
            WriteRepeatLine(property, prefix, isRepeat ? object->GetUniqueID() : 0);
            return;
        }
        --mBudget;
        if (object) {
            mVisited.insert(object);
            WriteObjectLine(*object, prefix);
        } else {
            WritePropertyLine(property, prefix);
        }
        ++mLevel;

        const auto first = std::ptrdiff_t(mPending.size());
        if (object) PlanObject(*object);
        PlanProperty(property);
        const bool hasLinesBelow = std::any_of(mPending.begin() + first, mPending.end(),
                                               [](const Step& step) { return step.kind == Step::eVisit; });
        mPending.push_back({hasLinesBelow ? Step::eCloseOnOwnLine : Step::eCloseInLine, property, ""});
        std::reverse(mPending.begin() + first, mPending.end());
    }

    void PlanVisit(const KZemObject* object, const char* prefix)
    {
        if (object) mPending.push_back({Step::eVisit, object->GetRootProperty(), prefix});
    }

    void PlanObject(const KZemObject& object)
    {
        if (mOptions.mFollowReference) PlanVisit(object.GetReferenceTo(), "reference-to -> ");
        const int count = std::min(object.GetImplementationCount(), mOptions.mImplementationLimit);
        for (int i = 0; i < count; ++i) PlanVisit(object.GetImplementation(i), "implementation -> ");
        if (mOptions.mBindingEntries > 0)
            mPending.push_back({Step::eListEntries, object.GetRootProperty(), ""});
    }

    void PlanProperty(const KZemProperty& property)
    {
        const int count = std::min(property.GetSrcObjectCount(), mOptions.mConnectionLimit);
        for (int i = 0; i < count; ++i) PlanVisit(property.GetSrcObject(i), "connect-to -> ");
        KZemProperty child = property.GetChild();
        for (int i = 0; i < mOptions.mChildLimit && child.IsValid(); ++i, child = child.GetSibling()) {
            mPending.push_back({Step::eVisit, child, ""});
        }
    }

    void BeginLine(const char* column, const char* prefix)
    {
        const int width = int(std::clamp<int64_t>(mOptions.mIndentWidth * mLevel, 0, kMaxIndent));
        std::fprintf(mFile, "\n%-8s%.*s%s", column, width, mDots.c_str(), prefix);
    }

    void WriteRepeatLine(const KZemProperty& property, const char* prefix, uint64_t id)
    {
        BeginLine(kBlankColumn, prefix);
        if (mOptions.mShowIds) {
            std::fprintf(mFile, "%" PRIu64, id);
        } else if (const KZemObject* owner = property.GetZemObject()) {
            std::fputs(owner->GetName(), mFile);
        }
    }

    void WriteObjectLine(const KZemObject& object, const char* prefix)
    {
        BeginLine(mOptions.mShowIds ? std::to_string(object.GetUniqueID()).c_str() : kDottedColumn, prefix);
        std::fprintf(mFile, "%s [%s] ", object.GetName(), object.GetClassId().GetName());
        if (const KZemDocument* document = mOptions.mShowDocument ? object.GetDocument() : nullptr) {
            std::fprintf(mFile, "<%s>", document->GetName());
        }
        std::fputs(" {", mFile);
    }

    void WritePropertyLine(const KZemProperty& property, const char* prefix)
    {
        BeginLine(kBlankColumn, prefix);
        const KString type = property.GetPropertyDataType().GetName();
        std::fprintf(mFile, "%s [%s] { %s", property.GetName().Buffer(), type.Buffer(),
                     GetValueText(property).Buffer());
    }

    void ListEntries(const KZemProperty& root)
    {
        const auto* table = KZemCheckedCast<KZemBindingTableBase>(root.GetZemObject());
        for (size_t i = 0; table && i < table->GetEntryCount(); ++i) {
            const KZemBindingTableEntry& entry = table->GetEntry(i);
            BeginLine(kBlankColumn, "");
            std::fprintf(mFile, "%s [%s] <=> %s [%s]", entry.GetSource(), entry.GetEntryType(true),
                         entry.GetDestination(), entry.GetEntryType(false));
        }
    }

    void Close(bool onNewLine)
    {
        --mLevel;
        if (onNewLine) BeginLine(kBlankColumn, "");
        std::fputs(onNewLine ? "}" : " }", mFile);
    }

    FILE* const mFile;
    const KZemDumperOptions& mOptions;
    std::string mDots;
    /// The pending steps in reverse order: the last element is the next step.
    std::vector<Step> mPending;
    std::unordered_set<const KZemObject*> mVisited;
    int64_t mLevel = 0;
    int mBudget;
};

}  // namespace

KZemDumper::KZemDumper() : mFile(stdout) {}

KZemDumper::KZemDumper(FILE* file) : mFile(file) {}

KZemDumper::KZemDumper(const char* path, const char* mode)
    : mFile(path && mode ? platform::OpenFile(path, mode) : nullptr), mIsOwned(true)
{
}

KZemDumper::~KZemDumper()
{
    if (mIsOwned && mFile && mFile != stdout && mFile != stderr) std::fclose(mFile);
}

void KZemDumper::Dump(const KZemProperty& property, const KZemDumperOptions& options)
{
    if (!mFile || !property.IsValid()) return;
    Walk(mFile, options).Run(property);
    std::fflush(mFile);  // The text must not be lost if the host crashes afterwards.
}

void KZemDumper::Dump(const KZemObject* object, const KZemDumperOptions& options)
{
    if (object) Dump(object->GetRootProperty(), options);
}

}  // namespace zemsdk_vq_infra
