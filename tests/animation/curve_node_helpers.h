#pragma once

#include <Eigen/Geometry>
#include <memory>
#include <vector>

#include "tests/animation/curve_helpers.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/math/euler.h"
#include "zemfilesdk/property/legacy_data_type.h"

struct DestroyNode {
    void operator()(zemsdk_vq_infra::KFCurveNode* node) const { node->Destroy(); }
};
using NodePtr = std::unique_ptr<zemsdk_vq_infra::KFCurveNode, DestroyNode>;

/// Creates a node with the channels of its data type. Each channel has a curve without keys. If `values` is
/// empty, the curves have the value 0.
inline NodePtr MakeNode(zemsdk_vq_infra::KDataType* type, const std::vector<double>& values = {})
{
    NodePtr node(zemsdk_vq_infra::FCurveNodeCreateFromDataType(type, type->GetName()));
    node->CreateFCurve();
    if (!values.empty()) node->SetValue(values.data());
    return node;
}

/// Creates a node with four channels, whose layers are combined as quaternions.
inline NodePtr MakeQuaternionNode()
{
    NodePtr node = MakeNode(zemsdk_vq_infra::KDataTypeLclRotation::DataType);
    node->SetLayerType(zemsdk_vq_infra::KFCURVENODE_LAYER_QUATERNION);
    node->SetValue(std::vector<double>{0, 0, 0, 1}.data());
    return node;
}

/// Returns the values that a function writes. The function must return a pointer to the end of its output.
template <typename Write>
std::vector<double> Collect(Write write)
{
    double values[64];
    return std::vector<double>(values, write(values));
}

/// Evaluates the node with all its layers. Includes candidates if `candidate` is true.
inline std::vector<double> Evaluate(zemsdk_vq_infra::KFCurveNode& node, double seconds,
                                    bool candidate = false)
{
    return Collect(
        [&](double* out) { return node.GeneralEvaluate(out, Seconds(seconds), nullptr, candidate); });
}

inline std::vector<double> EvaluateLayer(zemsdk_vq_infra::KFCurveNode& node, double seconds, int layerId)
{
    return Collect([&](double* out) { return node.EvaluateSpecificLayer(out, Seconds(seconds), layerId); });
}

/// Returns the rotation matrix of three angles, for column vectors. The rotation about the first axis of the
/// order is applied first.
inline Eigen::Matrix3d ToRotation(const double* angles, int order)
{
    Eigen::Matrix3d rotation = Eigen::Matrix3d::Identity();
    for (const int axis : zemsdk_vq_infra::KmEulerAxis[order])
        rotation = Eigen::AngleAxisd(angles[axis] * EIGEN_PI / 180, Eigen::Vector3d::Unit(axis)) * rotation;
    return rotation;
}

inline Eigen::Matrix3d ToRotation(const std::vector<double>& angles, int order = 0)
{
    return ToRotation(angles.data(), order);
}

inline Eigen::Quaterniond ToQuaternion(const std::vector<double>& xyzw)
{
    return Eigen::Quaterniond(xyzw[3], xyzw[0], xyzw[1], xyzw[2]).normalized();
}

/// The six Euler orders of nodes.
constexpr int kEulerOrders[] = {0, 2, 4, 6, 8, 10};
