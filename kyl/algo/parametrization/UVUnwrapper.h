// The engine of UnwrapUV, for one mesh as Manifoldize gives them. An object serves one call of Unwrap or UnwrapByArea;
// the other public members are their steps.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/primitive/HalfEdge.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Parametrization::Details {

using Data::Primitive::HalfEdge;

struct EdgeInfo {
    double Angle = 0.0;        // between the normals of its triangles, in radians; 0 on a border
    bool IsFeature = false;    // it belongs to a feature line
    bool NearFeature = false;  // it touches one
};

// By default, that of a region which another one has absorbed.
struct RegionSeed {
    const Triangle* SeedTriangle = nullptr;
    double MaxValue = -1.7976931348623157e308;  // of its triangles
    int Index = -1;
    std::uint64_t TriangleCount = 0;
};

struct TriangleRegion {
    static constexpr int None = -1;
    int Region = None;
    double Value = 0.0;  // the distance from the feature lines, along the surface
};

// Of area in space to area in the texture.
struct AreaTextureRatio {
    double Ratio = -1.0;  // the largest divided by the smallest; -1 when no triangle has both areas
    const Triangle* MinTriangle = nullptr;
    const Triangle* MaxTriangle = nullptr;
};

double ComputeUVArea(const Triangle& t);  // 0 without TriangleUVCoords
AreaTextureRatio ComputeMinMaxAreaTextureRatio(const Mesh& mesh);
bool FlattenSingleTriangle(Triangle& t);  // stretches it over the unit square; false when it has no width

class UVUnwrapper {
public:
    explicit UVUnwrapper(Mesh& mesh);  // borrowed; its triangles get TriangleUVCoords

    // The flattened charts, which leave out triangles without area; nothing on failure. The counter, which may be null,
    // gets the triangles as they are flattened, and ends the work when a stop is requested: Exception::E_Escape.
    std::optional<std::vector<Mesh>> Unwrap(General::ThermProgress* flattened);
    // Begins with a cut between the triangles that the mesh's present texture coordinates shrink most and least. No
    // chart on failure.
    std::vector<Mesh> UnwrapByArea();

    // ---- Runs of sharp edges (UVUnwrapperFeatures.cpp)
    bool DetectFeatureLines();  // the longest that there are; false without any
    std::vector<HalfEdge> TraceFeatureLine(const HalfEdge& start) const;
    // The edge and up to four that go on from it in the direction, each the sharpest; the score is their sum of angles.
    std::vector<HalfEdge> FindNextFeatureEdges(const HalfEdge& edge, const GVector3& direction, double& score) const;
    std::size_t AddFeatureLine(const HalfEdge& start, std::size_t minimumLength);  // its length, also if it isn't added

    // ---- Regions (UVUnwrapperRegions.cpp)
    // Downhill from the seeds. Two regions merge where they meet less than the threshold below both of their peaks.
    void GrowRegions(double threshold);
    void GrowRegionsByAngle();  // across the flattest edges first
    void GrowRegionsEvenly();   // each by one row of triangles after the other
    bool ConsolidateRegions();  // numbers them without gaps, and makes a mesh of each

private:
    static constexpr double FirstMergeDivisor = 4.0;  // of the limits for merging; a retry takes a larger one

    // A mesh that waits to be flattened, and how it came about.
    struct Candidate {
        Mesh Chart;
        bool IsWholeMesh;  // the cut that made it didn't divide anything
        double MergeDivisor;
    };
    struct Outcome {
        std::vector<Mesh> Charts;
        std::vector<Candidate> Candidates;
    };

    EdgeInfo& InfoOf(const HalfEdge& h) { return m_HalfEdgeInfo[3 * std::size_t(h.Face->TableIndex) + h.Edge]; }
    const EdgeInfo& InfoOf(const HalfEdge& h) const { return const_cast<UVUnwrapper*>(this)->InfoOf(h); }
    TriangleRegion& RegionOf(const Triangle* t) { return m_TriangleRegions[t->TableIndex]; }

    bool IsRetry() const { return m_MergeDivisor > FirstMergeDivisor; }
    void ComputeFeatureSeedPoints();
    void AddSeed(const Triangle* t);
    void Join(const Triangle* t, int region);
    template <class Priority, class Meet>
    void Grow(const Priority& priorityOf, const Meet& meet);
    int FindRegion(int region);  // the one that has absorbed it, or itself
    void MergeRegions(int kept, int absorbed);

    bool CutAlongFeatures();
    bool CutByArea();
    bool CutInHalf();
    void HandOver(std::vector<Candidate>& candidates);
    static bool IsCutLopsided(const std::vector<Candidate>& parts);
    std::optional<Outcome> Flatten(Candidate& candidate) const;
    bool ComputeLSCM();
    void ThrowIfStopped() const;

    Mesh& m_Mesh;
    General::ThermProgress* m_Flattened = nullptr;
    double m_AngleThreshold = 0.0;              // edges from this angle on are sharp
    double m_MergeDivisor = FirstMergeDivisor;  // the threshold of merging is the highest peak, divided by this
    std::vector<EdgeInfo> m_HalfEdgeInfo;       // three for each triangle
    std::vector<std::vector<HalfEdge>> m_FeatureLines;
    std::vector<RegionSeed> m_Seeds;
    std::vector<int> m_AbsorbedBy;  // a union-find over the seeds
    std::vector<TriangleRegion> m_TriangleRegions;
    std::vector<Mesh> m_Charts;
};

}  // namespace kyl::Algo::Parametrization::Details
