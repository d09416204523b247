#pragma once

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/scene/take_node_container.h"

namespace zemsdk_vq_infra {

/// The base of the pieces that a deformer is made of, such as the clusters of a skin.
class ZEMSDK_API KZemSubDeformer : public KZemTakeNodeContainer {
    KZEM_DECLARE_OBJECT(KZemSubDeformer);

public:
    enum ESubDeformerType : int {
        eUnidentified = 0,
        eCluster = 1,
    };

    enum EError : int {
        /// Also what a failed operation on the take nodes records, with a text of its own.
        eError = 0,
        eErrorCount,
    };

    virtual ESubDeformerType GetSubDeformerType();
    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;

    /// Kept for the native files; the library doesn't act on it.
    bool GetMultiLayer() const { return mMultiLayer; }
    void SetMultiLayer(bool multiLayer) { mMultiLayer = multiLayer; }

    KError& GetError() { return mError; }
    /// -1 while nothing has failed.
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    KError mError;
    bool mMultiLayer = false;
};

}  // namespace zemsdk_vq_infra
