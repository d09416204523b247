#pragma once

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/scene/take_node_container.h"

namespace zemsdk_vq_infra {

/// The base class of deformers, which change the control points of a geometry. Deformers are connected as
/// sources of their geometry.
class ZEMSDK_API KZemDeformer : public KZemTakeNodeContainer {
    KZEM_DECLARE_OBJECT(KZemDeformer);

public:
    enum EDeformerType : int {
        eUnidentified = 0,
        eSkin = 1,
        eVertexCache = 2,
    };

    enum EError : int {
        /// Functions such as `RemoveTakeNode` record this error if they fail, with a message that describes
        /// the problem.
        eError = 0,
        eErrorCount,
    };

    /// Copies the names, the takes, the error record and the multi-layer flag.
    KZemDeformer& operator=(const KZemDeformer& other);

    virtual EDeformerType GetDeformerType() const;
    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;

    /// Returns the multi-layer flag of native files. The library stores this flag, but doesn't use it.
    bool GetMultiLayer() const { return mMultiLayer; }
    void SetMultiLayer(bool multiLayer) { mMultiLayer = multiLayer; }

    KError& GetError() { return mError; }
    /// Returns -1 if no error has been recorded.
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    KError mError;
    bool mMultiLayer = false;
};

}  // namespace zemsdk_vq_infra
