// Region growing. The patch is a clone of the cloud, and a copy of the cloud's octree lists all other points. Each step
// walks that octree for what lies on the shape and near the patch, fits the shape anew, and hands back the points that
// it has left behind. So a step costs as much as the patch, however large the cloud is.
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "kyl/algo/extraction/shape/SeedNeighbourhood.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/fit/Fitting_internal.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/shape/SelPrcExtractPlane.h"
#include "kyl/partition/selection/shape/SelPrcSurfaceOfSphereWithTolerance.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Cloud {

using namespace Partition::Selection;
using Fit::Deviations;
using General::ThermProgress;
using Partition::Octree3D::VoxBaseMulti;

namespace {

constexpr int ProgressSteps = 42;  // about as many as a search of the seeds and a growth take

class Patch {
public:
    // The neighbourhood of the seeds.
    Patch(GCloud& cloud, const Collection::TableSimpleOf<GPointDouble>& seeds, Thermometer* gauge)
        : Points(cloud), m_Cloud(cloud), m_Progress(gauge, ProgressSteps) {
        Points.AutoCompacts = false;  // it must stay a clone
        for (const GPointDouble* const seed : seeds) {
            if (seed && seed->IsValid()) m_Seeds.push_back(*seed);
        }
        SeedRadius = Algo::Extraction::SelectSeedNeighbourhood(Handle(), m_Seeds, Points, &m_Progress);
        Reach = Algo::Extraction::ReachFromSeeds(Handle(), m_Seeds, SeedRadius);
    }

    GCloud Points;
    double SeedRadius = 0.0, Reach = 0.0;

    const std::vector<GPointDouble>& GetSeeds() const { return m_Seeds; }
    PointCloud Handle() const { return {&m_Cloud, Conversion::DontTakeOwnership()}; }
    void Advance() { m_Progress.Progress(m_Progress.GetStep(), ProgressMode::Increment); }

    // Before the growth: takes another neighbourhood. Returns the average of that of the last seed that has one.
    GPointDouble SelectAroundSeeds(double radius) {
        GPointDouble average;
        Points.ResetBits(false);
        for (const GPointDouble& seed : m_Seeds) m_Cloud.GetPointAvr(seed, radius, average, &Points);
        return average;
    }

    std::vector<GPointDouble> GetPlaces() const {
        std::vector<GPointDouble> places;
        for (const GPointDouble& p : CloudRange(Points, Component::Coordinate())) places.push_back(p);
        return places;
    }

    VoxBaseMulti& ListOthers() {
        Points.OptimStructEnable(GCloud::WaitMode::Wait, nullptr, nullptr);
        m_Others.emplace(*m_Cloud.GetOctree(true));
        for (CloudCursor cursor(Points, 0); !cursor.IsAtEnd(); cursor.Increment()) {
            const PointInfo point = InCloud({cursor.GetSubsetIndex(), cursor.GetPosition()});
            m_Others->Remove(point.Point, *point.Subset, false);
        }
        return *m_Others;
    }

    // The procedure adds points to the patch; those that it selects leave the others here. False when there is none.
    template <class Procedure>
    bool Grow(Procedure& procedure) {
        const std::size_t before = Points.GetNumber();
        SelectedList joined;
        if (m_Others->GetRoot()) {
            const VoxOcExplo3D root{m_Others->rootSide, 0.0, m_Others->rootCentre, m_Others->GetRoot()};
            Select(root, procedure, {.Selected = &joined});
        }
        m_Others->DeleteRemovedVoxels();
        for (const SelectedComp& point : joined)
            m_Others->Remove(static_cast<const GPointSimple*>(point.m_Comp), *point.m_Subset, false);
        Advance();
        return Points.GetNumber() > before;
    }

    // Hands back the points that may not stay, and tells whether there were any.
    template <class Stays>
    bool Prune(const Stays& stays) {
        std::vector<Place> leaving;
        const CloudRange points(Points, Component::Coordinate());
        for (auto p = points.begin(), end = points.end(); p != end; ++p) {
            if (!stays(*p)) leaving.push_back({p.GetCursor().GetSubsetIndex(), p.GetCursor().GetPosition()});
        }
        for (const Place& place : leaving) {
            const PointInfo point = InCloud(place);
            GCloudSubset& subset = *Points.GetSubsets()[place.Subset];
            Points.RemovePointFromOctree(point.Point, subset);
            subset.SetBit(place.Position, false);
            GPointSimple* representative = nullptr;
            m_Others->Insert(point, Partition::Octree3D::InsertAlways, representative);
        }
        Advance();
        return !leaving.empty();
    }

    // The last use of the patch. Either output may be null, or the cloud itself.
    template <class DeviationOf>
    Deviations Deliver(const DeviationOf& deviationOf, PointCloud* extracted, PointCloud* remaining) {
        m_Others.reset();
        Points.OptimStructDisable();
        Deviations deviations;
        for (const GPointDouble& p : CloudRange(Points, Component::Coordinate())) deviations.Add(deviationOf(p));
        GCloud rest;
        if (remaining) rest = m_Cloud, rest -= Points;
        if (extracted) {
            SetValueType(Points, GCloud::FloatValue);
            const Component::WriteExtraData<ExtraData::CloudInspectionExtraData> values;
            for (auto&& [p, value] : CloudRange(Points, Component::Coordinate(), values))
                value.SetValueFloat(float(deviationOf(p)));
            if (deviations.Count > 0.0)
                Points.SetValMin(float(deviations.Lowest)), Points.SetValMax(float(deviations.Highest));
            HandOver(Points, extracted->Convert());
        }
        if (remaining) HandOver(rest, remaining->Convert());
        return deviations;
    }

private:
    struct Place {
        std::uint32_t Subset;
        std::uint64_t Position;
    };

    PointInfo InCloud(const Place& place) const {
        GCloudSubset* const subset = m_Cloud.GetSubsets()[place.Subset];
        return {&subset->GetData().GetPoints()[place.Position], subset, std::uint32_t(place.Position)};
    }
    static void HandOver(GCloud& from, GCloud& to) {
        from.AutoCompacts = to.AutoCompacts;
        GCloud::Swap(from, to);
        to.AutoCompact();
    }

    GCloud& m_Cloud;
    ThermProgress m_Progress;
    std::vector<GPointDouble> m_Seeds;
    std::optional<VoxBaseMulti> m_Others;
};

}  // namespace

int GCloud::ExtractPlane(double tolerance, const Collection::TableSimpleOf<GPointDouble>& seeds, unsigned flags,
                         GPointDouble& point, GVector3& normal, double& maxDeviation, double& rmsDeviation,
                         PointCloud* extracted, Line::Multiline* outline, Thermometer* progress, char*,
                         PointCloud* remaining, double minCosine) try {
    constexpr int MostSteps = 30;              // of fitting and gathering; end those that creep on
    constexpr double WidestSeedRadius = 0.64;  // of the cloud's size: the last doubling of a hundredth that is below it
    if (GetNumber() < 3 || seeds.empty()) return ExtractResult::Failed;
    const StepsInMemory steps;
    tolerance = ToleranceOrAccuracy(tolerance);

    Patch patch(*this, seeds, progress);
    const GPointDouble atSeeds =
        patch.SelectAroundSeeds(std::min(patch.SeedRadius, WidestSeedRadius * GetMaxDimension()));
    if (patch.Points.GetNumber() == 0) return ExtractResult::FarFromSeeds;

    GPointDouble onPlane = point;
    GVector3 across = normal;
    Line::Multiline drawing;
    const auto fit = [&] {
        return BestPlaneOf(patch.Points, onPlane, across, {.Flags = flags, .Drawing = &drawing}) == 0 &&
               across.IsValid();
    };
    const auto heightOf = [&](const GPointDouble& p) { return Dot(p - onPlane, across); };
    const auto stays = [&](const GPointDouble& p) { return std::abs(float(heightOf(p))) <= tolerance; };
    if (!fit()) return ExtractResult::Failed;
    patch.Advance();

    VoxBaseMulti& others = patch.ListOthers();
    GVector3 backToSeeds;
    for (int step = 0; step < MostSteps; ++step) {
        SelPrcExtractPlane slab(*this, &others, onPlane, across, tolerance, patch.Reach, &patch.Points, minCosine);
        if (!patch.Grow(slab)) break;
        if (!fit()) return ExtractResult::Failed;
        if (const double drift = heightOf(atSeeds); std::abs(drift) > tolerance) {
            // The plane has followed a bend. Its point goes back until the seeds lie at the tolerance.
            if (!(flags & PlaneFit::KeepPoint))
                backToSeeds = across * (drift - std::copysign(1.000000001 * tolerance, drift));
            break;
        }
        patch.Prune(stays);
    }
    patch.Prune(stays);

    if (Dot(across, Algo::CloudToolbox::GetAverageScanningDirection(patch.Handle())) < 0.0) across = -across;
    const Thermometer delivery(1.0, ThermoShare::OfRest, progress);
    steps.ThrowIfOneFailed();
    const Deviations deviations = patch.Deliver(heightOf, extracted, remaining);
    point = onPlane + backToSeeds, normal = across;
    maxDeviation = deviations.Largest(), rmsDeviation = deviations.Rms();
    if (backToSeeds.IsValid()) drawing.InsertBack(point, 0.0);
    if (outline) outline->Convert() = drawing.Convert();
    return deviations.Count < 3.0 ? ExtractResult::Failed : ExtractResult::Done;
} catch (...) {
    HandleException();
    return ExtractResult::Failed;
}

int GCloud::ExtractSphere(double tolerance, const Collection::TableSimpleOf<GPointDouble>& seeds, unsigned flags,
                          GPointDouble& centre, double& radius, double& maxDeviation, double& rmsDeviation,
                          PointCloud* extracted, Line::Multiline* drawing, Thermometer* progress, char*,
                          PointCloud* remaining) try {
    // Of fitting and gathering; each of the patch around the seeds makes it twice as wide.
    constexpr int MostSteps = 10, MostWidenings = 5;
    if (GetNumber() < 4 || seeds.empty()) return ExtractResult::Failed;
    const StepsInMemory steps;
    tolerance = ToleranceOrAccuracy(tolerance);

    Patch patch(*this, seeds, progress);
    GPointDouble middle = centre;
    double size = radius, largest = 0.0, rms = 0.0;
    Line::Multiline drawn;
    const auto fit = [&] {
        return BestSphereOf(patch.Points, middle, size,
                            {.Flags = flags,
                             .Drawing = drawing ? &drawn : nullptr,
                             .MaxDeviation = &largest,
                             .RmsDeviation = &rms}) == 0;
    };
    const auto deviationOf = [&](const GPointDouble& p) { return (p - middle).Length() - size; };
    const auto stays = [&](const GPointDouble& p) { return std::abs(deviationOf(p)) <= tolerance; };

    // A hundred points of a dense scan bend less than their noise. More of them will do, unless they reach other
    // things.
    int widenings = 0;
    while (!fit()) {
        if (++widenings > MostWidenings) return ExtractResult::Failed;
        patch.SelectAroundSeeds(std::ldexp(patch.SeedRadius, widenings));
    }
    if (widenings > 0 && !(rms < tolerance)) return ExtractResult::Failed;
    patch.Advance();

    const std::vector<GPointDouble> start = patch.GetPlaces();
    patch.ListOthers();
    for (int step = 0; step < MostSteps; ++step) {
        SelPrcSurfaceOfSphereWithTolerance shell(size, middle, tolerance, *this, patch.Reach, &patch.Points);
        if (!patch.Grow(shell)) break;
        if (!fit()) return ExtractResult::Failed;
        patch.Prune(stays);
    }
    while (patch.Prune([&](const GPointDouble& p) { return std::abs(deviationOf(p)) < tolerance; })) {
        if (!fit()) return ExtractResult::Failed;
    }
    if (patch.Points.GetNumber() < 4) return ExtractResult::Failed;
    // A ball that was fitted to several things at once grows somewhere else, or past what was picked. Noise may leave
    // the picked point a little beyond the tolerance.
    constexpr double WidestMiss = 2.0;  // tolerances
    const auto passesThrough = [&](const GPointDouble& seed) {
        const GPointDouble& nearest =
            *std::ranges::min_element(start, {}, [&](const GPointDouble& p) { return (p - seed).SquareLength(); });
        return std::abs(deviationOf(nearest)) <= WidestMiss * tolerance;
    };
    if (2 * std::ranges::count_if(start, stays) <= std::ssize(start) ||
        std::ranges::none_of(patch.GetSeeds(), passesThrough))
        return ExtractResult::Failed;

    const Thermometer delivery(1.0, ThermoShare::OfRest, progress);
    steps.ThrowIfOneFailed();
    const Deviations deviations = patch.Deliver(deviationOf, extracted, remaining);
    centre = middle, radius = size;
    maxDeviation = deviations.Largest(), rmsDeviation = deviations.Rms();
    if (drawing) drawing->Convert() = drawn.Convert();
    return ExtractResult::Done;
} catch (...) {
    HandleException();
    return ExtractResult::Failed;
}

}  // namespace kyl::Data::Cloud
