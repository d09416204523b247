#include "zemfilesdk/attributes/cache.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemCache);

static const char* const kErrorTexts[KZemCache::eErrorCount] = {
    "Point cache data is not supported on this architecture",
    "Invalid absolute path",
    "Invalid sampling rate",
    "Invalid/unspecified cache format",
    "Unsupported file version",
    "Conversion from WX2 to TKC failed",
    "Conversion from TKC to WX2 failed",
    "Cache file not found",
    "Cache file not opened",
    "Cache file could not be created",
    "Invalid open flag",
    "Error writing sample data",
    "Error reading sample data",
    "Error cache datatype not supported",
    "Invalid channel index",
    "Sampling type for this channel is irregular",
    "Error retrieving channel interpretation data",
    "Error retrieving channel sampling rate",
    "Invalid file index",
    "Error retrieving data file name",
    "Error retrieving channel start time",
    "Error retrieving channel point count",
    "Specified time is out of range",
};

KZemCache::KZemCache(KZemSdkManager& manager, const char* name)
    : KZemObject(manager, name), mError(kErrorTexts, eErrorCount)
{
}

KZemCache::~KZemCache() = default;

void KZemCache::Construct(const KZemObject* from)
{
    KZemObject::Construct(from);
    if (!from) Refuse();
}

bool KZemCache::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {nullptr, CacheFilePropertyName, DTString},
        {nullptr, CacheFileAbsolutePathPropertyName, DTString},
        {nullptr, CacheFileTypePropertyName, DTEnum},
    };
    KZemObject::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemCache::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemCache>::Clone(*this, container, type);
}

void KZemCache::SetCacheFileName(const char*, const char*)
{
    Refuse();
}

void KZemCache::GetCacheFileName(KString&, KString&) const {}

void KZemCache::SetCacheFileFormat(EFileFormat)
{
    Refuse();
}

KZemCache::EFileFormat KZemCache::GetCacheFileFormat() const
{
    return eUnknownFileFormat;
}

bool KZemCache::OpenFile(EOpenFlag, ETKCFileCount, double, const char*, unsigned int, unsigned int, double,
                         ETKCDataType)
{
    return Refuse(false);
}

bool KZemCache::OpenFileForRead()
{
    return Refuse(false);
}

bool KZemCache::OpenFileForWrite(double, double, unsigned int, unsigned int)
{
    return Refuse(false);
}

bool KZemCache::OpenFileForWrite(ETKCFileCount, double, const char*, ETKCDataType)
{
    return Refuse(false);
}

bool KZemCache::IsOpen() const
{
    return Refuse(false);
}

bool KZemCache::CloseFile()
{
    return Refuse(false);
}

bool KZemCache::GetCacheType(ETKCFileCount&) const
{
    return Refuse(false);
}

int KZemCache::GetCacheDataFileCount() const
{
    return Refuse(-1);
}

bool KZemCache::GetCacheDataFileName(int, KString&, KString&) const
{
    return Refuse(false);
}

bool KZemCache::EnableMultiChannelFetching(bool)
{
    return Refuse(false);
}

bool KZemCache::GetAnimationRange(int, KTime&, KTime&) const
{
    return Refuse(false);
}

KTime KZemCache::GetCacheTimePerFrame() const
{
    return Refuse(KTime(0));
}

int KZemCache::GetChannelCount() const
{
    return Refuse(-1);
}

int KZemCache::GetChannelIndex(const char*) const
{
    return Refuse(-1);
}

bool KZemCache::GetChannelName(int, KString&) const
{
    return Refuse(false);
}

bool KZemCache::GetChannelDataType(int, ETKCDataType&) const
{
    return Refuse(false);
}

bool KZemCache::GetChannelInterpretation(int, KString&) const
{
    return Refuse(false);
}

bool KZemCache::GetChannelSamplingType(int, ETKCSamplingType&) const
{
    return Refuse(false);
}

bool KZemCache::GetChannelSamplingRate(int, KTime&) const
{
    return Refuse(false);
}

bool KZemCache::GetChannelSampleCount(int, unsigned int&) const
{
    return Refuse(false);
}

bool KZemCache::GetChannelPointCount(int, KTime, unsigned int&) const
{
    return Refuse(false);
}

double KZemCache::GetFrameStartOffset() const
{
    return Refuse(0.0);
}

double KZemCache::GetSamplingFrameRate() const
{
    return Refuse(0.0);
}

unsigned int KZemCache::GetPointCount() const
{
    return Refuse(0u);
}

unsigned int KZemCache::GetSampleCount() const
{
    return Refuse(0u);
}

bool KZemCache::Read(int, const KTime&, int*, unsigned int)
{
    return Refuse(false);
}

bool KZemCache::Read(int, const KTime&, float*, unsigned int)
{
    return Refuse(false);
}

bool KZemCache::Read(int, const KTime&, double*, unsigned int)
{
    return Refuse(false);
}

bool KZemCache::Read(unsigned int, double*, unsigned int)
{
    return Refuse(false);
}

bool KZemCache::Write(int, const KTime&, const int*, unsigned int)
{
    return Refuse(false);
}

bool KZemCache::Write(int, const KTime&, const float*, unsigned int)
{
    return Refuse(false);
}

bool KZemCache::Write(int, const KTime&, const double*, unsigned int)
{
    return Refuse(false);
}

bool KZemCache::Write(unsigned int, const double*)
{
    return Refuse(false);
}

bool KZemCache::ConvertFromTKCToWX2(double, unsigned int)
{
    return Refuse(false);
}

bool KZemCache::ConvertFromWX2ToTKC(ETKCFileCount, double)
{
    return Refuse(false);
}

}  // namespace zemsdk_vq_infra
