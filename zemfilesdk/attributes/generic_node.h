#pragma once

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/scene/take_node_container.h"

namespace zemsdk_vq_infra {

/// Holds a host's own properties and their animation. It has no place in the hierarchy of nodes.
class ZEMSDK_API KZemGenericNode : public KZemTakeNodeContainer {
    KZEM_DECLARE_OBJECT(KZemGenericNode);

public:
    enum EError : int {
        /// Also what a failed operation on the take nodes records, with a text of its own.
        eError = 0,
        eErrorCount,
    };

    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Copies the names, the take nodes and the error record, but no properties.
    KZemGenericNode& operator=(const KZemGenericNode& other);

    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;

    KError& GetError() { return mError; }
    /// -1 while nothing has failed.
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    KError mError;
};

}  // namespace zemsdk_vq_infra
