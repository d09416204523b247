#pragma once

#include <cstdint>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KConfigFile;

/// One parameter of a `KZemUserParams`.
struct KZemUserParamEntry {
    enum EType : int32_t { eBool, eDouble, eString };

    KZemUserParamEntry() = default;
    KZemUserParamEntry(const char* name, int32_t type, const char* value, int32_t id)
        : mName(name), mType(type), mValue(value), mId(id)
    {
    }

    /// Also its key in a settings file.
    KString mName;
    /// An `EType`, for the host: any parameter can be read and set as any type.
    int32_t mType = eBool;
    KString mValue;
    int32_t mId = 0;
};

/// The base of the settings of a host's import and export plug-in: named parameters with defaults, all held
/// as text, which a settings file keeps between runs. The subclass tells which unit and frame rate the host
/// works in.
class ZEMSDK_API KZemUserParams {
public:
    /// The ids of the parameters that every set has. Each is spelled as its name.
    enum EParam : uint32_t {
        kExportMasterUnitStr,
        kImportMasterUnitStr,
        kImportMasterFrameRateStr,
        kImportUseMatrixFromPose,
        kShowWarnings,
        kAsciiZem,
        kExportMasterScale,
        kExportSamplingRate,
        kExportAnimation,
        kExportEmbedTextures,
        kExportConvert_2Tiff,
        kExportCameras,
        kExportLights,
        kExportGeometries,
        kExportSkins,
        kExportShapes,
        kExportBindPose,
        kExportPivotToNull,
        kExportFileVersion,
        kExportQuatMode,
        kExportUnit,
        kExportApplyCstKeyRed,
        kExportCstKeyRedOPrec,
        kExportCstKeyRedTPrec,
        kExportCstKeyRedRPrec,
        kExportCstKeyRedSPrec,
        kExportApplyKeyReduce,
        kExportKeyReducePrec,
        kExportApplyKeySync,
        kExportApplyKeysOnFrm,
        kExportApplyUnroll,
        kExportUnrollPrec,
        kExportUnrollPath,
        kImportLoadMode,
        kImportMasterScale,
        kImportSamplingRate,
        kImportAnimation,
        kImportCameras,
        kImportLights,
        kImportGeometries,
        kImportSkins,
        kImportShapes,
        kImportMarkers,
        kImportNullsToPivot,
        kImportQuatMode,
        kImportResamplingRate,
        kImportUnit,
        kImportApplyCstKeyRed,
        kImportCstKeyRedOPrec,
        kImportCstKeyRedTPrec,
        kImportCstKeyRedRPrec,
        kImportCstKeyRedSPrec,
        kImportApplyKeyReduce,
        kImportKeyReducePrec,
        kImportApplyKeySync,
        kImportApplyKeysOnFrm,
        kImportApplyUnroll,
        kImportUnrollPrec,
        kImportUnrollPath,
    };

    enum ELoadMode : int32_t { kExclusiveMerge, kMerge, kCreate };
    enum EQuaternionMode : int32_t { kQuaternion, kEuler, kResample };

    virtual ~KZemUserParams();
    KZemUserParams(const KZemUserParams&) = delete;
    KZemUserParams& operator=(const KZemUserParams&) = delete;

    /// Back to the built-in parameters with their defaults; those that were added go.
    virtual void Reset();

    /// For a subclass that mirrors the parameters in the host's own options. The library never calls them.
    virtual void ReadFromHost() {}
    virtual void WriteToHost() {}

    // Of the import or, with false, of the export.

    virtual KString GetMasterUnitStr(bool forImport);
    virtual double GetMasterScale(bool forImport) const;
    virtual void SetMasterScale(double scale, bool forImport);
    virtual KString GetMasterFrameRateStr();
    virtual double GetResamplingRate(bool forImport) const;
    virtual void SetResamplingRate(double rate, bool forImport);

    /// 0 the generic unit, which is a centimeter, 1 inches, 2 feet, 3 yards, 4 miles, 5 millimeters,
    /// 6 centimeters, 7 meters, 8 kilometers.
    virtual int GetDetectedUnit() = 0;
    /// The host's scale for that unit, which an export applies.
    virtual double GetUnitScaleFactor(int unit) = 0;
    /// 0 user defined, 1 to 4 hours, minutes, seconds and milliseconds, 5 to 11 the rates of 15, 24, 25, 30,
    /// 48, 50 and 60 frames a second.
    virtual int GetDetectedFrameRate() = 0;

    // By id. One that no parameter has reads as the empty text, and setting it does nothing.

    int GetNbParameters() const { return mEntries.GetCount(); }
    bool GetBoolParam(uint32_t id) const;
    double GetDoubleParam(uint32_t id) const;
    KString GetStringParam(uint32_t id) const;
    void SetBoolParam(uint32_t id, bool value);
    /// Six decimals are kept.
    void SetDoubleParam(uint32_t id, double value);
    void SetStringParam(uint32_t id, const char* value);

    // The text of a mode is its enumerator's name; any other value has the empty text.

    static KString LoadModeToString(ELoadMode mode);
    /// `kMerge` for any other text.
    static ELoadMode StringToLoadMode(const char* text);
    static KString QuaternionModeModeToString(EQuaternionMode mode);
    /// `kQuaternion` for any other text.
    static EQuaternionMode StringToQuaternionMode(const char* text);

    // Saving and loading the parameters.

    /// The built-in parameters but for the units, the pivots and `kImportUseMatrixFromPose`. False when the
    /// file didn't take them all.
    bool Save(KConfigFile& file, const char* section) const;
    /// Those of the same parameters that the section has, unchecked.
    void Load(KConfigFile& file, const char* section);

protected:
    KZemUserParams();

    /// The defaults of one direction. The descriptions, `kImportUseMatrixFromPose` and `kImportLoadMode`
    /// belong to neither.
    virtual void ResetExport();
    virtual void ResetImport();

    /// Appends copies.
    void AddUserParams(const KArrayTemplate<KZemUserParamEntry*>& entries);
    /// Null when there is none. Of two with one id, that at the position of the id wins, else the first.
    KZemUserParamEntry* Entry(uint32_t id);
    const KZemUserParamEntry* Entry(uint32_t id) const;

    /// Sets the description of the host's unit and, unless `noStore`, the master scale.
    void ComputeMasterScale(bool forImport, bool noStore);
    /// Sets the description of the host's frame rate, which only the import has.
    void ComputeMasterFrameRate(bool forImport);

    static bool GetBool(const char* text);
    static double GetDouble(const char* text);
    static KString& GetString(double value, KString& text);
    static KString& GetString(bool value, KString& text);

    /// Owned.
    KArrayTemplate<KZemUserParamEntry*> mEntries;
};

}  // namespace zemsdk_vq_infra
