// The regions of one run of MeshSegmentation: how they grow, who their neighbours are, and what they are recognised as.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <variant>
#include <vector>

#include "kyl/algo/segmentation/mesh/MeshSegmentation.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Segmentation::Details {

using FeatureExtraction = MeshSegmentation::FeatureExtraction;
using FeatureType = MeshSegmentation::FeatureType;

constexpr std::size_t RegionGrain = 16;  // of parallel loops over regions
constexpr std::size_t FitGrain = 1;      // of those that fit: a few large regions may be all the work

struct Region {
    // The edges that a region shares with one neighbour.
    struct Boundary {
        using Edge = std::pair<const MeshVertex*, const MeshVertex*>;  // the vertex of the lower index first
        struct ByIndices {
            bool operator()(const Edge& a, const Edge& b) const {
                return std::pair(a.first->TableIndex, a.second->TableIndex) <
                       std::pair(b.first->TableIndex, b.second->TableIndex);
            }
        };

        std::set<Edge, ByIndices> Edges;
        double Length = 0.0;

        bool Add(const Edge& edge);  // false when it is there already
    };

    std::uint64_t Id = 0;                    // its position among the regions
    std::vector<const Triangle*> Triangles;  // as they joined; none when another region has absorbed this one
    // All regions stand in one vector, so the order of their addresses is that of their Ids.
    std::map<const Region*, Boundary> Neighbors;
    GBBox BoundingBox;  // of its triangles, but for those that QuickMerge has brought
    FeatureType Type = FeatureType::None;
    std::variant<Data::Feature::FPlane, Data::Feature::FSphere, Data::Feature::FCylinder, Data::Feature::FCone> Feature;

    GVector3 GetSumOfNormals() const;  // each twice as long as its triangle's area
    // Each vertex once; and with a step above 0, points about that far apart on the smooth patches over the triangles.
    // For these, see RegionGrowing; without them, normals of the mesh count.
    GCloud Sample(double step, const Data::Surface::Mesh* patches = nullptr,
                  const Thermometer* onlyForStop = nullptr) const;
};

// What a criterion answers when asked whether a triangle, or another region, fits its region.
struct CompatibilityScore {
    double Score = 0.0;  // the larger the better
    bool Compatible = false;
    std::uint64_t Size = 0;  // the triangle count of the region that judged,
    std::uint64_t Id = 0;    // and its Id: they decide between equal scores

    bool operator>(const CompatibilityScore& other) const;  // better
};

struct RegionGrowing {
    const Data::Surface::Mesh* Mesh;
    // The same triangles, with vertices and normals of their own on each side of sharp edges. Null: none.
    const Data::Surface::Mesh* Patches = nullptr;
    std::vector<Region> Regions;

    explicit RegionGrowing(const Data::Surface::Mesh& mesh) : Mesh(&mesh) {}

    // All triangle indices, those first whose triangles are large and agree with the normals of their corners.
    std::vector<unsigned> DetermineSeedTriangles() const;
    void UpdateNeighborhood();

    // These three end with Ids and Neighbors in order. The triangles of a removed region are in none.
    void RemoveRegions(const std::function<bool(const Region&)>& isRemoved);
    void CleanRegions(double minimumArea);  // removes those that are no larger
    // Each region of at most so many triangles goes to its largest neighbour that faces its way within a right angle.
    void QuickMerge(std::uint32_t smallCount);

    // Gives each region the first of the wanted features that deviates by less than the tolerance.
    void Classify(double tolerance, FeatureExtraction wanted, Thermometer* progress);
};

// Covers the mesh with regions. A triangle joins one when the cosine between their normals is above the threshold.
void GrowRegions(RegionGrowing& growing, Thermometer* progress, const double& threshold);

// ---- Fits to the sample of a region, without the worst tenth of its points. Nothing when a fit fails.

template <class F>
struct Fitted {
    F Feature;
    double Deviation;  // the root mean square
};
std::optional<Fitted<Data::Feature::FSphere>> FitSphere(const GCloud& sample);
std::optional<Fitted<Data::Feature::FCylinder>> FitCylinder(const GCloud& sample);
// Without so many points. Started from about its axis, the fit takes a tenth of the time; with null it looks for one.
std::optional<Fitted<Data::Feature::FCone>> FitCone(const GCloud& sample, const GVector3& axis, unsigned rejectCount);

}  // namespace kyl::Algo::Segmentation::Details
