// Filters for scans. Each of them marks the points, on all cores, and then makes clones of the cloud with the points of
// either mark: they share the stored points.
#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>

#include "kyl/algo/filter/GCloudCleaning_internal.h"
#include "kyl/algo/inspection/CompareCloud_internal.h"
#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/filter/CloudNormals_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/feature/GFeature.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Cloud {

using ExtraData::CloudInspectionExtraData;
using ExtraData::CloudProjDirExtraData;
using ExtraData::CloudScoreExtraData;
using General::GetFactoryTypeId;
using Partition::Octree3D::VoxBaseMulti;
using Partition::Octree3D::VoxOctree3D;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

using Marks = std::vector<std::uint8_t>;  // of points that follow each other, by point index

constexpr std::size_t Grain = 2048;  // points for each task, so that its work outweighs its start

// Limits are compared as cosines, which fall as angles grow: at most 60 degrees apart means a
// cosine of at least 0.5.
double CosineOf(double degrees) { return std::cos(degrees * Degree); }

// The marked points, as a clone.
GCloud Pick(const GCloud& cloud, std::size_t first, const Marks& marks, std::uint8_t mark) {
    // One table for each subset, with a bit for each of its stored points, as the cursor's
    // positions count those. Bits start switched off, so points outside the marked range are never
    // picked, whatever the mark.
    std::vector<Collection::LightTableOfBit> bits;
    for (const GCloudSubset* const subset : cloud.GetSubsets()) bits.emplace_back(subset->GetTotalNumber());
    // Mark 0 belongs to point `first`. The cursor has to advance for each mark, matching or not,
    // or the later marks would fall on the wrong points.
    CloudCursor cursor(cloud, first);
    for (const std::uint8_t own : marks) {
        if (own == mark) bits[cursor.GetSubsetIndex()].SetBit(cursor.GetPosition(), true);
        cursor.Increment();
    }
    const std::unique_ptr<GCloud> picked(cloud.GetClone());
    // The tables go to the clone, so the given cloud keeps its points. This relies on the clone
    // having its subsets in the same order.
    for (std::size_t s = 0; s < bits.size(); ++s) picked->GetSubsets()[s]->ApplyBooleanSet(bits[s]);
    return std::move(*picked);
}

// The outputs may be null, or the cloud itself.
void Split(const GCloud& cloud, const Marks& marks, GCloud* selected, GCloud* rejected) {
    // Both clones are made before either output is written. If `selected` is the cloud itself,
    // writing it first would leave only selected points to pick the rejected ones from.
    GCloud in = selected ? Pick(cloud, 0, marks, 1) : GCloud(), out = rejected ? Pick(cloud, 0, marks, 0) : GCloud();
    for (auto& [output, picked] : {std::pair(selected, &in), std::pair(rejected, &out)}) {
        if (!output) continue;
        *output = std::move(*picked);
        output->AutoCompact();
    }
}

// All points, if they are to be selected, else none.
void SplitWhole(const GCloud& cloud, bool isSelected, GCloud* selected, GCloud* rejected) {
    // The flag becomes the mark of each point, 1 or 0. The other output, if given, receives a
    // clone without points.
    Split(cloud, Marks(cloud.GetNumber(), isSelected), selected, rejected);
}

}  // namespace

// ---- By the normals of the surface

int GCloud::CleanWithLocalNormal(double angle, GCloud* selected, GCloud* rejected, Thermometer* progress) const {
    // Returns 0 after success and 1 after a failure or without outputs; missing directions have a
    // code of their own.
    if (!selected && !rejected) return 1;
    if (!IsScanningDirectionDefinedOnAllPoints()) return CleanResult::NoScanningDirections;
    try {
        // Outside of 0 to 90 degrees nothing is measured: from 90 on all points are selected, even
        // those without a valid normal, and from 0 down none.
        if (angle <= 0.0 || angle >= 90.0) {
            SplitWhole(*this, angle >= 90.0, selected, rejected);
            return 0;
        }
        // Has to exist before the first step whose failure it reports. It is asked before the
        // outputs are written, so that they stay as they were.
        const StepsInMemory steps;
        // The method is const, so the normals go into a copy. The outputs are picked from that
        // copy too.
        GCloud measured(*this);
        General::Thermometer estimating(0.5, progress), judging(0.5, progress);
        EstimateNormals(measured, &estimating);

        // One byte for each point, not one bit: threads write neighbouring marks at the same time,
        // which is no race between separate bytes.
        Marks marks(GetNumber());
        const auto judge = [&, minCosine = CosineOf(angle)](const auto& chunk) {
            std::size_t i = *chunk.begin();
            for (auto&& [scanner, estimated] :
                 CloudRange(std::as_const(measured), i, *chunk.end(), Component::CloudScanningInfo(),
                            Component::EstimatedNormal())) {
                // The sign counts, so a normal that points away from the scanner is rejected. With
                // an angle of 60 the least cosine is 0.5: a normal 50 degrees off has 0.64 and
                // passes, one 120 degrees off has -0.5 and doesn't. An invalid normal or direction
                // rejects the point.
                const GVector3 &direction = scanner.GetScanningDirection(), normal = estimated.Value(true);
                marks[i++] = direction.IsValid() && normal.IsValid() && Dot(normal, direction) >= minCosine;
            }
        };
        TBBHelper::ParallelForRange(Multithread::Indices<std::size_t>(0, marks.size(), Grain), judge, &judging);
        steps.ThrowIfOneFailed();  // a normal that is missing rejects its point
        Split(measured, marks, selected, rejected);
        return 0;
    } catch (...) {
        HandleException();
        return 1;
    }
}

// ---- By the way to a reference object

std::vector<std::uint8_t> MarkAlignedPoints(const GCloud& compared, const OrientationLimits& limits,
                                            General::Thermometer* progress) {
    Marks marks(compared.GetNumber());
    const auto judge = [&](const auto& chunk) {
        std::size_t i = *chunk.begin();
        const CloudRange points(compared, i, *chunk.end(), Component::ReadExtraData<CloudProjDirExtraData>(),
                                Component::ReadExtraData<CloudInspectionExtraData>(), Component::CloudScanningInfo(),
                                Component::EstimatedNormal());
        // Runs on the iterator itself, as the cursor behind it gives the matrix of the point's
        // subset.
        for (auto point = points.begin(); i < *chunk.end(); ++point, ++i) {
            auto&& [stored, distance, scanner, estimated] = *point;
            // The comparison stores the way in the frame of the subset. Only the linear part of
            // the matrix is applied, since a direction must not be shifted.
            const GVector3 way = point.GetCursor().GetMatrix().Linear() * GVector3(GPointDouble(stored));
            GVector3 own = limits.UseNormals ? estimated.Value(true) : scanner.GetAttributeScanningDirection();
            // The second choice, for points without a valid direction as an attribute. Normals
            // have no such substitute.
            if (!limits.UseNormals && !own.IsValid()) own = scanner.GetScanningDirection();
            // Either way, a cosine of -0.8 counts as 0.8, so that opposite directions are as good
            // as equal ones.
            const double cosine = limits.EitherWay ? std::abs(Dot(own, way)) : Dot(own, way);
            // A limit of 0 or less means none. Distances carry a sign, which tells the side and
            // not how far the point is.
            const bool isNear = !(limits.MaxDistance > 0.0) || std::abs(distance.GetValueFloat()) <= limits.MaxDistance;
            // The last condition keeps out ways of no length. Their cosine is 0, which would pass
            // for angles above 90 degrees: at 120 the least cosine is -0.5.
            marks[i] = own.IsValid() && cosine > limits.MinCosine && isNear && way.SquareLength() > 0.1;
        }
    };
    TBBHelper::ParallelForRange(Multithread::Indices<std::size_t>(0, marks.size(), Grain), judge, progress);
    return marks;
}

// Compares the cloud with the object, marks the points whose own direction agrees with their way
// to it, and splits this cloud by the marks. Returns 0 after success, 1 after a failure or without
// outputs, and else a CleanResult.
int GCloud::CleanWithObjectOrientation(GComp& object, GCloud* selected, GCloud* rejected, int flags, double angle,
                                       double maxDistance, Thermometer* progress) {
    const bool useNormals = flags & OrientationFlag::UseNormals, limitsMatches = flags & OrientationFlag::LimitMatches,
               useBorders = flags & OrientationFlag::UseBorders;
    // Null for objects that aren't features; these skip the check of the type.
    const auto* const feature = dynamic_cast<const Feature::GFeature*>(&object);
    if (feature) {
        using Feature::GFeatureType;
        const auto hasSurface = {GFeatureType::Plane, GFeatureType::Sphere, GFeatureType::Cylinder, GFeatureType::Cone};
        if (std::find(hasSurface.begin(), hasSurface.end(), feature->Type) == hasSurface.end())
            return CleanResult::NoSurface;
    }
    if (!selected && !rejected) return 1;
    const bool hasDirections = IsScanningDirectionDefinedOnAllPoints();
    // With scanning directions the sign of a cosine has a meaning, and angles run up to 180.
    // Without them both ways count as equal, so no angle exceeds 90 and a limit of 90 admits all
    // points.
    const double greatestAngle = hasDirections ? 180.0 : 90.0;
    const bool compacts = std::exchange(AutoCompacts, false);  // so that the comparison has the same points
    int result = 0;
    try {
        if (angle >= greatestAngle) {
            SplitWhole(*this, true, selected, rejected);
        } else if (!useNormals && !hasDirections) {
            result = CleanResult::NoScanningDirections;
        } else {
            const StepsInMemory steps;
            // Negative angles count as 0, since the cosine would otherwise treat -30 like 30.
            const double minCosine = CosineOf(std::max(angle, 0.0));
            // The comparison looks farther than the limit, which MarkAlignedPoints then applies
            // exactly. With a limit of 10 it reaches 15: a point at 12 may still get a distance,
            // but is rejected. Without a limit the reach is practically endless.
            const double reach = maxDistance > 0.0 ? 1.5 * maxDistance : 1e19;
            // A thin sheet has a side that faces the scanner behind the nearest one. A feature has no other side.
            const int mask = GCompHelper::ProjMask_StoreProjDir |
                             (useBorders ? 0 : GCompHelper::ProjMask_ExcludeBorders) |
                             (limitsMatches && !useNormals && !feature ? GCompHelper::ProjMask_UseMaxCos : 0);
            // Less than the cosine of two unit vectors can be, so it excludes no match.
            constexpr double AnyCosine = -2.0;
            General::Thermometer comparing(0.5, progress), estimating(0.3, progress), judging(0.2, progress);
            const std::unique_ptr<GComp> comparison =
                CompareCloud(object, *this,
                             {.MaximumDistance = reach,
                              .Mask = mask,
                              .Mode = GCompHelper::CompareMode_OnCompared,
                              .Progress = &comparing,
                              .LeastCosine = limitsMatches && !useNormals ? minCosine : AnyCosine});
            auto* const compared = dynamic_cast<GCloud*>(comparison.get());
            // Marks are made by index in the compared cloud and applied by index to this one. That
            // holds only while both have the same points in the same order; otherwise the outputs
            // stay untouched.
            if (compared && IsClone(*this, *compared, true) && compared->GetNumber() == GetNumber()) {
                if (useNormals) compared->ComputePointNormals(0.0, NormalsFlag::KeepKnown, &estimating);
                // Without scanning directions nothing tells which side a normal should point to,
                // hence EitherWay.
                const OrientationLimits limits{minCosine, maxDistance, useNormals, !hasDirections};
                const Marks marks = MarkAlignedPoints(*compared, limits, &judging);
                steps.ThrowIfOneFailed();
                // Picks from this cloud, so the outputs don't carry what the comparison stored
                // with its points.
                Split(*this, marks, selected, rejected);
            } else {
                result = 1;
            }
        }
    } catch (...) {
        HandleException();
        result = 1;
    }
    // Reached after success and after an exception alike. A return between the exchange above and
    // this line would leave compaction switched off.
    AutoCompacts = compacts;
    return result;
}

// ---- By the normals of voxels

namespace {

// Points per unit of area, in the leaves of the level with the most points.
double FindUsualDensity(const VoxBaseMulti& octree) {
    // One entry for each level, from the root at 0 down to the depth itself.
    std::vector<std::uint32_t> points(octree.depth + 1u), leaves(octree.depth + 1u);
    octree.ComputeDistribution(nullptr, 0, points.data(), leaves.data(), 0);
    // Of levels with equally many points, the first one, with the largest leaves, is taken.
    const auto level = std::max_element(points.begin(), points.end()) - points.begin();
    // Each level halves the side: a root of 8 has leaves of side 1 at level 3. If 200 of them hold
    // 600 points, the density is 600 / 200 / 1 = 3.
    const double side = std::ldexp(octree.rootSide, -int(level));
    const auto i = std::size_t(level);
    // A surface crosses a leaf in an area of about its side squared, hence the square and not the
    // cube. Without leaves or extent the density is 0, which avoids a division by 0.
    return leaves[i] == 0 || side == 0.0 ? 0.0 : double(points[i]) / leaves[i] / (side * side);
}

}  // namespace

// Judges the points from `first` up to, but not including, `end`. A mark of 1 means that a point
// is to go. Scores, removal and the output are separate choices, and all of them wait until every
// point is judged.
int GCloud::FilterWithScanDir(double angle, int flags, unsigned first, unsigned end, GCloud* removed,
                              Thermometer* progress) {
    const bool needsDirection = flags & ScanFilterFlag::NeedsDirection,
               needsNormal = flags & ScanFilterFlag::NeedsNormal, removes = flags & ScanFilterFlag::Remove,
               scores = flags & ScanFilterFlag::Score, fromPosition = flags & ScanFilterFlag::FromPosition,
               weighsDensity = flags & ScanFilterFlag::WeighDensity;
    constexpr double WithoutDirection = -1.0, WithoutNormal = -2.0;  // as scores
    // An `end` of 0 stands for the end of the cloud, and a greater one than the cloud has is cut.
    // A range that starts beyond the cloud is therefore empty.
    const auto last = std::min(end == 0 ? GetNumber() : std::size_t(end), GetNumber());
    if (last <= first) return ScanFilterResult::EmptyRange;
    try {
        const StepsInMemory steps;
        VoxBaseMulti& octree = *GetOctree(true);
        // The threads may only read normals, so all must be known before.
        if (last - first > GetNumber() / 8) {
            // For more than an eighth of the points, all voxels get their normals at once: of a
            // million points, a range of 200,000 exceeds 125,000. Smaller ranges ask for the
            // voxels of their own points only.
            octree.NormalCompute(VoxBaseMulti::NormalMode::Representative);
        } else {
            GVector3 normal;
            for (const PointInfo& p : CloudRange(std::as_const(*this), first, last, Component::CloudPointInfo())) {
                // Called so that the octree knows the normal afterwards; the result itself isn't
                // used.
                GetEstimatedNormalType0or1(p.Subset->GetMatrix(), p.Point, &octree, 0, normal, nullptr);
            }
        }
        double density = 0.0;
        if (weighsDensity) {
            density = FindUsualDensity(octree);
            // Has to come before the judging, which compares the score of each voxel with the
            // usual density.
            octree.ComputeFilteringScore(nullptr, {}, 0.0, 0);
        }

        // Counted from the start of the range, so mark 0 belongs to point `first`. Pick gets the
        // same offset below.
        Marks marks(last - first);
        std::vector<double> results(scores ? marks.size() : 0);
        const auto judge = [&, minCosine = CosineOf(angle)](const auto& chunk) {
            std::size_t i = *chunk.begin();
            for (auto&& [info, world, scanner] :
                 CloudRange(std::as_const(*this), first + i, first + *chunk.end(), Component::CloudPointInfo(),
                            Component::Coordinate(), Component::CloudScanningInfo())) {
                const std::optional<VoxelNormal> voxel = GetKnownVoxelNormal(octree, info);
                // With densities, a normal among few points isn't trusted, and one among many is.
                const bool isMeasured = voxel && voxel->IsReliable;
                // With a usual density of 8, a reliable normal needs a score of at least 2, and an
                // unreliable one more than 8. Without densities, only reliability counts.
                const bool hasNormal =
                    voxel && (!weighsDensity ? isMeasured
                                             : voxel->Score >= density / 4.0 && (isMeasured || voxel->Score > density));
                const bool usePosition = fromPosition && scanner.GetScannerPosition().IsValid();
                // Runs from the point to the scanner. Where no valid position is known, the
                // direction stored as an attribute takes its place.
                const GVector3 direction = usePosition ? (scanner.GetScannerPosition() - world).Normalized()
                                                       : scanner.GetAttributeScanningDirection();
                const bool hasDirection = usePosition || direction.IsValid();

                // What can't be judged stays, unless the flags say otherwise.
                const double cosine = voxel && hasDirection ? Dot(voxel->Normal, direction) : 1.0;
                // NeedsNormal asks for a reliable normal even where a dense voxel would make up
                // for it. Where the voxel or the direction is missing, the cosine is 1 and can't
                // fall below the limit. An unreliable normal still takes part in the last
                // comparison.
                marks[i] = (needsNormal && !(isMeasured && hasNormal)) || (needsDirection && !hasDirection) ||
                           cosine < minCosine;
                // A missing direction goes before a missing normal, so a point that lacks both
                // gets -1.
                if (scores) results[i] = !hasDirection ? WithoutDirection : !hasNormal ? WithoutNormal : cosine;
                ++i;
            }
        };
        TBBHelper::ParallelForRange(Multithread::Indices<std::size_t>(0, marks.size(), Grain), judge, progress);
        steps.ThrowIfOneFailed();

        // Scores are written before points are removed, as the removal would shift the indices of
        // the range.
        if (scores) {
            const CloudRange written(*this, first, last, Component::WriteExtraData<CloudScoreExtraData>());
            auto result = results.begin();
            for (double& score : written) score = *result++;
        }
        if (removes || removed) {
            // Picked once, before the removal, since the marks fit only the cloud as it was
            // judged.
            const GCloud picked = Pick(*this, first, marks, 1);
            if (removes) *this -= picked;
            // Adds to what the output already holds. Without the Remove flag, this cloud keeps
            // these points too.
            if (removed) *removed += picked;
        }
        return ScanFilterResult::Done;
    } catch (...) {
        HandleException();
        return ScanFilterResult::Failed;
    }
}

// ---- By the number of points around

namespace {

// Stops counting above the limit.
int CountWithin(const VoxOctree3D& node, const Partition::Cell<3>& cell, const GPointDouble& centre,
                double squareRadius, int limit) {
    // Skips a whole branch when even the nearest place of its cube is out of reach. A quarter is a
    // fourth of the side, so twice that is half the side.
    if (Partition::Selection::SquareDistPtCube(centre, 2.0 * cell.Quarter, cell.Centre) > squareRadius) return 0;
    int count = 0;
    if (node.IsInternal()) {
        // Children get only what is left of the limit. The result is thus exact up to the limit,
        // and limit + 1 for any greater number: with a limit of 5 and 3 points found, the next
        // child stops at its third.
        for (int i = 0; i < 8 && count <= limit; ++i) {
            if (!node.children[i]) continue;
            count += CountWithin(*node.children[i], cell.Child(i), centre, squareRadius, limit - count);
        }
        return count;
    }
    for (std::uint32_t i = 0; i < node.GetSubsetNumber() && count <= limit; ++i) {
        const PointInfo point = VoxOctree3D::GetLeafPoint(&node, i);
        // The comparison adds 1 or 0. A point at the centre counts as well, so one that is in the
        // cloud counts itself.
        count += (point.Subset->GetMatrix() * GPointDouble(*point.Point) - centre).SquareLength() <= squareRadius;
    }
    return count;
}

}  // namespace

// A point is dense when its voxel holds enough points, and isolated when the sphere around it
// holds too few. Some points are neither and go to no output.
short GCloud::DensityCheck(double voxelSize, int minimumCount, GCloud* isolated, GCloud* dense, Thermometer* progress) {
    if (GetNumberGlobal() == 0) return DensityResult::EmptyCloud;
    if (!isolated && !dense) return DensityResult::NoOutputGiven;
    NormalTableCreate(voxelSize, nullptr, 0);
    const VoxBaseMulti* const octree = NormalTableGet();
    enum : std::uint8_t { Neither, Isolated, Dense };
    // Marks start as Neither. Without an octree there are none, and the outputs given become empty
    // clones.
    Marks marks(octree ? GetNumber() : 0);
    if (octree && octree->GetRoot()) {
        const Partition::Cell<3> root{octree->rootCentre, octree->rootSide / 4.0};
        // The sphere is as wide as a voxel: a size of 10 gives a radius of 5, squared 25.
        const double squareRadius = voxelSize * voxelSize / 4.0;
        const auto judge = [&](const auto& chunk) {
            std::size_t i = *chunk.begin();
            for (const GPointDouble& p : CloudRange(std::as_const(*this), i, *chunk.end(), Component::Coordinate())) {
                const VoxOctree3D* const voxel = octree->WhichVoxel(p);
                // The cheap test comes first and spares dense points the count. With a minimum of
                // 5, a point in a voxel of 3 is isolated if its sphere holds up to 5 points, and
                // neither if it holds 7. The count is also skipped when nobody asks for isolated
                // points.
                if (voxel && voxel->IsPointLeaf() && int(voxel->GetPointCount()) >= minimumCount) {
                    marks[i] = Dense;
                } else if (isolated &&
                           CountWithin(*octree->GetRoot(), root, p, squareRadius, minimumCount) <= minimumCount) {
                    marks[i] = Isolated;
                }
                ++i;
            }
        };
        TBBHelper::ParallelForRange(Multithread::Indices<std::size_t>(0, marks.size(), Grain), judge, progress);
    }
    // Both are picked before an output is written, and the table is deleted in between, so that an
    // output may be this cloud.
    GCloud few = isolated ? Pick(*this, 0, marks, Isolated) : GCloud(),
           many = dense ? Pick(*this, 0, marks, Dense) : GCloud();
    NormalTableDelete();
    if (isolated) *isolated = std::move(few);
    if (dense) *dense = std::move(many);
    return octree ? DensityResult::Done : DensityResult::NoOctree;
}

}  // namespace kyl::Data::Cloud
