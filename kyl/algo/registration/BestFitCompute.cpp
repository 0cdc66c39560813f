// The driver of the best fit: it checks the input, prepares the components, and runs one of the two iterations.
//
// Of each two components, the one with the better known surface is searched: a mesh before a cloud, a cloud before a
// polyline, unless its points only run along a curve. The other one gives the samples, whichever of them moves. A cloud
// that reaches far beyond its mesh is cut down first, or too few of its samples would fall on the mesh.
//
// Without a reach to go by, the usual one comes first. It finds its way from places that are a little off. From others
// it gets stuck, and then the pairs tell: they lie at all distances that the reach allows, and not only at small ones.
// So a wider reach has to lead the way. On a mesh, points beyond its sharp edges lead, too. They would spoil the end of
// a fit, but nothing else tells where a plate belongs in its plane.
#include <algorithm>
#include <cassert>
#include <cmath>
#include <unordered_set>

#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/algo/registration/BestFitRecords_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Registration {

using Approximation::MatrixFit;
using Data::GComp;
using Mode = MatrixFit::BestFitMode;

namespace {

bool IsPrepared(const GComp* component) { return component->m_pBestFitData != nullptr; }

// Such a cloud needs no preparation, and gets none.
bool IsAlwaysReady(const GComp* component) {
    const auto* const cloud = dynamic_cast<const GCloud*>(component);
    return cloud && (cloud->GetNumber() == 0 || cloud->NormalTableGetSize(true) != 0.0);
}

bool IsValidInput(const ComponentTable& components, const MatrixTable& matrices, const BestFitSettings& settings) {
    const auto isOther = [](const GComp* c) { return KindOf(c) == ComponentKind::Other; };
    if (components.size() < 2 || std::ranges::any_of(components, isOther)) return false;
    if (std::unordered_set(components.begin(), components.end()).size() != components.size()) return false;
    if (!std::isfinite(settings.m_MaxDistance) || !std::isfinite(settings.m_Offset)) return false;

    const bool isAnyPrepared = std::ranges::any_of(components, IsPrepared);
    const auto isReady = [](const GComp* c) { return IsPrepared(c) || IsAlwaysReady(c); };
    if (isAnyPrepared && !std::ranges::all_of(components, isReady)) return false;
    if (matrices.size() != components.size() && (isAnyPrepared || !matrices.empty())) return false;
    if (matrices.IsPresent(nullptr)) return false;

    const bool hasMesh = KindOf(components[0]) == ComponentKind::Mesh || KindOf(components[1]) == ComponentKind::Mesh;
    return settings.m_Offset == 0.0 || (hasMesh && settings.m_Mode != Mode::AllTogether);
}

// The points in and around the box of the mesh, when that covers less than half the cloud along an axis; else null.
std::unique_ptr<GCloud> PartNearMesh(const GCloud& cloud, const MeshCore& mesh, const Matrix3x4& meshToCloud,
                                     double maxDistance) {
    GPointDouble low, high;
    if (mesh.GetBoundingBox(low, high, 0, meshToCloud == Matrix3x4() ? nullptr : &meshToCloud) != 0) return nullptr;
    const GPointDouble cloudLow = cloud.GetLowerPoint(), cloudHigh = cloud.GetUpperPoint();
    const auto coversLittle = [&](std::size_t axis) {
        const double overlap = std::min(high[axis], cloudHigh[axis]) - std::max(low[axis], cloudLow[axis]);
        return overlap > 0.0 && overlap < 0.5 * (cloudHigh[axis] - cloudLow[axis]);
    };
    if (!coversLittle(0) && !coversLittle(1) && !coversLittle(2)) return nullptr;

    // Room for the fit to move the cloud, in all directions: flat meshes need it most across.
    constexpr double MarginInReaches = 5.0, MarginWithoutReach = 0.2;  // of the diagonal
    const double width = maxDistance > 0.0 ? MarginInReaches * maxDistance : MarginWithoutReach * (high - low).Length();
    const GVector3 margin(width, width, width);
    Collection::TableClusterOf<GPointDouble> lows, highs;
    lows.New(low - margin);
    highs.New(high + margin);
    auto part = std::make_unique<GCloud>();
    cloud.AddPointsInOutBBoxList(lows, highs, part.get(), nullptr, nullptr);
    // The box of a flat mesh holds nothing, though the cloud may lie close to it.
    return part->GetNumber() > 0 ? std::move(part) : nullptr;
}

// Releases what isn't prepared yet when it is made.
class Releaser {
public:
    explicit Releaser(const ComponentTable& components) {
        for (GComp* const component : components)
            if (!IsPrepared(component)) m_Components.Add(component);
    }
    Releaser(const Releaser&) = delete;
    Releaser& operator=(const Releaser&) = delete;
    ~Releaser() { ReleaseComponents(m_Components); }

private:
    ComponentTable m_Components;
};

// Points along a curve have no surface that the polyline could be laid on, but they can be laid on the polyline.
bool IsCurveBesidePolyline(const GComp* component, const GComp* other) {
    const auto* const cloud = dynamic_cast<const GCloud*>(component);
    return cloud && KindOf(other) == ComponentKind::Polyline && RunsAlongCurve(*cloud);
}

// For each component, whether it is searched when it is fitted onto the first one, and not that.
std::vector<bool> FindBetterReferences(const ComponentTable& components) {
    std::vector<bool> isBetter;
    for (const GComp* const c : components) {
        const bool hasCurve = IsCurveBesidePolyline(c, components[0]) || IsCurveBesidePolyline(components[0], c);
        isBetter.push_back((KindOf(c) > KindOf(components[0])) != hasCurve);
    }
    return isBetter;
}

// The scale takes a pass over all points.
bool IsScaleNeeded(const ComponentTable& components, const BestFitSettings& settings) {
    bool isNeeded = settings.m_MaxDistance == 0.0;
    for (std::size_t i = 0; i < components.size(); ++i) isNeeded |= IsSampledMesh(components, i, settings.m_Mode);
    return isNeeded;
}

// In microseconds, as measured. Only their ratios count, for the progress.
struct ExpectedTimes {
    double Scale = 0.0, Octrees = 0.0, Fit = 0.0;
};
ExpectedTimes ExpectTimes(const ComponentTable& components, int mode) {
    constexpr double mostSamples = 50'000.0;  // that a component of any size gives
    constexpr double withinMesh = 10'000.0;   // a hundredth of its size apart
    ExpectedTimes times;
    for (std::size_t i = 0; i < components.size(); ++i) {
        const GComp& component = *components[i];
        double count = 0.0;
        if (const auto* const cloud = dynamic_cast<const GCloud*>(&component)) count = cloud->GetNumber();
        if (const auto* const line = dynamic_cast<const GMultiLine*>(&component)) count = line->GetPointCount();
        if (IsSampledMesh(components, i, mode))
            count = static_cast<const GPolyhedron&>(component).Vertices.size() + withinMesh;
        times.Scale += 0.3 * count;
        times.Octrees += TimeToPrepare(component);
        times.Fit += 4.0 * std::min(count, mostSamples);
    }
    return times;
}

// Fits one component onto the first, and tells whether there was any pair.
class FitOnFirst {
public:
    FitOnFirst(BestFitContext& context, BestFitComponent& component, bool isReference, Thermometer* progress)
        : m_Context(context),
          m_Component(component),
          m_Moving(isReference ? context.m_Records[0] : component),
          m_Reference(isReference ? component : context.m_Records[0]),
          m_pProgress(progress) {}

    bool Run() {
        const double reach = m_Context.m_MaxDistance;
        const Matrix3x4 start = m_Component.Placement();
        const std::vector<Lead> leads = FurtherLeads();
        const bool mayRetry = !leads.empty();
        ProgressStages progress(m_pProgress, {mayRetry ? 2.0 : 1.0, mayRetry ? 1.0 : 0.0});
        std::vector<Attempt> attempts{Try(reach, progress.Next())};
        if (!mayRetry || IsInPlace(reach, leads.back().ReachFactor * reach)) return attempts[0].IsPaired;

        // Few samples tell the best way along surfaces. Towards partners, they would only creep.
        const bool isRough = m_Context.MaySlide();
        ProgressStages others(progress.Next(), {double(leads.size()), isRough ? 1.0 : 0.0});
        Thermometer* const tries = others.Next();
        for (std::size_t i = 0; i < leads.size(); ++i) {
            Thermometer part(1.0 / double(leads.size() - i), ThermoShare::OfRest, tries);
            ProgressStages steps(&part, {1.0, isRough ? 0.0 : 1.0});
            m_Component.Place(start);
            m_Context.m_IsRough = isRough;
            m_Context.m_SeeksEdges = leads[i].HasEdges;
            attempts.push_back(Try(leads[i].ReachFactor * reach, steps.Next()));
            m_Context.m_IsRough = m_Context.m_SeeksEdges = false;
            if (attempts.back().IsPaired && !isRough) attempts.back() = GoOn(start, reach, steps.Next());
        }
        const Attempt first = attempts[0];
        std::erase_if(attempts, [](const Attempt& attempt) { return !attempt.IsPaired; });
        bool isPaired = !attempts.empty();
        if (isPaired) {
            const Attempt& best = BestOf(attempts, reach);
            Keep(best);
            const bool isComplete = !isRough || (first.IsPaired && &best == &attempts[0]);
            isPaired = isComplete || GoOn(start, reach, others.Next()).IsPaired;
        }
        if (!isPaired) Keep(first);
        m_Context.m_MaxDistance = reach;
        return isPaired || first.IsPaired;
    }

private:
    struct Attempt {
        bool IsPaired;
        Matrix3x4 Placement;
        BestFitStatistics Statistics;
    };

    // What leads the way in an attempt after the first.
    struct Lead {
        double ReachFactor;  // times the reach of the first
        bool HasEdges;
    };

    // Edges bring a plate into its place, but also draw what stands beside a part, such as its holder. So each wider
    // reach is tried without them, too.
    std::vector<Lead> FurtherLeads() const {
        const bool isOnMesh = m_Reference.m_Members.front()->m_Type == ComponentKind::Mesh && m_Context.MaySlide();
        std::vector<Lead> leads;
        if (m_Context.m_Tries == Tries::AnyReach)
            leads = {{4.0, false}, {4.0, true}, {WidestFactor, false}, {WidestFactor, true}};
        if (m_Context.m_Tries == Tries::WithinReach) leads = {{1.0, true}};
        if (!isOnMesh) std::erase_if(leads, &Lead::HasEdges);
        return leads;
    }

    Attempt Try(double reach, Thermometer* progress) {
        m_Context.m_MaxDistance = reach;
        m_Moving.m_Members.front()->m_Statistics = {};
        const bool isPaired = IterateGroupOnGroup(m_Context, m_Moving, m_Reference, progress);
        m_Component.m_Statistics = m_Moving.m_Members.front()->m_Statistics;
        return {isPaired, m_Component.Placement(), m_Component.m_Statistics};
    }

    // From where an attempt has left the component. The centre that is held, if any, has moved along.
    Attempt GoOn(const Matrix3x4& start, double reach, Thermometer* progress) {
        const GPointDouble* const centre = m_Context.m_pCenter;
        const GPointDouble moved = centre ? m_Component.Placement() * start.Inverse() * *centre : GPointDouble();
        if (centre) m_Context.m_pCenter = &moved;
        const Attempt attempt = Try(reach, progress);
        m_Context.m_pCenter = centre;
        return attempt;
    }

    void Keep(const Attempt& attempt) {
        m_Component.Place(attempt.Placement);
        m_Component.m_Statistics = attempt.Statistics;
    }

    BestFitPairs PairsWithin(double reach) {
        m_Context.m_MaxDistance = reach;
        m_Context.m_SeeksEdges = m_Context.MaySlide();
        BestFitPairs pairs = FormSomePairs(m_Context, m_Moving, m_Reference);
        m_Context.m_SeeksEdges = false;
        return pairs;
    }

    // Nearly all pairs lie within the noise, also those that are too far apart for the usual reach. On a thin wall that
    // has found its other side, half the points are; on a plate that only lies askew in its plane, those of its sides.
    bool IsInPlace(double reach, double widestReach) {
        constexpr double CloseShare = 0.2;  // distances that only the reach limits have 0.58 of it
        constexpr double LeastShare = 0.995;
        const BestFitPairs pairs = PairsWithin(widestReach);
        m_Context.m_MaxDistance = reach;
        const double noise = pairs.Within(reach).Rms;
        if (!(noise <= CloseShare * reach)) return false;
        const double close = std::max(ReachInDeviations * noise, LeastJudged * reach);
        return pairs.Within(close).Count >= LeastShare * double(pairs.Count());
    }

    // The one with the most pairs, of which close ones count most, and those beyond the noise nothing. Wrong places may
    // overlap more. Later attempts go farther, and must be clearly better: a scan of a part of a plate, and of what
    // stands beside it, fits nearly as well anywhere on the plate.
    const Attempt& BestOf(const std::vector<Attempt>& attempts, double reach) {
        assert(std::ranges::all_of(attempts, &Attempt::IsPaired));
        std::vector<BestFitPairs> pairs;
        double noise = std::numeric_limits<double>::infinity(), all = 0.0;
        for (const Attempt& attempt : attempts) {
            Keep(attempt);
            pairs.push_back(PairsWithin(WidestFactor * reach));
            all = std::max(all, double(pairs.back().Count()));
            // A reach of the caller's may take in much that isn't noise.
            const bool isGuessed = m_Context.m_Tries == Tries::AnyReach;
            noise = std::min(noise, isGuessed ? pairs.back().Within(4.0 * reach).Rms : pairs.back().CertainDeviation());
        }
        const double judged = std::clamp(ReachInDeviations * noise, LeastJudged * reach, 4.0 * reach);
        std::size_t best = 0;
        double bestWeight = 0.0;
        for (std::size_t i = 0; i < attempts.size(); ++i) {
            const auto [count, deviation] = pairs[i].Within(judged);
            const double share = deviation / judged, weight = count > 0.0 ? count * (1.0 - share * share) : 0.0;
            if (i == 0 || weight - bestWeight > LeastGain * (all - bestWeight)) best = i, bestWeight = weight;
        }
        return attempts[best];
    }

    static constexpr double ReachInDeviations = 3.0;  // of noise: nearly all that belongs together
    static constexpr double LeastJudged = 0.1;        // of the usual reach
    static constexpr double LeastGain = 0.1;          // of the points that the best attempt has left without a partner
    static constexpr double WidestFactor = 16.0;      // of the usual reach

    BestFitContext& m_Context;
    BestFitComponent& m_Component;
    const BestFitGroup m_Moving, m_Reference;
    Thermometer* m_pProgress;
};

bool IterateEachOnFirst(BestFitContext& context, const std::vector<bool>& isBetterReference) {
    std::vector<BestFitComponent>& records = context.m_Records;
    bool isPaired = true;
    // The first fit makes the patches of a cloud that all others find, which takes about as long as two more fits.
    const double patches = records[0].m_pSurface ? 2.0 : 0.0;
    double left = double(records.size() - 1) + patches;
    for (std::size_t k = 1; k < records.size(); ++k) {
        const double own = k == 1 ? 1.0 + patches : 1.0;
        Thermometer share(own / left, ThermoShare::OfRest, context.m_pThermometer);
        left -= own;
        isPaired &= FitOnFirst(context, records[k], isBetterReference[k], &share).Run();
    }
    records[0].m_Statistics = {};
    return isPaired;
}

}  // namespace

BestFitOutcome FitComponents(ComponentTable components, std::vector<Matrix3x4>& placements, BestFitSettings settings,
                             bool arePrepared) {
    assert(components.size() >= 2 && placements.size() == components.size());
    const bool areTogether = settings.m_Mode == Mode::AllTogether;
    const std::vector<bool> isBetterReference = FindBetterReferences(components);
    // The first component can only be cut where no other needs the rest of it.
    std::unique_ptr<GCloud> part;
    const std::size_t mesh = components.size() == 2 && isBetterReference[1] ? 1 : 0, cloud = 1 - mesh;
    if (!areTogether && KindOf(components[mesh]) == ComponentKind::Mesh &&
        KindOf(components[cloud]) == ComponentKind::Cloud) {
        part = PartNearMesh(static_cast<const GCloud&>(*components[cloud]),
                            static_cast<const GPolyhedron&>(*components[mesh]),
                            placements[cloud].Inverse() * placements[mesh], settings.m_MaxDistance);
        if (part) components[cloud] = part.get();
    }

    const bool needsScale = !arePrepared && IsScaleNeeded(components, settings);
    const ExpectedTimes times = ExpectTimes(components, settings.m_Mode);
    ProgressStages progress(settings.m_pThermometer,
                            {needsScale ? times.Scale : 0.0, arePrepared ? 0.0 : times.Octrees, times.Fit});
    const Releaser releaser(components);
    Thermometer* const progressOfScale = progress.Next();
    const double scale = needsScale ? MeasureScale(components, placements, progressOfScale) : 0.0;
    if (!arePrepared) {
        if (settings.m_MaxDistance == 0.0) settings.m_MaxDistance = scale;
        settings.m_MaxDistance += std::abs(settings.m_Offset);
    }
    if (settings.m_MaxDistance == 0.0) settings.m_Tries = Tries::One;  // components without extent have no reach
    const bool isFirstOnlySearched = !areTogether && std::ranges::count(isBetterReference, true) == 0;
    ComponentTable sampled = components;
    if (isFirstOnlySearched && KindOf(components[0]) == ComponentKind::Cloud) sampled[0] = nullptr;  // needs no octree
    // But a surface, which can be made beside the octrees of the others.
    const bool needsSurface = !sampled[0] && !IsPrepared(components[0]);
    std::shared_ptr<const CloudSurface> surface;
    Thermometer* const progressOfOctrees = progress.Next();
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices<int>(0, 1 + needsSurface, 1), [&](int task) {
        if (task == 0)
            InitComponents(sampled, settings.m_MaxDistance, scale, settings.m_Mode, progressOfOctrees);
        else
            surface = std::make_shared<CloudSurface>(static_cast<const GCloud&>(*components[0]));
    });
    assert(std::ranges::all_of(sampled, [](const GComp* c) { return !c || IsPrepared(c) || IsAlwaysReady(c); }));

    settings.m_pThermometer = progress.Next();
    BestFitContext context{settings};
    for (std::size_t k = 0; k < components.size(); ++k)
        context.m_Records.emplace_back(*components[k], k, placements[k]);
    context.m_Records[0].m_pSurface = surface;
    for (std::size_t k = 1; k < components.size(); ++k) {
        if (areTogether || isBetterReference[k]) context.m_Records[k].PrepareSearch();
        if (areTogether || !isBetterReference[k]) context.m_Records[0].PrepareSearch();
    }
    BestFitOutcome outcome;
    outcome.IsPaired = areTogether ? IterateAllComponents(context) : IterateEachOnFirst(context, isBetterReference);

    for (const BestFitComponent& record : context.m_Records) {
        outcome.Statistics.push_back(record.m_Statistics);
        placements[record.m_Index] = record.Placement();
    }
    return outcome;
}

}  // namespace kyl::Algo::Registration

namespace kyl::Algo::Approximation {

int MatrixFit::BestFitCompute(const ComponentTable& iComponents, MatrixTable& ioMatrices, double iMaxDistance,
                              double iOffset, int iMode, int iPrecision, Thermometer* iThermometer, unsigned iOptions,
                              double* oStatistics, unsigned iFreedoms, const GPointDouble* iCentre,
                              const GVector3* iAxis) try {
    using namespace Registration;
    const std::size_t n = iComponents.size();
    const bool isModeOfItsOwn =
        iMode == BestFitMode::EachOnFirstWithScale || (iMode == BestFitMode::AllTogether && n != 2);
    const int mode = isModeOfItsOwn ? iMode : BestFitMode::EachOnFirst;
    // A reach smaller than the offset finds no pairs, and so can't judge a placement.
    const bool mayRetry = mode == BestFitMode::EachOnFirst && iOffset == 0.0;
    const BestFitSettings settings{.m_MaxDistance = std::abs(iMaxDistance),
                                   .m_Tries = !mayRetry             ? Tries::One
                                              : iMaxDistance == 0.0 ? Tries::AnyReach
                                                                    : Tries::WithinReach,
                                   .m_Offset = iOffset,
                                   .m_Mode = mode,
                                   .m_Precision = iPrecision,
                                   .m_pThermometer = iThermometer,
                                   .m_IgnoreOrientation = (iOptions & BestFitOption::IgnoreOrientation) != 0,
                                   .m_Freedoms = iFreedoms,
                                   .m_pCenter = iCentre,
                                   .m_pAxis = iAxis};
    if (!IsValidInput(iComponents, ioMatrices, settings)) return BestFitResult::InvalidInput;

    if (ioMatrices.empty()) AddIdentities(ioMatrices, n);
    std::vector<Matrix3x4> placements;
    for (const Matrix3x4* const matrix : ioMatrices) placements.push_back(*matrix);
    const StepsInMemory steps;
    const BestFitOutcome outcome =
        FitComponents(iComponents, placements, settings, std::ranges::any_of(iComponents, IsPrepared));

    steps.ThrowIfOneFailed();
    assert(outcome.Statistics.size() == n && placements.size() == n);
    for (std::size_t k = 0; k < n; ++k) {
        *ioMatrices[k] = placements[k];
        if (!oStatistics) continue;
        const BestFitStatistics& statistics = outcome.Statistics[k];
        oStatistics[k] = statistics.Rms;
        oStatistics[n + k] = statistics.Mean;
        if (iOptions & BestFitOption::MaxDeviation) {
            oStatistics[2 * n + k] = statistics.Max;
            oStatistics[3 * n + k] = statistics.MaxIndex;
        }
    }
    return outcome.IsPaired ? BestFitResult::Done : BestFitResult::NoPair;
} catch (const Exception::CriticalException&) {
    throw;
} catch (...) {
    HandleException();
    return BestFitResult::Exception;
}

int MatrixFit::BestFitInitInternal(const ComponentTable& iComponents, MatrixTable& ioMatrices, double& oScale, int,
                                   Thermometer* iThermometer) {
    return Registration::InitTransformsAndScale(iComponents, ioMatrices, oScale, iThermometer);
}

int MatrixFit::BestFitEndInternal(const ComponentTable& iComponents) {
    return Registration::ReleaseComponents(iComponents);
}

}  // namespace kyl::Algo::Approximation
