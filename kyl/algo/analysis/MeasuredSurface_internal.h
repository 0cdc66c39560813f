// Where on a surface something was measured: the feet of all points that got a deviation, or of some of very many. A
// place between them counts as measured, too, when a foot lies no farther away than the feet leave gaps. The gaps are
// those around the place, as a scan is sparse where the scanner was far away, and its lines may lie far apart.
//
// First the feet come, from any number of threads; after Finish, any number may ask. What takes a gauge throws E_Escape
// when a stop is requested.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/primitive/PointOnMesh.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/math/GVector3.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Analysis::Inspection_internal {

class MeasuredSurface {
public:
    void Expect(std::size_t count, std::size_t faceCount);  // so many points: their indices are below
    void Set(std::size_t index, const Data::Primitive::PointOnMesh& foot, double value);
    // For samples of a mesh, which were never expected, by one thread and in the order of their numbers. A few of its
    // triangles are as little as a few points of a cloud: so the one from which a sample comes counts, too.
    void Add(std::size_t number, std::uint32_t source, const Data::Primitive::PointOnMesh& foot, double value);
    void Finish(General::Thermometer* progress);

    bool IsKnown() const { return m_Spacing > 0.0; }  // few feet don't tell where others are missing
    double GetSpacing() const { return m_Spacing; }   // of most of the points
    double GetReach() const { return m_Reach; }       // only strays lie farther from the surface
    bool IsStray(std::size_t number) const;           // of those whose feet are kept

    // Takes the values of the vertices to which strays were spread, when the feet lie on this very mesh.
    void ForgetStrays(Data::Surface::GPolyhedron& mesh) const;
    // Gives the vertices that were measured a value if they have none, and takes it from the others.
    void Complete(Data::Surface::GPolyhedron& mesh, General::Thermometer* progress) const;
    // Whether some triangle with edges above a length has values at corners, though its middle wasn't measured.
    bool HasHiddenGaps(const Data::Surface::GPolyhedron& mesh, double longestEdge,
                       General::Thermometer* progress) const;

private:
    using Feet = Partition::Octree3D::RadiusResultSet;
    using Filter = Partition::Octree3D::KDTree::Filter;

    struct Foot {
        GVector3 Normal;
        float Value;                      // of the point
        float Distance;                   // of the point from the face, or 0 when it lies beside that
        Math::Algebra::GPointSimple Way;  // to the point
        std::uint32_t Face;               // by its place in the mesh
        bool IsBeside;
    };

    struct Search {
        unsigned Most;       // feet to find
        double Gaps;         // how far it looks
        double LeastCosine;  // between the normals of a foot and of the place
    };

    void Keep(std::size_t i, const Data::Primitive::PointOnMesh& foot, double value);
    std::size_t NumberOf(std::size_t foot) const;  // of its point
    void RemoveStrays(const std::vector<std::size_t>& feet, General::Thermometer* progress);
    std::vector<bool> TellStrays(const std::vector<std::size_t>& far, const std::vector<std::uint32_t>& pieces,
                                 std::size_t footCount, General::Thermometer* progress) const;
    double MeasureGap(std::size_t foot) const;  // 0 when it can't be told: the surface is too narrow there
    double MeasureNoise(std::size_t foot) const;
    double GapAt(const GPointDouble& place) const;
    // Those that tell of a place on a surface with this normal, of any length; none where it wasn't measured.
    const Feet& FeetAround(const GPointDouble& place, const GVector3& normal, const Search& search) const;
    bool FindNear(const GPointDouble& place, double reach, const Filter& isOnFace, Feet& found) const;
    bool FindAllAround(const GPointDouble& place, double reach, const Filter& isOnFace, Feet& found) const;
    bool FindBesideEdge(const GPointDouble& place, const GVector3& normal, double reach, const Filter& isOnFace,
                        Feet& found) const;
    // The mean around it.
    std::optional<double> ValueAt(const GPointDouble& place, const GVector3& normal, double leastCosine) const;

    std::size_t m_PointsPerFoot = 1;
    std::vector<GPointDouble> m_Places;  // of the feet; NaN for points without one
    std::vector<Foot> m_Feet;
    std::vector<std::size_t> m_Numbers;    // of samples, and
    std::vector<std::uint32_t> m_Sources;  // their triangles; both empty for a cloud
    Partition::Octree3D::KDTree m_Tree, m_Samples;
    std::vector<double> m_Gaps;  // by sample
    double m_Noise = 0.0;        // mostly
    double m_Spacing = 0.0;
    std::vector<std::size_t> m_Strays;  // their numbers, in order
    std::vector<std::uint32_t> m_FacesOfStrays;
    std::vector<float> m_FarthestOnFaces;  // distances of points whose feet aren't kept; empty when all are
    double m_Farthest = 0.0;               // from the surface, of most of the points
    double m_Reach = NoLimit;
};

}  // namespace kyl::Algo::Analysis::Inspection_internal
