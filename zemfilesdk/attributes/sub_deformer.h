#pragma once

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/scene/take_node_container.h"

namespace zemsdk_vq_infra {

/// The base class of the parts of a deformer, such as the clusters of a skin.
class ZEMSDK_API KZemSubDeformer : public KZemTakeNodeContainer {
    KZEM_DECLARE_OBJECT(KZemSubDeformer);

public:
    enum ESubDeformerType : int {
        eUnidentified = 0,
        eCluster = 1,
    };

    enum EError : int {
        /// Functions such as `RemoveTakeNode` record this error if they fail, with a message that describes
        /// the problem.
        eError = 0,
        eErrorCount,
    };

    virtual ESubDeformerType GetSubDeformerType();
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
