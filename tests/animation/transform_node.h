/*
 * Gives tests a transform whose nine curves can be copied, evaluated at one time or read as
 * defaults in one call. The constructor looks up the curve pointers, and everything else works
 * through them.
 */
#pragma once

#include <gtest/gtest.h>

#include <array>

#include "tests/animation/curve_node_helpers.h"

/// A curve node with channels for translation, rotation and scaling. `curves` contains their nine curves.
struct TransformNode {
    using Values = std::array<double, 9>;

    NodePtr node{new zemsdk_vq_infra::KFCurveNode("Transform", nullptr, nullptr)};
    zemsdk_vq_infra::KFCurve* curves[9];

    TransformNode()
    {
        using namespace zemsdk_vq_infra;
        node->Add(MakeNode(KDataTypeLclTranslation::DataType, {0, 0, 0}).release());
        node->Add(MakeNode(KDataTypeLclRotation::DataType, {0, 0, 0}).release());
        node->Add(MakeNode(KDataTypeLclScaling::DataType, {1, 1, 1}).release());
        // Translation fills indices 0 to 2, rotation 3 to 5 and scaling 6 to 8.
        EXPECT_TRUE(node->GetTransformCurves(curves, curves + 3, curves + 6));
    }

    // Builds its own node first, then copies the curve contents. Copied pointers would still refer
    // to the curves of `other`.
    TransformNode(const TransformNode& other) : TransformNode()
    {
        for (int c = 0; c < 9; ++c) curves[c]->CopyFrom(*other.curves[c]);
    }

    Values At(zemsdk_vq_infra::KTime time) const
    {
        Values values;
        for (int c = 0; c < 9; ++c) values[c] = curves[c]->Evaluate(time);
        return values;
    }

    Values GetDefaults() const
    {
        Values values;
        for (int c = 0; c < 9; ++c) values[c] = curves[c]->GetValue();
        return values;
    }
};
