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
#include "kyl/math/GVector3.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Analysis::Inspection_internal {

class MeasuredSurface {
public:
    void Expect(std::size_t count);  // so many points: their indices are below
    void Set(std::size_t index, const Data::Primitive::PointOnMesh& foot, double value);
    // For samples of a mesh, which were never expected, by one thread.
    void Add(const Data::Primitive::PointOnMesh& foot, double value);
    void Finish(General::Thermometer* progress);

    bool IsKnown() const { return m_Spacing > 0.0; }  // few feet don't tell where others are missing
    double GetSpacing() const { return m_Spacing; }   // of most of the points

    // Gives the vertices that were measured a value if they have none.
    void Complete(Data::Surface::GPolyhedron& mesh, General::Thermometer* progress) const;
    // The triangles with edges above a length, of the very mesh on which the feet lie, whose corners don't show what
    // was measured over them: their values tell something else, or a part of the triangle wasn't measured.
    std::vector<bool> FindHidingFaces(const Data::Surface::GPolyhedron& mesh, double longestEdge,
                                      General::Thermometer* progress) const;

private:
    using Feet = Partition::Octree3D::RadiusResultSet;
    using Filter = Partition::Octree3D::KDTree::Filter;

    struct Foot {
        GVector3 Normal;
        float Value;         // of the point
        float Distance;      // of the point from the face, or 0 when it lies beside that
        std::uint32_t Face;  // by its place in the mesh
        bool IsBeside;
    };

    struct Search {
        unsigned Most;       // feet to find
        double Gaps;         // how far it looks
        double LeastCosine;  // between the normals of a foot and of the place
    };

    void Keep(std::size_t i, const Data::Primitive::PointOnMesh& foot, double value);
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
    Partition::Octree3D::KDTree m_Tree, m_Samples;
    std::vector<double> m_Gaps;  // by sample
    double m_Noise = 0.0;        // mostly
    double m_Spacing = 0.0;
    double m_Farthest = 0.0;  // from the surface, of most of the points
};

}  // namespace kyl::Algo::Analysis::Inspection_internal
