#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemNode;

/// Questions about the constraints that an object takes part in.
class ZEMSDK_API KZemConstraintUtils {
public:
    static bool IsNodeSingleChainIKEffector(const KZemNode* node);
};

}  // namespace zemsdk_vq_infra
