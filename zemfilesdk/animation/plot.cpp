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

/// Returns a tree with the same channels as `node`, and an empty curve for each of its curves.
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

/// Calculates the values to plot at a given time.
class Sampler {
public:
    Sampler(KFCurveNode& node, const KArrayTemplate<int>* layerIds, int targetLayerId, KFCurveNode* desired,
            bool useTimeWarp)
        : mLayers(node, KFCurveListLayers(node, layerIds)), mTargetLayerId(targetLayerId), mDesired(desired),
          mWarp(useTimeWarp ? node.TimeWarpGet() : nullptr), mSeconds(mWarp ? mWarp->GetValueCount() : 0)
    {
    }

    /// Whether the values depend on more than the keys of the layers: on a time warp, or on the values that
    /// the combined layers should have (`mDesired`).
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

/// Chooses the additional samples of a smart plot: at the keys of the layers, and one step before and after
/// them. The start counts as a key of all channels.
class KeySamples {
public:
    KeySamples(KFCurveNode& node, KTime start, KTime step)
        : mKeys(node), mStep(std::max(step, KTime(0))), mKey(start), mNext(KFCurveMoveTime(start, mStep))
    {
    }

    /// Returns the time of the next sample after `last`. This is `regular`, the time of the next sample at
    /// the fixed period, unless there is an additional sample before it.
    KTime Choose(KTime last, KTime regular) const
    {
        for (const KTime time : {KFCurveMoveTime(mKey, KTime(0) - mStep), mKey, mNext}) {
            if (last < time && time < regular) return time;
        }
        return regular;
    }

    /// Appends a sample to the curves whose channels have a key at `time`. Call this for every sample,
    /// because it also finds the next key.
    void AddSample(KTime time, const std::vector<double>& values, const std::vector<KFCurve*>& curves)
    {
        if (mKey <= time) {
            if (std::exchange(mIsStart, false)) {
                for (size_t i = 0; i < curves.size(); ++i) Append(*curves[i], time, values[i]);
            } else {
                for (const int channel : mKeys.GetChannelIndices()) {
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

/// Adds a key at `stop` if the samples still change after the last key. `KFCURVE_IncreaseFidelity` needs this
/// key, because it only adds keys between existing ones.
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

/// Returns the plotted curves, or null if the span has too many samples. `smart` contains the options of a
/// smart plot, or is null for a plain plot.
NodePtr Sample(KFCurveNode& node, Sampler& sampler, KTime start, KTime stop, KTime period,
               const KSmartPlotOptions* smart)
{
    NodePtr samples = MakeEmptyCopy(node);
    if (start > stop) return samples;
    // There are two more samples than periods: one at the start, and one after the stop.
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
        if (smart) keySamples->AddSample(time, values, keyCurves);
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

/// Merges layers in which all keys have constant interpolation. `isMerged` is true if the result will be
/// inserted between keys of the target layer.
NodePtr MergeSteps(KFCurveNode& node, KTime start, KTime stop, bool isMerged)
{
    NodePtr steps = MakeEmptyCopy(node);
    KFCURVE_ConstantCurveMerge(steps.get(), &node, start, stop);
    if (start > stop || steps->KeyGetCount() == 0) return steps;

    // Between an end of the span and the nearest key of the result, the layers can have values that come from
    // keys outside the span. In this case, add a key at this end.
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

/// Moves the curves of `from` to the corresponding channels of `to`. If `keepsLook` is true, they get the
/// color and the `GetWasData` value of the curves that they replace.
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
    // If the layers have no keys, the span can be empty, but the result still needs the values of the layers.
    if (result->KeyGetCount() == 0) result->SetValue(sampler.Get(start).data());

    // The result is stored only if the node has a layer with the target's id or a higher one. Check this now,
    // because `CleanUp` can remove layers.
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
