// The triangle that matches a segment best, which mostly is an edge of another mesh. Run Select with a "best" record,
// which gets the triangle and its score. There are three kinds of match:
// - by the gap between segment and triangle; among equals, the triangle that follows the segment farthest and closest;
// - with a view direction, the first one that the segment passes over when seen that way: the score is a depth;
// - with the mode MatchVertices, by the sum of the squared distances from the segment's ends to two of its corners.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcTriLin : SelectProc3D {
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    static constexpr int MatchVertices = 1;  // not for infinite lines

    double m_BestDist = 0.0;   // the score to beat
    double m_BestRatio = 0.0;  // decides between equal gaps
    std::uint32_t m_SearchNum = 0;
    GPointDouble m_Start, m_End;
    const GVector3* m_ViewDir;  // borrowed; may be null
    GVector3 m_Dir;             // of length 1, unless the segment is as short as the absolute accuracy
    double m_Length;            // 0: an infinite line
    int m_Mode;
    const Data::Surface::GPolyhedron* m_ExcludedMesh;  // whose triangles don't count; may be null
    std::array<std::array<GPointDouble, 4>, 3> m_FaceQuads;

    // A maximum of 0: none.
    SelPrcTriLin(const GPointDouble& start, const GPointDouble& end, bool infinite, const GVector3* viewDir, int mode,
                 const Data::Surface::GPolyhedron* excluded, double maxDist);
    void ResetResearch(double maxDist);  // for another search with the same segment
    // Puts the faces through which the view enters a cell into m_FaceQuads, and gives their number.
    int UpdateFaceToExplore(const VoxOcExplo3D* cell);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell);
    SelProc_CompSelectedOutput CompSelected(void* triangle, const Data::Cloud::GCloudSubset*, SelectedComp* current);

private:
    bool IsInfinite() const { return m_Length <= 0.0; }
    bool MatchesVertices() const { return m_Mode == MatchVertices && !IsInfinite(); }
    double DepthOver(std::span<const GPointDouble> contour) const;
    // These lower m_BestDist when the triangle is better.
    SelProc_CompSelectedOutput TestVertices(const Data::Primitive::Triangle& t);
    SelProc_CompSelectedOutput TestDepth(const Data::Primitive::Triangle& t);
    SelProc_CompSelectedOutput TestGap(const Data::Primitive::Triangle& t);
};

}  // namespace kyl::Partition::Selection
