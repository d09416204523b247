#include "zemfilesdk/animation/plot.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <utility>

#include "zemfilesdk/animation/curve_node_p.h"
#include "zemfilesdk/animation/curve_utilities.h"
#include "zemfilesdk/animation/frame_times_p.h"
#include "zemfilesdk/animation/layer_values_p.h"
#include "zemfilesdk/animation/merge.h"

namespace zemsdk_vq_infra {

namespace {

constexpr KTime kDefaultPeriod(KTime::kSecondTicks / 30);

using NodePtr = std::unique_ptr<KFCurveNode>;

/// A tree like that of the node, with a new curve for each of its curves.
NodePtr MakeEmptyCopy(KFCurveNode& node)
{
    return NodePtr(node.CloneTemplate(false, false, true));
}

std::vector<KFCurve*> ListCurves(const KFCurveNode& node)
{
    std::vector<KFCurve*> curves;
    VisitCurves(node, nullptr, false, [&curves](KFCurve& curve) { curves.push_back(&curve); });
    return curves;
}

void Append(KFCurve& curve, KTime time, double value)
{
    KFCurveReserveAhead(curve).KeyAppendFast(time, float(value));
}

/// The values to plot at a time.
class Sampler {
public:
    Sampler(KFCurveNode& node, const KArrayTemplate<int>* layerIds, int targetLayerId, KFCurveNode* desired,
            bool useTimeWarp)
        : mLayers(node, KFCurveListLayers(node, layerIds)), mTargetLayerId(targetLayerId), mDesired(desired),
          mWarp(useTimeWarp ? node.TimeWarpGet() : nullptr), mSeconds(mWarp ? mWarp->GetValueCount() : 0)
    {
    }

    /// Whether the values depend on more than the keys of the layers.
    bool HasOtherSources() const { return mDesired || mSeconds.GetCount() > 0; }

    const std::vector<double>& Get(KTime time)
    {
        if (mSeconds.GetCount() > 0) {
            mWarp->Evaluate(mSeconds.Get(), time);
            time.SetSecondDouble(mSeconds[0]);
        }
        auto& values = mDesired ? mLayers.Solve(time, mTargetLayerId, *mDesired) : mLayers.Combine(time);
        mLayers.MakeContinuous(values);
        return values;
    }

private:
    KFCurveLayerValues mLayers;
    const int mTargetLayerId;
    KFCurveNode* const mDesired;
    KFCurveNode* const mWarp;
    KFCurveNodeValues mSeconds;
};

/// The times that a smart plot samples between the regular ones: those of the layers' keys, and a step before
/// and behind them. The start counts as a key of all channels.
class KeySamples {
public:
    KeySamples(KFCurveNode& node, KTime start, KTime step)
        : mKeys(node), mStep(std::max(step, KTime(0))), mKey(start), mNext(KFCurveMoveTime(start, mStep))
    {
    }

    /// The sample that follows the last one: the regular one, unless a key asks for an earlier one.
    KTime Choose(KTime last, KTime regular) const
    {
        for (const KTime time : {KFCurveMoveTime(mKey, KTime(0) - mStep), mKey, mNext}) {
            if (last < time && time < regular) return time;
        }
        return regular;
    }

    /// Takes a sample, and appends it to the curves of the channels that have a key at its time.
    void Take(KTime time, const std::vector<double>& values, const std::vector<KFCurve*>& curves)
    {
        if (mKey <= time) {
            if (std::exchange(mIsStart, false)) {
                for (size_t i = 0; i < curves.size(); ++i) Append(*curves[i], time, values[i]);
            } else {
                for (const int channel : mKeys.GetChannels()) {
                    const auto i = size_t(channel);
                    if (i < curves.size()) Append(*curves[i], time, values[i]);
                }
            }
            mKey = mKeys.FindAfter(time).value_or(KFCURVE_INFINITE_TIME);
        }
        if (mNext <= time) mNext = KFCurveMoveTime(mKey, mStep);
    }

private:
    KFCurveLayerKeys mKeys;
    const KTime mStep;
    KTime mKey;
    KTime mNext;
    bool mIsStart = true;
};

/// Refinement works between keys only: samples that move on behind the last one need a key at the stop.
void CloseSpan(KFCurve& keys, const KFCurve& samples, KTime stop, double tolerance)
{
    const KFCurveKey last = keys.KeyGet(keys.KeyGetCount() - 1);
    const int end = samples.KeyFindPlace(stop).GetFirstKeyAfter();
    const auto strays = [&](float value) { return std::abs(value - last.GetValue()) > tolerance; };
    bool moves = strays(samples.Evaluate(stop));
    for (int i = samples.KeyFindPlace(last.GetTime()).GetFirstKeyAfter(); i < end && !moves; ++i)
        moves = strays(samples.KeyGetValue(i));
    if (moves && last.GetTime() < stop) Append(keys, stop, samples.Evaluate(stop));
}

/// The plotted curves; null when the span has too many samples. The options are those of a smart plot, or
/// null.
NodePtr Sample(KFCurveNode& node, Sampler& sampler, KTime start, KTime stop, KTime period,
               const KSmartPlotOptions* smart)
{
    NodePtr samples = MakeEmptyCopy(node);
    if (start > stop) return samples;
    // Besides one for each period, there are the samples at the start and behind the stop.
    const uint64_t periods = KFCurveGetTicks(start, stop) / uint64_t(period.Get());
    if (periods > KFCurveUtils::kMaxSampleCount - 2) return nullptr;
    const std::vector<KFCurve*> curves = ListCurves(*samples);

    NodePtr keys;
    std::vector<KFCurve*> keyCurves;
    std::optional<KeySamples> keySamples;
    if (smart) {
        keys = MakeEmptyCopy(node);
        keyCurves = ListCurves(*keys);
        keySamples.emplace(node, start, smart->mKeyTimeStep);
    }

    for (KTime time = start, regular = start;;) {
        const std::vector<double>& values = sampler.Get(time);
        for (size_t i = 0; i < curves.size(); ++i) Append(*curves[i], time, values[i]);
        if (smart) keySamples->Take(time, values, keyCurves);
        if (time > stop || time == KFCURVE_INFINITE_TIME) break;
        if (regular == time) regular = KFCurveGetNextFrame(regular, period);
        time = smart ? keySamples->Choose(time, regular) : regular;
    }
    if (!smart || smart->mKeepEverySample) return samples;

    for (size_t i = 0; smart->mIncreaseFidelity && i < curves.size(); ++i)
        CloseSpan(*keyCurves[i], *curves[i], stop, smart->mFidelityTolerance);
    if (smart->mBreakTangents)
        KFCURVE_BreakTangents(keys.get(), samples.get(), smart->mKeyTimeStep, smart->mBreakTolerance);
    if (smart->mIncreaseFidelity) {
        KFCURVE_IncreaseFidelity(keys.get(), samples.get(), smart->mFidelityTolerance,
                                 smart->mFidelitySubdivisions, smart->mBreakFidelityTangents,
                                 smart->mKeyTimeStep, smart->mBreakTolerance);
    }
    return keys;
}

/// The steps of layers that have constant keys only. Once merged, they stand between keys of the target.
NodePtr MergeSteps(KFCurveNode& node, KTime start, KTime stop, bool isMerged)
{
    NodePtr steps = MakeEmptyCopy(node);
    KFCURVE_ConstantCurveMerge(steps.get(), &node, start, stop);
    if (start > stop || steps->KeyGetCount() == 0) return steps;

    // Keys beyond an end of the span may have a say up to the nearest step; such an end needs a key.
    KFCurveLayerValues layers(node, KFCurveListLayers(node));
    const std::vector<KFCurve*> curves = ListCurves(*steps);
    const auto pin = [&](KTime time, bool isOpenToTarget) {
        const std::vector<double>& values = layers.Combine(time);
        for (size_t i = 0; i < curves.size(); ++i) {
            KFCurveKey key;
            key.Set(time, float(values[i]), KFCURVE_INTERP_CONSTANT, KFCURVE_CONST_HOLD);
            if (isOpenToTarget || curves[i]->Evaluate(time) != key.GetValue()) curves[i]->KeyAdd(time, key);
        }
    };
    if (node.GetFirstKeyTime(nullptr, true) < start && start < steps->GetFirstKeyTime()) pin(start, isMerged);
    if (steps->GetLastKeyTime() < stop && stop < node.GetLastKeyTime(nullptr, true)) {
        const KFCurve& any = *curves.front();
        pin(stop, isMerged && any.KeyGetConstantMode(any.KeyGetCount() - 1) == KFCURVE_CONST_NEXT);
    }
    return steps;
}

void ZeroLayer(KFCurveNode& layer, KTime start, KTime stop)
{
    if (start > stop) return;
    const std::vector<double> values = KFCurveLayerValues::GetNeutral(layer);
    const double* value = values.data();
    VisitCurves(layer, nullptr, false, [&](KFCurve& curve) {
        KFCurve neutral;
        neutral.SetValue(float(*value++));
        curve.Replace(&neutral, start, stop, false, true);
    });
}

void CleanUp(KFCurveNode& node, const KArrayTemplate<int>* layerIds, int targetLayerId, unsigned int flags,
             KTime start, KTime stop)
{
    const bool isStored = (flags & (KFCURVE_PLOT_MERGE_SPAN | KFCURVE_PLOT_REPLACE_TARGET)) != 0;
    for (KFCurveNode* layer : KFCurveListLayers(node, layerIds)) {
        const bool isTarget = layer->GetLayerID() == targetLayerId;
        if (flags & KFCURVE_PLOT_ZERO_LAYERS) {
            if (layerIds || !isTarget || !isStored) ZeroLayer(*layer, start, stop);
        } else if ((flags & KFCURVE_PLOT_REMOVE_LAYERS) && layerIds) {
            if (isTarget && (flags & KFCURVE_PLOT_MERGE_SPAN)) continue;
            if (layer == &node) {
                VisitCurves(node, nullptr, false, [](KFCurve& curve) { curve.KeyClear(); });
            } else {
                node.RemoveLayer(layer->GetLayerID());
            }
        }
    }
}

/// Moves the curves of one tree to the same places of another. With `keepsLook` they take the colour and the
/// history of those that they replace.
void MoveCurves(KFCurveNode& from, KFCurveNode& to, bool keepsLook = false)
{
    if (KFCurve* curve = from.FCurveSet(nullptr, false)) {
        if (const KFCurve* old = keepsLook ? to.FCurveGet() : nullptr) {
            curve->SetColor(old->GetColor());
            curve->SetWasData(old->GetWasData());
        }
        to.FCurveReplace(curve);
    }
    for (int i = 0, count = std::min(from.GetCount(), to.GetCount()); i < count; ++i)
        MoveCurves(*from.Get(i), *to.Get(i), keepsLook);
}

}  // namespace

KSmartPlotOptions::KSmartPlotOptions() = default;

KMergeLayerOptions::KMergeLayerOptions() = default;

void KFCurve_PlotInLayers(KFCurveNode* node, KArrayTemplate<int>* layerIds, int targetLayerId,
                          unsigned int mergeFlags, KTime start, KTime stop, KTime period,
                          KFCurveNode* resultNode, KFCurveNode* desiredNode, bool useTimeWarp,
                          KSmartPlotOptions* options)
{
    if (!node) return;
    const KSmartPlotOptions* smart = options && options->mSmartPlot ? options : nullptr;
    Sampler sampler(*node, layerIds, targetLayerId, desiredNode, useTimeWarp);
    const bool isMerged = (mergeFlags & KFCURVE_PLOT_MERGE_SPAN) != 0;
    NodePtr result;
    if (smart && !layerIds && !sampler.HasOtherSources() &&
        KFCURVE_IsAllSameInterpolation(node, KFCURVE_INTERP_CONSTANT, true)) {
        result = MergeSteps(*node, start, stop, isMerged);
    } else {
        result = Sample(*node, sampler, start, stop, period < KTime(1) ? kDefaultPeriod : period, smart);
        if (!result) return;
        for (KFCurve* curve : ListCurves(*result)) curve->KeyShrink();
    }
    // Layers without keys have an empty span, and still a value.
    if (result->KeyGetCount() == 0) result->SetValue(sampler.Get(start).data());

    // Where the chain reaches the target now, the result has its place even if that part is removed.
    const bool hasPlace = KFCurveListLayers(*node).back()->GetLayerID() >= targetLayerId;
    const bool isStored = hasPlace && (isMerged || (mergeFlags & KFCURVE_PLOT_REPLACE_TARGET));
    CleanUp(*node, layerIds, targetLayerId, mergeFlags, start, stop);

    if (resultNode) MoveCurves(isStored ? *NodePtr(result->Clone()) : *result, *resultNode);
    if (!isStored) return;
    node->CreateLayerAt(targetLayerId);
    KFCurveNode* target = node->LayerGet(targetLayerId);
    if (!target) return;
    if (!isMerged) {
        MoveCurves(*result, *target, true);
    } else if (start <= stop) {
        const NodePtr span(target->CloneTemplate());
        MoveCurves(*result, *span);
        target->Replace(span.get(), start, stop, false, true);
    }
}

}  // namespace zemsdk_vq_infra
