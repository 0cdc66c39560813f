// The driver of the best fit: it checks the input, prepares the components, and runs one of the two iterations.
//
// Of each two components, the one with the better known surface is searched: a mesh before a cloud, a cloud before a
// polyline, unless its points only run along a curve. The other one gives the samples, whichever of them moves. A cloud
// that reaches far beyond its mesh is cut down first, or too few of its samples would fall on the mesh.
#include <algorithm>
#include <cassert>
#include <cmath>
#include <unordered_set>

#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/algo/registration/BestFitRecords_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/AccuracyWithin.h"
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

// It needs no preparation, and gets none.
bool IsEmptyCloud(const GComp* component) {
    const auto* const cloud = dynamic_cast<const GCloud*>(component);
    return cloud && cloud->GetNumber() == 0;
}

bool IsValidInput(const ComponentTable& components, const MatrixTable& matrices, const BestFitSettings& settings) {
    const auto isOther = [](const GComp* c) { return KindOf(c) == ComponentKind::Other; };
    if (components.size() < 2 || std::ranges::any_of(components, isOther)) return false;
    if (std::unordered_set(components.begin(), components.end()).size() != components.size()) return false;
    if (!std::isfinite(settings.m_MaxDistance) || !std::isfinite(settings.m_Offset)) return false;

    const bool isAnyPrepared = std::ranges::any_of(components, IsPrepared);
    const auto isReady = [](const GComp* c) { return IsPrepared(c) || IsEmptyCloud(c); };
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

// For the largest component. Meshes that are only searched have no points, and don't count.
double AccuracyFor(const std::vector<BestFitComponent>& records) {
    double size = 0.0;
    GPointDouble place;
    for (const BestFitComponent& record : records) {
        if (record.m_PointCount == 0) continue;
        size = std::max(size, record.m_pCloud->GetMaxDimension());
        place = record.Placement() * record.m_pCloud->GetUpperPoint();
    }
    return Math::Utility::AccuracyWithin(size, place);
}

// Fits one component onto the first, and tells whether there was any pair.
bool FitOnFirst(BestFitContext& context, BestFitComponent& component, bool isReference, Thermometer* progress) {
    BestFitComponent& first = context.m_Records[0];
    BestFitComponent &moving = isReference ? first : component, &reference = isReference ? component : first;
    moving.m_Statistics = {};
    const bool isPaired = IterateGroupOnGroup(context, BestFitGroup(moving), BestFitGroup(reference), progress);
    component.m_Statistics = moving.m_Statistics;
    return isPaired;
}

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
        isPaired &= FitOnFirst(context, records[k], isBetterReference[k], &share);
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
    assert(std::ranges::all_of(sampled, [](const GComp* c) { return !c || IsPrepared(c) || IsEmptyCloud(c); }));

    settings.m_pThermometer = progress.Next();
    BestFitContext context{settings};
    for (std::size_t k = 0; k < components.size(); ++k)
        context.m_Records.emplace_back(*components[k], k, placements[k]);
    context.m_Accuracy = AccuracyFor(context.m_Records);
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
    const BestFitSettings settings{.m_MaxDistance = std::abs(iMaxDistance),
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
