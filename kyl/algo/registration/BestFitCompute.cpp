// The driver of the best fit: it checks the input, prepares the components, and runs one of the two iterations.
//
// Of two components, the one with the better known surface is searched: a mesh before a cloud, a cloud before a
// polyline, unless its points only run along a curve. If that is the second one, the two change places, and the motion
// found is turned round at the end. A cloud that reaches far beyond its mesh is cut down first, or too few of its
// samples would fall on the mesh.
#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/algo/registration/BestFitRecords_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Registration {

using Approximation::MatrixFit;
using Data::GComp;
using Mode = MatrixFit::BestFitMode;

namespace {

bool IsPolyline(const GComp* component) { return KindOf(component) == ComponentKind::Polyline; }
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
std::unique_ptr<GCloud> PartNearMesh(const GCloud& cloud, const GPolyhedron& mesh, const Matrix3x4& meshToCloud,
                                     double maxDistance) {
    GPointDouble low, high;
    if (mesh.GetBoundingBox(low, high, 0, meshToCloud == Matrix3x4() ? nullptr : &meshToCloud) != 0) return nullptr;
    const GPointDouble cloudLow = cloud.GetLowerPoint(), cloudHigh = cloud.GetUpperPoint();
    const auto coversLittle = [&](std::size_t axis) {
        const double overlap = std::min(high[axis], cloudHigh[axis]) - std::max(low[axis], cloudLow[axis]);
        return overlap > 0.0 && overlap < 0.5 * (cloudHigh[axis] - cloudLow[axis]);
    };
    if (!coversLittle(0) && !coversLittle(1) && !coversLittle(2)) return nullptr;

    const GVector3 margin = (high - low).Normalized() * (5.0 * maxDistance);  // room for the fit to move the cloud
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
bool IsCurveBesidePolyline(const ComponentTable& components) {
    if (components.size() != 2 || std::ranges::none_of(components, IsPolyline)) return false;
    const auto* const first = dynamic_cast<const GCloud*>(components[0]);
    const auto* const cloud = first ? first : dynamic_cast<const GCloud*>(components[1]);
    return cloud && RunsAlongCurve(*cloud);
}

// The scale takes a pass over all points, and is 0 when nothing asks for it.
double ScaleIfNeeded(const ComponentTable& components, const std::vector<Matrix3x4>& placements,
                     const BestFitSettings& settings, Thermometer* progress) {
    bool isNeeded = settings.m_MaxDistance == 0.0;
    for (std::size_t i = 0; i < components.size(); ++i) isNeeded |= IsSampledMesh(components, i, settings.m_Mode);
    return isNeeded ? MeasureScale(components, placements, progress) : 0.0;
}

bool IterateEachOnFirst(BestFitContext& context) {
    std::vector<BestFitComponent>& records = context.m_Records;
    bool isPaired = true;
    for (std::size_t k = 1; k < records.size(); ++k) {
        Thermometer share(1.0 / double(records.size() - 1), context.m_pThermometer);
        isPaired &= IterateGroupOnGroup(context, BestFitGroup(records[k]), BestFitGroup(records[0]), &share);
    }
    return isPaired;
}

}  // namespace

BestFitOutcome FitComponents(ComponentTable components, std::vector<Matrix3x4>& placements, BestFitSettings settings,
                             bool arePrepared) {
    std::vector<Matrix3x4> starts = placements;
    const bool isSwapped = IsBetterReferenceSecond(components) != IsCurveBesidePolyline(components);
    if (isSwapped) {
        std::swap(components[0], components[1]);
        std::swap(starts[0], starts[1]);
    }
    std::unique_ptr<GCloud> part;
    if (KindOf(components[0]) == ComponentKind::Mesh && KindOf(components[1]) == ComponentKind::Cloud) {
        part = PartNearMesh(static_cast<const GCloud&>(*components[1]), static_cast<const GPolyhedron&>(*components[0]),
                            starts[1].Inverse() * starts[0], settings.m_MaxDistance);
        if (part) components[1] = part.get();
    }

    ProgressStages progress(settings.m_pThermometer, {1, 1, 8});
    const Releaser releaser(components);
    const double scale = arePrepared ? 0.0 : ScaleIfNeeded(components, starts, settings, progress.Next());
    if (!arePrepared) {
        if (settings.m_MaxDistance == 0.0) settings.m_MaxDistance = scale;
        settings.m_MaxDistance += std::abs(settings.m_Offset);
    }
    ComponentTable sampled = components;
    if (!arePrepared && settings.m_Mode != Mode::AllTogether && KindOf(components[0]) == ComponentKind::Cloud)
        sampled[0] = nullptr;  // its points are only searched, and that needs no octree
    InitComponents(sampled, settings.m_MaxDistance, scale, settings.m_Mode, progress.Next());

    settings.m_pThermometer = progress.Next();
    BestFitContext context{settings};
    for (std::size_t k = 0; k < components.size(); ++k) context.m_Records.emplace_back(*components[k], k, starts[k]);
    for (BestFitComponent& record : context.m_Records)
        if (record.m_Index == 0 || settings.m_Mode == Mode::AllTogether) record.PrepareSearch();
    BestFitOutcome outcome;
    outcome.IsPaired =
        settings.m_Mode == Mode::AllTogether ? IterateAllComponents(context) : IterateEachOnFirst(context);

    for (const BestFitComponent& record : context.m_Records) {
        outcome.Statistics.push_back(record.m_Statistics);
        if (!isSwapped) placements[record.m_Index] = record.Placement();
    }
    if (isSwapped && outcome.IsPaired)
        placements[1] = placements[0] * context.m_Records[1].InversePlacement() * placements[1];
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
    const BestFitSettings settings{.m_MaxDistance = std::abs(iMaxDistance),
                                   .m_Offset = iOffset,
                                   .m_Mode = isModeOfItsOwn ? iMode : BestFitMode::EachOnFirst,
                                   .m_Precision = iPrecision,
                                   .m_pThermometer = iThermometer,
                                   .m_IgnoreOrientation = (iOptions & BestFitOption::IgnoreOrientation) != 0,
                                   .m_Freedoms = iFreedoms,
                                   .m_pCentre = iCentre,
                                   .m_pAxis = iAxis};
    if (!IsValidInput(iComponents, ioMatrices, settings)) return BestFitResult::InvalidInput;

    if (ioMatrices.empty()) AddIdentities(ioMatrices, n);
    std::vector<Matrix3x4> placements;
    for (const Matrix3x4* const matrix : ioMatrices) placements.push_back(*matrix);
    const BestFitOutcome outcome =
        FitComponents(iComponents, placements, settings, std::ranges::any_of(iComponents, IsPrepared));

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
