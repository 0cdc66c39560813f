// The points of a copy are moved, so that a failure leaves everything as it was. Their new places are searched on all
// cores, but only one thread may write them: the two take turns, batch by batch.
#include <optional>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/query/ProjectPointOnMeshDetails.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelPrcTriPnt2.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Data::Cloud {

using Collection::LightTableOfBit;
using Primitive::TriangleSearchOctree;

namespace {

using Place = std::optional<GPointDouble>;

Place Nearest(TriangleSearchOctree& octree, const GPointDouble& p) {
    const auto nearest = NearestTriangleTo(octree, p, NoLimit);
    return nearest.Found ? Place(Algo::Projection::Details::FootAt(*nearest.Found, nearest.Where, p)) : std::nullopt;
}

Place FirstHit(TriangleSearchOctree& octree, const GPointDouble& p, const GVector3& direction, bool bothWays) {
    using namespace Partition::Selection;
    const GVector3 ray = direction.Normalized();
    if (!ray.IsValid() || ray.SquareLength() == 0.0) return {};
    SelPrcTriPnt2 first(p, ray, bothWays ? SelPrcTriPnt2::FromOriginEitherSide : SelPrcTriPnt2::FromOrigin, nullptr,
                        0.0);
    SelectedComp best;
    const VoxOcExplo3D root{octree.GetSize(), 0.0, octree.GetCenter(), octree.GetFirstVoxel()};
    Select(root, first, {.Best = &best});
    const auto* const t = static_cast<const Triangle*>(best.m_Comp);
    GPointDouble hit;
    return t && Math::Projection::ProjPtPlane(hit, t->Corner(0), t->GetNormal(0), p, ray) == 0 ? Place(hit)
                                                                                               : std::nullopt;
}

// Returns the bits of the subsets, less those of the points that found no place and stayed.
template <class Project>
std::vector<LightTableOfBit> MovePoints(GCloud& cloud, const Project& project) {
    constexpr std::size_t BatchSize = 1 << 20, Grain = 256;  // points whose places are in memory; those for each task
    std::vector<LightTableOfBit> isMoved;
    for (const GCloudSubset* const subset : cloud.GetSubsets()) isMoved.push_back(subset->GetBitTableConst());
    std::vector<Place> places;
    for (std::size_t first = 0, count = cloud.GetNumber(); first < count; first += BatchSize) {
        const std::size_t last = std::min(first + BatchSize, count);
        places.clear();
        for (const GPointDouble& p : CloudRange(cloud, first, last, Component::Coordinate())) places.emplace_back(p);
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices(0, places.size(), Grain), [&](std::size_t i) {
            places[i] = places[i]->IsValid() ? project(*places[i]) : std::nullopt;
        });
        auto place = places.begin();
        for (auto&& [point, stored] :
             CloudRange(cloud, first, last, Component::EditCoordinate(), Component::CloudPointInfo())) {
            if (*place)
                point.SetValue(**place);
            else
                isMoved[stored.Subset->GetIndexInCloud()].SetBit(stored.Index, false);
            ++place;
        }
    }
    return isMoved;
}

}  // namespace

int GCloud::ProjectOnPoly(const Mesh& mesh, PointCloud* result, const GVector3* direction, const GPointDouble* centre,
                          unsigned flags) {
    if (direction && centre) return 1;
    const std::unique_ptr<GCloud> copy(GetDeepCopy());
    if (!mesh.IsEmpty()) {
        TriangleSearchOctree octree(mesh.Convert(), nullptr);
        const bool isAlongRays = direction || centre;
        const std::vector<LightTableOfBit> isMoved = MovePoints(*copy, [&](const GPointDouble& p) {
            return isAlongRays ? FirstHit(octree, p, direction ? *direction : p - *centre, flags & ProjectBothWays)
                               : Nearest(octree, p);
        });
        if (isAlongRays && flags & ProjectRemovesMisses) {
            copy->ApplyBitTables(isMoved);
            copy->AutoCompact();
        }
    }
    Swap(*copy, result ? result->Convert() : *this);
    return 0;
}

}  // namespace kyl::Data::Cloud
