#pragma once

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/scene/take_node_container.h"

namespace zemsdk_vq_infra {

/// Stores custom properties of a host and their animation. A generic node isn't a `KZemNode`, so it has no
/// parent and no transform.
class ZEMSDK_API KZemGenericNode : public KZemTakeNodeContainer {
    KZEM_DECLARE_OBJECT(KZemGenericNode);

public:
    enum EError : int {
        /// Functions such as `RemoveTakeNode` record this error if they fail, with a message that describes
        /// the problem.
        eError = 0,
        eErrorCount,
    };

    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Copies the names, the takes and the error record, but not the properties.
    KZemGenericNode& operator=(const KZemGenericNode& other);

    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;

    KError& GetError() { return mError; }
    /// Returns -1 if no error has been recorded.
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    KError mError;
};

}  // namespace zemsdk_vq_infra
