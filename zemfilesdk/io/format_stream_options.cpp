#include "zemfilesdk/io/format_stream_options.h"

#include <initializer_list>

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra {

namespace {

constexpr double kRatePrecision = 0.001;
constexpr double kColladaFrameRate = 30.0;

constexpr const char* kStart = "START";
constexpr const char* kFrameCount = "FRAME COUNT";
constexpr const char* kFrameRate = "FRAME RATE";
constexpr const char* kAsfSceneOwned = "ASF SCENE OWNED";

struct KOptionRow {
    const char* mName;
    const KZemDataType& mType;
    const char* mLabel;
};

void CreateOptions(KZemObject& options, std::initializer_list<KOptionRow> rows)
{
    for (const KOptionRow& row : rows) KZemProperty::Create(&options, row.mName, row.mType, row.mLabel);
}

template <class T>
void SetValue(KZemStreamOptions& options, const char* name, const T& value)
{
    options.GetOption(name).Set(&value, KZemTypeOf<T>::value);
}

/// Creates a deep clone that only contains the options themselves, without takes and scene information.
/// Returns null for all other types of clones.
KZemObject* CloneOptions(const KZemStreamOptions& options, KZemObject* container, KZemObject::ECloneType type)
{
    return type == KZemObject::eDeepClone ? options.KZemStreamOptions::Clone(container, type) : nullptr;
}

}  // namespace

#define KZEM_BIND_OPTIONS(Class, Base)                                                                       \
    Class::Class(KZemSdkManager& manager, const char* name) : Base(manager, name) {}                         \
    Class::~Class() = default;                                                                               \
    KZEM_BIND_OBJECT(Class)

KZEM_BIND_OPTIONS(KZemStreamOptionsMotionReader, KZemStreamOptionsMotion);
KZEM_BIND_OPTIONS(KZemStreamOptionsMotionWriter, KZemStreamOptionsMotion);
KZEM_BIND_OPTIONS(KZemStreamOptionswxsReader, KZemStreamOptionsFormat);
KZEM_BIND_OPTIONS(KZemStreamOptionswxsWriter, KZemStreamOptionsFormat);
KZEM_BIND_OPTIONS(KZemStreamOptionsHrlReader, KZemStreamOptionsFormat);
KZEM_BIND_OPTIONS(KZemStreamOptionsHrlWriter, KZemStreamOptionsFormat);
KZEM_BIND_OPTIONS(KZemStreamOptionsObjReader, KZemStreamOptionsFormat);
KZEM_BIND_OPTIONS(KZemStreamOptionsObjWriter, KZemStreamOptionsFormat);
KZEM_BIND_OPTIONS(KZemStreamOptionsColladaReader, KZemStreamOptionsFormat);
KZEM_BIND_OPTIONS(KZemStreamOptionsColladaWriter, KZemStreamOptionsFormat);
KZEM_BIND_OPTIONS(KZemStreamOptionsQVDDataReader, KZemStreamOptionsZemReader);
KZEM_BIND_OPTIONS(KZemStreamOptionsQVDDataWriter, KZemStreamOptionsZemWriter);

KZemStreamOptionsFormat::KZemStreamOptionsFormat(KZemSdkManager& manager, const char* name)
    : KZemStreamOptions(manager, name)
{
}

void KZemStreamOptionsFormat::Construct(const KZemObject* from)
{
    KZemStreamOptions::Construct(from);
    if (!from) Reset();
}

KZemObject* KZemStreamOptionsFormat::Clone(KZemObject* container, ECloneType type) const
{
    return CloneOptions(*this, container, type);
}

void KZemStreamOptionsColladaWriter::Reset()
{
    KZemStreamOptionsFormat::Reset();
    mFrameRate = KTime::ConvertFrameRateToTimeMode(kColladaFrameRate, kRatePrecision);
}

// Motion files.

KZemStreamOptionsMotion::KZemStreamOptionsMotion(KZemSdkManager& manager, const char* name)
    : KZemStreamOptionsFormat(manager, name)
{
}

KZemObject* KZemStreamOptionsMotion::Clone(KZemObject* container, ECloneType type) const
{
    KZemObject* made = KZemStreamOptionsFormat::Clone(container, type);
    if (auto* clone = dynamic_cast<KZemStreamOptionsMotion*>(made)) {
        clone->mAsfScene = mAsfScene;
        clone->mTimeMode = mTimeMode;
    }
    return made;
}

void KZemStreamOptionsMotion::Reset()
{
    KZemStreamOptionsFormat::Reset();
    SetTimeMode(KTime::eRateDefault);
    mAsfScene = nullptr;
}

void KZemStreamOptionsMotion::SetASFScene(KZemAsfSceneInterface* scene, bool owned)
{
    mAsfScene = scene;
    SetValue(*this, kAsfSceneOwned, owned);
}

void KZemStreamOptionsMotion::SetTimeMode(KTime::ETimeMode mode, double customFrameRate)
{
    if (mode == KTime::eRateDefault && customFrameRate != 0.0) {
        mTimeMode = KTime::ConvertFrameRateToTimeMode(customFrameRate, kRatePrecision);
        SetValue(*this, kFrameRate, customFrameRate);
    } else {
        mTimeMode = mode == KTime::eRateDefault ? KTime::GetGlobalTimeMode() : mode;
        SetValue(*this, kFrameRate, KTime::GetFrameRate(mTimeMode));
    }
}

double KZemStreamOptionsMotion::GetFrameRate() const
{
    return KZemGet<double>(GetOption(kFrameRate));
}

KTime KZemStreamOptionsMotion::GetFramePeriod() const
{
    KTime period;
    if (mTimeMode != KTime::eRateDefault) {
        period.SetTime(0, 0, 0, 1, 0, mTimeMode);
    } else if (const double rate = GetFrameRate(); rate != 0.0) {
        period.SetSecondDouble(1.0 / rate);
    }
    return period;
}

int KZemStreamOptionsMotion::GetFrameCount() const
{
    return KZemGet<int>(GetOption(kFrameCount));
}

void KZemStreamOptionsMotion::SetFrameCount(int count)
{
    SetValue(*this, kFrameCount, count);
}

KTime KZemStreamOptionsMotion::GetStart() const
{
    return KZemGet<KTime>(GetOption(kStart));
}

void KZemStreamOptionsMotion::SetStart(KTime start)
{
    SetValue(*this, kStart, start);
}

bool KZemStreamOptionsMotionReader::ConstructProperties(bool forceSet)
{
    KZemStreamOptionsMotion::ConstructProperties(forceSet);
    const std::initializer_list<KOptionRow> rows = {
        {"TRANSLATION", DTBool, "Motion Reader Translation Option"},
        {"ROTATION", DTBool, "Motion Reader Rotation Option"},
        {"SCALING", DTBool, "Motion Reader Scaling Option"},
        {"UNUSED SEGMENTS", DTBool, "Motion Reader Unused Segment Option"},
        {"AS OPTICAL SEGMENTS", DTBool, "Motion Reader As Optical Segments Option"},
        {"EXACT ZERO AS OCCLUDED", DTBool, "Motion Reader Exact Zero as Occluded Option"},
        {"SET OCCLUDED TO LAST VALID POSITION", DTBool,
         "Motion Reader Set Occluded to Last Valid Position Option"},
        {"ACTOR PREFIX", DTBool, "Motion Reader Actor Prefix Option"},
        {"CREATE REFERENCE NODE", DTBool, "Motion Reader Create Reference Node Option"},
        {"DUMMY NODES", DTBool, "Motion Reader Dummy Nodes Option"},
        {"LIMITS", DTBool, "Motion Reader Limits Option"},
        {"RENAME DUPLICATE NAMES", DTBool, "Motion Reader Rename Duplicate Names Option"},
        {"BASE T IN OFFSET", DTBool, "Motion Reader Base T in Offset Option"},
        {"BASE R IN PREROTATION", DTBool, "Motion Reader Base R in Prerotation Option"},
        {"TAKE NAME", DTString, "Motion Reader Take Name"},
        {kStart, DTTime, "Motion Reader Start Time"},
        {kFrameCount, DTInteger, "Motion Reader Frame Count"},
        {kFrameRate, DTDouble, "Motion Reader Frame Rate"},
        {kAsfSceneOwned, DTBool, "Motion Reader ASF Scene Owned"},
    };
    CreateOptions(*this, rows);
    return true;
}

bool KZemStreamOptionsMotionWriter::ConstructProperties(bool forceSet)
{
    KZemStreamOptionsMotion::ConstructProperties(forceSet);
    const std::initializer_list<KOptionRow> rows = {
        {"TRANSLATION", DTBool, "Motion Writer Translation Option"},
        {"ROTATION", DTBool, "Motion Writer Rotation Option"},
        {"SCALING", DTBool, "Motion Writer Scaling Option"},
        {"UNUSED SEGMENTS", DTBool, "Motion Writer Unused Segment Option"},
        {"GAPS AS VALID DATA", DTBool, "Motion Writer Gaps As Valid Data Option"},
        {"C3D REAL FORMAT", DTBool, "Motion Writer C3d Real Format Option"},
        {"FROM GLOBAL POSITION", DTBool, "Motion Writer From Global Position Option"},
        {"REQUIRE SINGLE ROOT NODE", DTBool, "Motion Writer Require Single Root Node Option"},
        {"FRAME RATE USED", DTBool, "Motion Writer Frame Rate Used Option"},
        {"FRAME RANGE", DTBool, "Motion Writer Frame Range Option"},
        {"RENAME DUPLICATE NAMES", DTBool, "Motion Writer Rename Duplicate Names Option"},
        {"TAKE NAME", DTString, "Motion Writer Take Name"},
        {kStart, DTTime, "Motion Writer Start Time"},
        {kFrameCount, DTInteger, "Motion Writer Frame Count"},
        {kFrameRate, DTDouble, "Motion Writer Frame Rate"},
        {kAsfSceneOwned, DTBool, "Motion Writer ASF Scene Owned"},
    };
    CreateOptions(*this, rows);
    return true;
}

// Packages of asset libraries.

KZemObject* KZemStreamOptionsQVDDataReader::Clone(KZemObject* container, ECloneType type) const
{
    return CloneOptions(*this, container, type);
}

KZemObject* KZemStreamOptionsQVDDataWriter::Clone(KZemObject* container, ECloneType type) const
{
    return CloneOptions(*this, container, type);
}

void KZemStreamOptionsQVDDataWriter::Construct(const KZemObject* from)
{
    KZemObject::Construct(from);
    if (!from) Reset();
}

}  // namespace zemsdk_vq_infra
