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

    /// The name of the parameter, and its key in a settings file.
    KString mName;
    /// An `EType`, as information for the host. Any parameter can be read and set as any type.
    int32_t mType = eBool;
    KString mValue;
    int32_t mId = 0;
};

/// Base class for the import and export settings of a host. The settings are named parameters with defaults.
/// Their values are stored as strings, and can be saved to a settings file. The derived class provides the
/// unit and the frame rate that the host uses.
class ZEMSDK_API KZemUserParams {
public:
    /// The ids of the built-in parameters. Each parameter has the name of its enumerator, such as
    /// "kShowWarnings".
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

    /// Restores the built-in parameters with their defaults, and removes all others.
    virtual void Reset();

    /// `ReadFromHost` and `WriteToHost` are for derived classes that also keep the parameters in the host's
    /// own options. The library doesn't call these functions.
    virtual void ReadFromHost() {}
    virtual void WriteToHost() {}

    // Units and frame rates. If `forImport` is true, the functions use the parameters of the import,
    // otherwise those of the export.

    virtual KString GetMasterUnitStr(bool forImport);
    virtual double GetMasterScale(bool forImport) const;
    virtual void SetMasterScale(double scale, bool forImport);
    virtual KString GetMasterFrameRateStr();
    virtual double GetResamplingRate(bool forImport) const;
    virtual void SetResamplingRate(double rate, bool forImport);

    /// Returns the host's unit of length: 0 for a generic unit of one centimeter, 1 for inches, 2 for feet, 3
    /// for yards, 4 for miles, 5 for millimeters, 6 for centimeters, 7 for meters, 8 for kilometers.
    virtual int GetDetectedUnit() = 0;
    /// Returns an additional scale factor for a unit (see `GetDetectedUnit`). `ComputeMasterScale` multiplies
    /// the scale of exports by this factor.
    virtual double GetUnitScaleFactor(int unit) = 0;
    /// Returns the host's frame rate: 0 for a custom rate, 1 to 4 for hours, minutes, seconds and
    /// milliseconds, and 5 to 11 for 15, 24, 25, 30, 48, 50 and 60 frames per second.
    virtual int GetDetectedFrameRate() = 0;

    // Values of parameters by their id. If no parameter has the id, the functions return false, 0 or an empty
    // string, and setting a value has no effect.

    int GetNbParameters() const { return mEntries.GetCount(); }
    bool GetBoolParam(uint32_t id) const;
    double GetDoubleParam(uint32_t id) const;
    KString GetStringParam(uint32_t id) const;
    void SetBoolParam(uint32_t id, bool value);
    /// Stores the value with six decimal places.
    void SetDoubleParam(uint32_t id, double value);
    void SetStringParam(uint32_t id, const char* value);

    // Names of the modes. These are the names of the enumerators, such as "kMerge". Other values have an
    // empty name.

    static KString LoadModeToString(ELoadMode mode);
    /// Returns `kMerge` if no mode has this name.
    static ELoadMode StringToLoadMode(const char* text);
    static KString QuaternionModeModeToString(EQuaternionMode mode);
    /// Returns `kQuaternion` if no mode has this name.
    static EQuaternionMode StringToQuaternionMode(const char* text);

    // Saving and loading the parameters.

    /// Saves the built-in parameters, except for `kExportUnit`, `kImportUnit`, `kExportPivotToNull`,
    /// `kImportNullsToPivot` and `kImportUseMatrixFromPose`. Returns false if a parameter couldn't be saved.
    bool Save(KConfigFile& file, const char* section) const;
    /// Loads the parameters that `Save` stores. Parameters that are missing in the section keep their values.
    /// The loaded values aren't checked.
    void Load(KConfigFile& file, const char* section);

protected:
    KZemUserParams();

    /// `ResetExport` restores the defaults of the export parameters, and `ResetImport` those of the import
    /// parameters. Neither function changes `kImportUseMatrixFromPose`, `kImportLoadMode`, or the
    /// descriptions of units and frame rates.
    virtual void ResetExport();
    virtual void ResetImport();

    /// Adds copies of the entries to the parameters.
    void AddUserParams(const KArrayTemplate<KZemUserParamEntry*>& entries);
    /// Returns the parameter with this id, or null if there is none. If several parameters have the same id,
    /// prefers the one whose index in `mEntries` equals the id, and otherwise returns the first one.
    KZemUserParamEntry* Entry(uint32_t id);
    const KZemUserParamEntry* Entry(uint32_t id) const;

    /// Updates the parameter that describes the host's unit (see `GetMasterUnitStr`). Also updates the master
    /// scale, unless `noStore` is true.
    void ComputeMasterScale(bool forImport, bool noStore);
    /// Updates the parameter that describes the host's frame rate (see `GetMasterFrameRateStr`). Does nothing
    /// if `forImport` is false, since exports have no such parameter.
    void ComputeMasterFrameRate(bool forImport);

    static bool GetBool(const char* text);
    static double GetDouble(const char* text);
    static KString& GetString(double value, KString& text);
    static KString& GetString(bool value, KString& text);

    /// The parameters, which this object owns.
    KArrayTemplate<KZemUserParamEntry*> mEntries;
};

}  // namespace zemsdk_vq_infra
