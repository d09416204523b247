#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemNode;

/// Finds out how constraints use a node.
class ZEMSDK_API KZemConstraintUtils {
public:
    static bool IsNodeSingleChainIKEffector(const KZemNode* node);
};

}  // namespace zemsdk_vq_infra
