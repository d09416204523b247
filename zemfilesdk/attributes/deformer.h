#pragma once

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/scene/take_node_container.h"

namespace zemsdk_vq_infra {

/// The base of what changes the control points of a geometry. A geometry holds its deformers as source
/// objects and asks for them by type.
class ZEMSDK_API KZemDeformer : public KZemTakeNodeContainer {
    KZEM_DECLARE_OBJECT(KZemDeformer);

public:
    enum EDeformerType : int {
        eUnidentified = 0,
        eSkin = 1,
        eVertexCache = 2,
    };

    enum EError : int {
        /// Also what a failed operation on the take nodes records, with a text of its own.
        eError = 0,
        eErrorCount,
    };

    /// Copies the names, the take nodes, the error record and the multi-layer flag.
    KZemDeformer& operator=(const KZemDeformer& other);

    virtual EDeformerType GetDeformerType() const;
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
