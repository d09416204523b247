#pragma once

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Refers to a point cache file, which contains the animated positions of a geometry's control points.
///
/// The properties of the cache are saved with the scene, but the library can't read or write point cache
/// files. The functions for these files always fail: they record the error `eUnsupportedArchitecture`, leave
/// their arguments unchanged and return false, -1 or 0. Even a new cache has this error.
class ZEMSDK_API KZemCache : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemCache);

public:
    enum EFileFormat : int {
        eUnknownFileFormat = 0,
        eWX2 = 1,
        eTKC = 2,
    };

    enum EOpenFlag : int {
        eReadOnly = 0,
        eWriteOnly = 1,
    };

    enum ETKCFileCount : int {
        eTKCOneFile = 0,
        eTKCOneFilePerFrame = 1,
    };

    enum ETKCDataType : int {
        eTKCUnknownData = 0,
        eTKCDouble = 1,
        eTKCDoubleArray = 2,
        eTKCDoubleVectorArray = 3,
        eTKCIntArray = 4,
        eTKCFloatArray = 5,
        eTKCFloatVectorArray = 6,
    };

    enum ETKCSamplingType : int {
        eTKCRegular = 0,
        eTKCIrregular = 1,
    };

    enum EError : int {
        eUnsupportedArchitecture = 0,
        eInvalidAbsolutePath = 1,
        eInvalidSamplingRate = 2,
        eInvalidCacheFormat = 3,
        eUnsupportedFileVersion = 4,
        eConversionFromWX2Failed = 5,
        eConversionFromTKCFailed = 6,
        eCacheFileNotFound = 7,
        eCacheFileNotOpened = 8,
        eCacheFileNotCreated = 9,
        eInvalidOpenFlag = 10,
        eErrorWritingSample = 11,
        eErrorReadingSample = 12,
        eUnsupportedDataType = 13,
        eInvalidChannelIndex = 14,
        eIrregularChannelSampling = 15,
        eErrorChannelInterpretation = 16,
        eErrorChannelSamplingRate = 17,
        eInvalidFileIndex = 18,
        eErrorDataFileName = 19,
        eErrorChannelStartTime = 20,
        eErrorChannelPointCount = 21,
        eTimeOutOfRange = 22,
        eErrorCount,
    };

    static constexpr const char* CacheFilePropertyName = "CacheFileName";
    static constexpr const char* CacheFileAbsolutePathPropertyName = "CacheAbsoluteFileName";
    static constexpr const char* CacheFileTypePropertyName = "CacheFileType";

    /// A deep clone has the same name, but its properties have their default values.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Does nothing: the properties aren't copied.
    KZemCache& operator=(const KZemCache&) { return *this; }

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    // File names and format. These setters fail, and the getters return no data: access the properties
    // instead, such as "CacheFileName". The getters don't record an error.
    void SetCacheFileName(const char* relative, const char* absolute);
    void GetCacheFileName(KString& relative, KString& absolute) const;
    void SetCacheFileFormat(EFileFormat format);
    EFileFormat GetCacheFileFormat() const;

    bool OpenFileForRead();
    bool OpenFileForWrite(double frameStartOffset, double samplingFrameRate, unsigned int pointCount,
                          unsigned int sampleCount);
    bool OpenFileForWrite(ETKCFileCount fileCount, double samplingFrameRate, const char* channelName,
                          ETKCDataType dataType);
    bool IsOpen() const;
    bool CloseFile();

    bool GetCacheType(ETKCFileCount& fileCount) const;
    int GetCacheDataFileCount() const;
    bool GetCacheDataFileName(int index, KString& relative, KString& absolute) const;
    bool EnableMultiChannelFetching(bool enable);
    bool GetAnimationRange(int channel, KTime& start, KTime& stop) const;
    KTime GetCacheTimePerFrame() const;

    int GetChannelCount() const;
    int GetChannelIndex(const char* name) const;
    bool GetChannelName(int channel, KString& name) const;
    bool GetChannelDataType(int channel, ETKCDataType& type) const;
    bool GetChannelInterpretation(int channel, KString& interpretation) const;
    bool GetChannelSamplingType(int channel, ETKCSamplingType& type) const;
    bool GetChannelSamplingRate(int channel, KTime& rate) const;
    bool GetChannelSampleCount(int channel, unsigned int& count) const;
    bool GetChannelPointCount(int channel, KTime time, unsigned int& count) const;

    double GetFrameStartOffset() const;
    double GetSamplingFrameRate() const;
    unsigned int GetPointCount() const;
    unsigned int GetSampleCount() const;

    bool Read(int channel, const KTime& time, int* buffer, unsigned int pointCount);
    bool Read(int channel, const KTime& time, float* buffer, unsigned int pointCount);
    bool Read(int channel, const KTime& time, double* buffer, unsigned int pointCount);
    bool Read(unsigned int frame, double* buffer, unsigned int pointCount);
    bool Write(int channel, const KTime& time, const int* buffer, unsigned int pointCount);
    bool Write(int channel, const KTime& time, const float* buffer, unsigned int pointCount);
    bool Write(int channel, const KTime& time, const double* buffer, unsigned int pointCount);
    bool Write(unsigned int frame, const double* buffer);

    bool ConvertFromTKCToWX2(double samplingFrameRate, unsigned int channel);
    bool ConvertFromWX2ToTKC(ETKCFileCount fileCount, double samplingFrameRate);

protected:
    void Construct(const KZemObject* from) override;
    bool ConstructProperties(bool forceSet) override;

    bool OpenFile(EOpenFlag flag, ETKCFileCount fileCount, double samplingFrameRate, const char* channelName,
                  unsigned int pointCount, unsigned int sampleCount, double frameStartOffset,
                  ETKCDataType dataType);

private:
    /// Records `eUnsupportedArchitecture` and returns `result`.
    template <class T = bool>
    T Refuse(T result = T()) const
    {
        mError.SetLastErrorID(eUnsupportedArchitecture);
        return result;
    }

    mutable KError mError;
};

}  // namespace zemsdk_vq_infra
